import { isRecord } from "./records";

/**
 * What is new in an answer of the server, compared with the one that the reader has. A list of two thousand rows is
 * asked for every few seconds, and mostly one row has changed: only that row travels, and only that row is stored.
 */

type Row = Record<string, unknown>;

type Run = [first: number, count: number];

export interface AnswerDifference {
  /** The new list, in order: runs of rows of the old one, and the rows that it doesn't have. */
  rows: (Run | Row)[];
  /** Everything beside the rows, of an answer that isn't a list itself. */
  rest?: Row;
}

/** The header by which a reader says that a difference to the answer named by "if-none-match" is enough. */
export const wish = { name: "a-im", value: "rows" };
/**
 * The same for the worker, which asks the server in its own name. A worker of an older release doesn't know it, and
 * would store a difference as if it were the whole list.
 */
export const wishToWorker = "x-quilba-a-im";

export const takesDifference = (headers: Headers): boolean => headers.has(wishToWorker) || headers.has(wish.name);

/** The status of a reply that is only a difference ("IM Used"). */
export const differenceStatus = 226;

/** The reads that come often and change by a row: the chat list, and the page of an open conversation. */
export const growsByRows = (path: string): boolean => /^(\/api\/)?(inbox$|thread\?.*\bwindow=1)/.test(path);

/** The rows of an answer: it is a list, or it has messages. */
export function rowsOf(answer: unknown): unknown[] | null {
  const rows = isRecord(answer) ? answer.messages : answer;
  return Array.isArray(rows) ? rows : null;
}

export const isDifference = (value: unknown): value is AnswerDifference => isRecord(value) && Array.isArray(value.rows);

/** The rows that only the new list has, and those that only the old one had. A changed row is in both. */
interface RowChanges<Item = unknown> {
  fresh: readonly Item[];
  stale: readonly Item[];
}

/** For a list to which a difference has come: the list that it became, and what has changed. */
const successors = new WeakMap<readonly unknown[], RowChanges & { list: readonly unknown[] }>();

/** What makes `old` into `list`. All rows, where it isn't known that the one came from the other. */
export function changesSince<Item>(old: readonly Item[], list: readonly Item[]): RowChanges<Item> {
  const next = successors.get(old);
  return next?.list === list ? (next as RowChanges<Item>) : { fresh: list, stale: old };
}

/** The rows that are in none of the runs. */
function rowsOutside<Item>(rows: readonly Item[], runs: readonly Run[]): Item[] {
  const inOrder = runs.toSorted(([one], [other]) => one - other);
  const ends = [0, ...inOrder.map(([first, count]) => first + count)];
  return ends.flatMap((end, index) => rows.slice(end, inOrder[index]?.[0]));
}

/** The new answer. What hasn't changed in it are the very objects of the old one. */
export function applyDifference(old: unknown, difference: unknown): unknown {
  const before = rowsOf(old);
  if (!before || !isDifference(difference)) throw new Error("a difference without its answer");
  const { rows, rest } = difference;
  const parts = rows.map((part) => (Array.isArray(part) ? before.slice(part[0], part[0] + part[1]) : [part]));
  // copies each run at once, where flat() would look at every row
  const after = parts[0]?.concat(...parts.slice(1)) ?? [];
  const fresh = rows.filter((part) => !Array.isArray(part));
  const runs = rows.filter((part): part is Run => Array.isArray(part));
  successors.set(before, { list: after, fresh, stale: rowsOutside(before, runs) });
  return rest ? { ...rest, messages: after } : after;
}
