import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";

/** What each list was last searched for: one record for an account on this device, in which several windows write. */

export type SearchFilter = Record<string, string>;

const deviceKey = "quilba-live-search";
const keyOf = (owner: string) => `${deviceKey}-${owner}`;

function readAll(key: string): Record<string, unknown> | null {
  try {
    const saved: unknown = JSON.parse(localStorage.getItem(key) ?? "null");
    return isRecord(saved) ? saved : null;
  } catch (error) {
    reportFault(error);
    return null;
  }
}

/** The account has just signed in. What an older version kept for the whole device belongs to the first one that comes. */
export function loadSearchPreferences(owner: string): void {
  const old = readAll(deviceKey);
  if (!old || readAll(keyOf(owner))) return;
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify(old));
    localStorage.removeItem(deviceKey);
  } catch (error) {
    reportFault(error);
    // there is no room: it stays for the next start
  }
}

/** All that writes here changes only what is its own, in the record as it is now. */
export function savePreference(owner: string, name: string, value: unknown): void {
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify({ ...readAll(keyOf(owner)), [name]: value }));
  } catch (error) {
    reportFault(error);
    // a browser that keeps nothing: it holds as long as the screen
  }
}

export const readPreference = (owner: string, name: string): unknown => readAll(keyOf(owner))?.[name];

export function readFilter(owner: string, scope: string): SearchFilter {
  const saved = readPreference(owner, scope);
  const fields = Object.entries(isRecord(saved) ? saved : {});
  return Object.fromEntries(fields.filter((field): field is [string, string] => typeof field[1] === "string"));
}
