import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";

/**
 * The last search of each list. All are in one record for each account on this device, and several windows write to
 * it.
 */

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

/**
 * Reads the searches after the sign-in. Older versions stored them without an account: they go to the first account
 * that signs in.
 */
export function loadSearchPreferences(owner: string): void {
  const old = readAll(deviceKey);
  if (!old || readAll(keyOf(owner))) return;
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify(old));
    localStorage.removeItem(deviceKey);
  } catch (error) {
    reportFault(error);
    // the storage is full: the old searches are taken over at the next start
  }
}

/** Changes one entry in the current record, because other windows write there, too. */
export function savePreference(owner: string, name: string, value: unknown): void {
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify({ ...readAll(keyOf(owner)), [name]: value }));
  } catch (error) {
    reportFault(error);
    // without storage, the search lasts as long as the screen
  }
}

export const readPreference = (owner: string, name: string): unknown => readAll(keyOf(owner))?.[name];

export function readFilter(owner: string, scope: string): SearchFilter {
  const saved = readPreference(owner, scope);
  const fields = Object.entries(isRecord(saved) ? saved : {});
  return Object.fromEntries(fields.filter((field): field is [string, string] => typeof field[1] === "string"));
}
