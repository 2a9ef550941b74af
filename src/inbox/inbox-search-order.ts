import { createTextSearch, foldText } from "../kit/search-text";
import type { InboxRow } from "../model/chat-records";

/** Which conversations a search text means, and in which order they stand. */

export type DisplayName = (row: InboxRow) => string;

const nameOf: DisplayName = (row) => row.name;

/** The number as it is stored. A Russian one may be written with 8 in place of +7. */
function phoneDigits(text: string): string {
  const digits = text.replace(/\D/g, "");
  return !text.trim().startsWith("+") && /^8\d{10}$/.test(digits) ? `7${digits.slice(1)}` : digits;
}

/** Makes the test for a search text once, for many rows. */
function createMatch(query: string, displayName: DisplayName): (row: InboxRow) => boolean {
  const text = query.trim();
  if (!text) return () => true;
  const isFound = createTextSearch(text.replace(/^@/, ""));
  const digits = phoneDigits(query);
  const isNumber = /^[\d+\s().-]+$/.test(query) && digits.length >= 3;
  // the beginning of a number that will have 11 digits
  const begunWith8 = !text.startsWith("+") && /^8\d{3}/.test(digits) && `7${digits.slice(1)}`;
  return (row) => {
    const names = new Set([displayName(row), row.name, row.title, row.nickname]);
    if (isFound(foldText([...names].join("\n")))) return true;
    if (!isNumber || !row.phone) return false;
    const phone = phoneDigits(row.phone);
    return phone.includes(begunWith8 && phone.startsWith("7") ? begunWith8 : digits);
  };
}

export const inboxMatches = (row: InboxRow, query: string, displayName: DisplayName = nameOf): boolean =>
  createMatch(query, displayName)(row);

/** People first, then groups, then channels. */
export const inboxSearchRank = (row: Pick<InboxRow, "scope" | "format">): 0 | 1 | 2 => {
  if (row.format === "Канал") return 2;
  return row.scope === "group" ? 1 : 0;
};

/** The rows that match, otherwise in the order in which they came. */
export function orderInboxSearch(
  rows: readonly InboxRow[],
  query: string,
  displayName: DisplayName = nameOf,
): InboxRow[] {
  if (!query.trim()) return [...rows];
  const found = rows.filter(createMatch(query, displayName));
  return found.sort((one, other) => inboxSearchRank(one) - inboxSearchRank(other));
}
