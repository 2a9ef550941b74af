/*
 * Checks how address book entries are packed into requests and how the answers are put together
 * again. The helpers build entries and shorten batches to text such as "a:0 b:50", a key with its
 * count of numbers. The packing is tested alone first, then `collectPhonebookMatches` with
 * scripted answers.
 */
import { expect, test } from "vitest";
import {
  collectPhonebookMatches,
  type PhonebookLookupRow,
  type PhonebookMatch,
  phonebookBatches,
} from "./phonebook-batches";

const numbers = (count: number, from = 0) => Array.from({ length: count }, (_, n) => `+7 900 ${1_000_000 + from + n}`);
const entry = (key: string, phones: string[] = []): PhonebookLookupRow => ({ key, phones });
const shapeOf = (batches: PhonebookLookupRow[][]) =>
  batches.map((batch) => batch.map(({ key, phones }) => `${key}:${phones.length}`).join(" "));

test("an entry with many numbers is asked about in several requests, one without any in one", () => {
  // The 120 numbers become rows of 50, 50 and 20, each in a request of its own because a key may
  // occur only once per request. Of the four numbers of "c", the duplicate and the one with 101
  // characters go, which leaves 2.
  const contacts = [entry("a"), entry("b", numbers(120)), entry("c", ["8 900", "8 900", "x".repeat(101), "+7 900"])];
  expect(shapeOf(phonebookBatches(contacts))).toEqual(["a:0 b:50", "b:50", "b:20 c:2"]);
});

test("no request is larger than it may be, and none is smaller than it has to be", () => {
  // The odd last number takes more bytes than it has characters: "ё" is two bytes, and the line
  // break and the quote are escaped. A limit counted in characters would fail here.
  const contacts = Array.from({ length: 3000 }, (_, key) => entry(String(key), [...numbers(key % 7, key), 'ё\n"']));
  const batches = phonebookBatches(contacts, { maxJsonBytes: 20_000 });
  expect(batches.flat().map(({ key }) => key)).toEqual(contacts.map(({ key }) => key));
  const size = (batch: PhonebookLookupRow[]) => new Blob([JSON.stringify({ contacts: batch })]).size;
  for (const [place, batch] of batches.entries()) {
    expect(size(batch)).toBeLessThanOrEqual(20_000);
    const next = batches[place + 1]?.[0];
    // A batch may end early only for a reason: it has 500 rows, or the next row would exceed the
    // size.
    if (next) expect(batch.length === 500 || size([...batch, next]) > 20_000).toBe(true);
  }
});

// Fifty numbers still make a single row, which can't be split further, and alone it is larger than
// 500 bytes.
test.each([
  ["Неверный ключ контакта", entry("k".repeat(81))],
  ["Контакт превышает размер запроса", entry("a", numbers(50))],
])("%s", (message, contact) => {
  expect(() => phonebookBatches([contact], { maxJsonBytes: 500 })).toThrow(message);
});

const boris = { id: "boris" };
// Each inner list is the answer to one of three requests, as 120 numbers make three rows.
test.each<[string, PhonebookMatch[][], PhonebookMatch[]]>([
  ["one of three answers names him", [[["b", null]], [["b", boris]], [["b", null]]], [["b", boris]]],
  ["no answer names him", [[["b", null]], [["b", null]], [["b", null]]], [["b", null]]],
  ["an answer leaves him out", [[["b", null]], [], [["b", null]]], []],
  ["one is left out, another names him", [[], [["b", boris]], [["b", null]]], [["b", boris]]],
  [
    "only the first word on him counts",
    [
      [
        ["b", null],
        ["b", boris],
      ],
      [
        ["b", null],
        ["x", boris],
      ],
      [["b", null]],
    ],
    [["b", null]],
  ],
])("an entry of three requests: %s", async (_, answers, expected) => {
  const settled: PhonebookMatch[] = [];
  const matches = await collectPhonebookMatches({
    contacts: [entry("b", numbers(120))],
    // Each request takes the next answer off the list.
    requestBatch: async () => answers.shift() ?? [],
    onBatch: (batch) => settled.push(...batch),
  });
  expect([matches, settled]).toEqual([expected, expected]);
});

test("nobody waits any more: no further request goes out", async () => {
  // The 1500 entries would need three requests; either way of stopping must end it after the
  // first.
  for (const way of ["onBatch", "isCurrent"]) {
    let requests = 0;
    await collectPhonebookMatches({
      contacts: Array.from({ length: 1500 }, (_, key) => entry(String(key))),
      async requestBatch(batch) {
        requests += 1;
        return batch.map(({ key }): PhonebookMatch => [key, null]);
      },
      onBatch: () => way !== "onBatch",
      // Turns false once the first request is out, so the search stops while that answer is on its
      // way.
      isCurrent: () => way !== "isCurrent" || requests === 0,
    });
    expect(requests).toBe(1);
  }
});
