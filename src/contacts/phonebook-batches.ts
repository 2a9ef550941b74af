import { lookupLimits } from "../model/address-book-limits";

/** Finds the members in the phone's address book with requests of limited size, however large the book is. */

/** An entry in a request: its numbers as the phone has them, under a key that reveals nothing. */
export interface PhonebookLookupRow {
  key: string;
  phones: readonly string[];
}

export interface PhonebookMember {
  /** The id of the account. */
  id: string;
}

/** The member is null when the numbers belong to nobody here. */
export type PhonebookMatch = [key: string, member: PhonebookMember | null];

const { phonesPerRow, longestPhone, longestKey } = lookupLimits;

const sizeOf = (value: unknown): number => new TextEncoder().encode(JSON.stringify(value)).length;
const emptyBodySize = sizeOf({ contacts: [] });

/** An entry with many numbers is split into several rows. */
function rowsOf({ key, phones }: PhonebookLookupRow): PhonebookLookupRow[] {
  if (typeof key !== "string" || key.length > longestKey) throw new Error("Неверный ключ контакта");
  const known = [...new Set(phones)].filter((phone) => typeof phone === "string" && phone.length <= longestPhone);
  const count = Math.max(1, Math.ceil(known.length / phonesPerRow));
  return Array.from({ length: count }, (_, part) => ({
    key,
    phones: known.slice(part * phonesPerRow, (part + 1) * phonesPerRow),
  }));
}

/** Rows with the same key are in consecutive batches, so each answer names a key only once. */
export function phonebookBatches(
  contacts: readonly PhonebookLookupRow[],
  { maxContacts = lookupLimits.rows, maxJsonBytes = lookupLimits.bytes } = {},
): PhonebookLookupRow[][] {
  const batches: PhonebookLookupRow[][] = [];
  let batch: PhonebookLookupRow[] = [];
  let size = emptyBodySize;
  for (const row of contacts.flatMap(rowsOf)) {
    const rowSize = sizeOf(row);
    if (emptyBodySize + rowSize > maxJsonBytes) throw new Error("Контакт превышает размер запроса");
    const isFull = batch.length >= maxContacts || size + 1 + rowSize > maxJsonBytes;
    if (batch.length === 0 || isFull || batch.some(({ key }) => key === row.key)) {
      batch = [];
      batches.push(batch);
      size = emptyBodySize + rowSize;
    } else {
      size += 1 + rowSize;
    }
    batch.push(row);
  }
  return batches;
}

export interface PhonebookCollectOptions {
  contacts: readonly PhonebookLookupRow[];
  requestBatch: (batch: readonly PhonebookLookupRow[]) => Promise<readonly PhonebookMatch[]>;
  /** Called with the entries that each answer has settled; returning false ends the search. */
  onBatch?: (matches: PhonebookMatch[]) => unknown;
  isCurrent?: () => boolean;
}

/**
 * Sends one batch after the other. An entry is settled when all its rows are answered; entries that an answer leaves
 * out stay open.
 */
export async function collectPhonebookMatches({
  contacts,
  requestBatch,
  onBatch,
  isCurrent = () => true,
}: PhonebookCollectOptions): Promise<PhonebookMatch[]> {
  const batches = phonebookBatches(contacts);
  const open = new Map<string, { rows: number; isMissing: boolean; member: PhonebookMember | null }>();
  for (const { key } of batches.flat()) {
    const rows = (open.get(key)?.rows ?? 0) + 1;
    open.set(key, { rows, isMissing: false, member: null });
  }

  const settled: PhonebookMatch[] = [];
  for (const batch of batches) {
    if (!isCurrent()) break;
    const answer = await requestBatch(batch);
    if (!isCurrent()) break;
    const members = new Map<string, PhonebookMember | null>();
    for (const [key, member] of answer) if (!members.has(key)) members.set(key, member);
    const matches: PhonebookMatch[] = [];
    for (const { key } of batch) {
      const state = open.get(key);
      if (!state) continue;
      state.rows -= 1;
      state.isMissing ||= !members.has(key);
      state.member = members.get(key) ?? state.member;
      if (state.rows === 0 && (state.member || !state.isMissing)) matches.push([key, state.member]);
    }
    settled.push(...matches);
    if (matches.length > 0 && onBatch?.(matches) === false) break;
  }
  return settled;
}
