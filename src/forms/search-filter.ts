import { isRecord } from "../kit/records";

/** What somebody last looked for in a list: each list and each account has its own. */
export type SearchFilter = Record<string, string>;

const keyOf = (owner: string) => `quilba-live-search-${owner}`;

function readAll(owner: string): Record<string, unknown> {
  try {
    const saved: unknown = JSON.parse(localStorage.getItem(keyOf(owner)) ?? "null");
    return isRecord(saved) ? saved : {};
  } catch {
    return {};
  }
}

export function readFilter(owner: string, list: string): SearchFilter {
  const saved = readAll(owner)[list];
  const fields = Object.entries(isRecord(saved) ? saved : {});
  return Object.fromEntries(fields.filter((field): field is [string, string] => typeof field[1] === "string"));
}

/** Somebody leaves the device for good: what he looked for goes, too. */
export function forgetFilters(owner: string): void {
  localStorage.removeItem(keyOf(owner));
}

export function saveFilter(owner: string, list: string, filter: SearchFilter): void {
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify({ ...readAll(owner), [list]: filter }));
  } catch {
    // a browser that keeps nothing: it holds as long as the screen
  }
}
