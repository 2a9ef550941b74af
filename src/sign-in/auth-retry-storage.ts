import { reportFault } from "../kit/faults";
import { longestPauseMs } from "./server-pause";

/**
 * Stores running pauses on the device for all tabs, as JSON lists of [contact, value] in localStorage and
 * sessionStorage. A write is merged with what is stored, so that no tab deletes the pause of another one.
 */

export interface KeyValueStore {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
}

export interface PauseStore extends KeyValueStore {
  /** Deletes the row of one contact. */
  deleteEntry?(key: string, contact: string): void;
}

export interface AuthRetryStorage extends Required<PauseStore> {
  /** The challenges to which the pauses belong. */
  pauseContexts: Required<PauseStore>;
}

export type PauseRow<Value> = readonly [contact: string, value: Value];
type RowReader<Value> = (contact: string, value: unknown) => Value | null;

const mostRows = 20;
const isContact = (value: unknown): value is string => typeof value === "string" && value.length <= 254;

/** Reads the last valid rows of a stored list. */
export function readPauseRows<Value>(text: string | null, read: RowReader<Value>): PauseRow<Value>[] {
  let list: unknown = null;
  try {
    list = JSON.parse(text ?? "null");
  } catch {
    // an unreadable list counts as empty
  }
  const rows: PauseRow<Value>[] = [];
  for (const row of Array.isArray(list) ? list.slice(-mostRows) : []) {
    const [contact, stored]: unknown[] = Array.isArray(row) ? row : [];
    const value = isContact(contact) ? read(contact, stored) : null;
    if (isContact(contact) && value !== null) rows.push([contact, value]);
  }
  return rows;
}

/** A deadline is valid if it lies in the future, but no more than a day ahead. */
export const deadlineReader =
  (now: () => number): RowReader<number> =>
  (_, deadline) =>
    Number.isInteger(deadline) && Number(deadline) > now() && Number(deadline) <= now() + longestPauseMs
      ? Number(deadline)
      : null;

export const challengeReader: RowReader<string> = (contact, challenge) =>
  contact && typeof challenge === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(challenge) ? challenge : null;

/** Keeps the latest deadline of each contact. */
function mergeDeadlines(rows: PauseRow<number>[]): PauseRow<number>[] {
  const latest = new Map<string, number>();
  for (const [contact, deadline] of rows) latest.set(contact, Math.max(deadline, latest.get(contact) ?? 0));
  return [...latest];
}

/** Keeps the newest challenge of each contact, and moves it to the end of the list. */
export function mergeChallenges(rows: PauseRow<string>[]): PauseRow<string>[] {
  const newest = new Map<string, string>();
  for (const [contact, challenge] of rows) {
    newest.delete(contact);
    newest.set(contact, challenge);
  }
  return [...newest];
}

/** Signing in has to work without storage: one that is missing, full or forbidden counts as empty. */
function attempt<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch (error) {
    reportFault(error);
    return null;
  }
}

function mergedStore<Value>(
  stores: KeyValueStore[],
  read: RowReader<Value>,
  merge: (rows: PauseRow<Value>[]) => PauseRow<Value>[],
): Required<PauseStore> {
  function readMerged(key: string, added: string | null = null): PauseRow<Value>[] {
    const texts = [...stores.map((store) => attempt(() => store.getItem(key))), added];
    return merge(texts.flatMap((text) => readPauseRows(text, read))).slice(-mostRows);
  }
  function writeRows(key: string, rows: PauseRow<Value>[]): string | null {
    const text = rows.length > 0 ? JSON.stringify(rows) : null;
    for (const store of stores)
      attempt(() => {
        if (store.getItem(key) === text) return;
        if (text === null) store.removeItem(key);
        else store.setItem(key, text);
      });
    return text;
  }
  return {
    getItem: (key) => writeRows(key, readMerged(key)),
    setItem: (key, value) => void writeRows(key, readMerged(key, value)),
    removeItem: (key) => void writeRows(key, readMerged(key)),
    deleteEntry: (key, contact) =>
      void writeRows(
        key,
        readMerged(key).filter(([name]) => name !== contact),
      ),
  };
}

export function createAuthRetryStorage({
  persistent,
  session,
  now = Date.now,
}: {
  persistent?: KeyValueStore | null;
  session?: KeyValueStore | null;
  now?: () => number;
}): AuthRetryStorage {
  const stores = [...new Set([persistent, session])].filter((store) => !!store);
  const contexts = mergedStore(stores, challengeReader, mergeChallenges);
  const isContextKey = (key: string) => key.length <= 160 && key.endsWith("-contexts-v1");
  return {
    ...mergedStore(stores, deadlineReader(now), mergeDeadlines),
    pauseContexts: {
      getItem: (key) => (isContextKey(key) ? contexts.getItem(key) : null),
      setItem: (key, value) => isContextKey(key) && contexts.setItem(key, value),
      deleteEntry: (key, contact) => isContextKey(key) && contexts.deleteEntry(key, contact),
      removeItem(key) {
        if (isContextKey(key)) for (const store of stores) attempt(() => store.removeItem(key));
      },
    },
  };
}

/** Uses localStorage and sessionStorage. A browser may forbid access to either. */
export const browserAuthRetryStorage = (page: Window = window): AuthRetryStorage =>
  createAuthRetryStorage({
    persistent: attempt(() => page.localStorage),
    session: attempt(() => page.sessionStorage),
  });
