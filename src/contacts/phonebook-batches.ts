/** The lookup of members in requests of a bounded size, whatever the size of the phone book. */

/** What is asked about one entry: its numbers as the phone has them written, under a key that says nothing. */
export interface PhonebookLookupRow {
  key: string;
  phones: readonly string[];
}

export interface PhonebookMember {
  /** The account. */
  id: string;
}

/** Null: the numbers belong to no member. */
export type PhonebookMatch = [key: string, member: PhonebookMember | null];

const longestKey = 80;
const longestPhone = 100;
const phonesPerRow = 50;

const sizeOf = (value: unknown): number => new TextEncoder().encode(JSON.stringify(value)).length;
const emptyBodySize = sizeOf({ contacts: [] });

/** An entry with many numbers takes several rows. */
function rowsOf({ key, phones }: PhonebookLookupRow): PhonebookLookupRow[] {
  if (typeof key !== "string" || key.length > longestKey) throw new Error("Неверный ключ контакта");
  const known = [...new Set(phones)].filter((phone) => typeof phone === "string" && phone.length <= longestPhone);
  const count = Math.max(1, Math.ceil(known.length / phonesPerRow));
  return Array.from({ length: count }, (_, part) => ({
    key,
    phones: known.slice(part * phonesPerRow, (part + 1) * phonesPerRow),
  }));
}

/** The rows of one key lie in batches that follow each other: an answer names each key once. */
export function phonebookBatches(
  contacts: readonly PhonebookLookupRow[],
  { maxContacts = 500, maxJsonBytes = 120_000 } = {},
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
  /** Gets what each answer has settled. False ends the lookup. */
  onBatch?: (matches: PhonebookMatch[]) => unknown;
  isCurrent?: () => boolean;
}

/** Asks one batch after the other. An entry is settled when all its rows are answered; what was left out stays open. */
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
