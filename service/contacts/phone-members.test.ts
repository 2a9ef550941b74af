/*
 * Checks how members are found by the numbers in an address book: how written numbers are read,
 * how many an account may ask for in a day, and how large a request may be. `openWorld` gives each
 * person a login number, which serves both as the number to be found and as the source of the
 * country code for that person's own book.
 */
import { expect, test } from "vitest";
import { type PhonebookLookupRow, phonebookBatches } from "../../src/contacts/phonebook-batches";
import { openTestService, type TestBrowser } from "../test-service";

function openWorld() {
  const world = openTestService();
  const person = (name: string, phone: string): TestBrowser => {
    const browser = world.person(name);
    world.service.run("insert into logins (contact, account, confirmed) values (?, ?, 0)", phone, browser.account);
    return browser;
  };
  return { ...world, person };
}

const ask = (browser: TestBrowser, contacts: readonly PhonebookLookupRow[]) =>
  browser.post("/api/address-book/phone-members", { contacts });

// The first number decides how the others are read: "8 (029) …" becomes +375 29 … only for an
// asker from +375. Text without a number, such as "нет", is skipped, and invisible direction marks
// around a number do no harm.
test.each([
  ["+79030000001", ["нет", "8 916 123 45 67"], "+79161234567"],
  ["+79030000001", ["\u202a+7 (916) 123-45-67\u202c"], "+79161234567"],
  ["+375440000001", ["8 (029) 123-45-67"], "+375291234567"],
  ["+375440000001", ["00 7 916 123-45-67"], "+79161234567"],
  ["+380500000001", ["067 123 45 67"], "+380671234567"],
])("the owner of %s has written %j and finds %s", async (own, phones, number) => {
  const { person } = openWorld();
  const [anna, boris] = [person("Анна", own), person("Борис", number)];
  // A number that nobody has and a row without numbers both give null, and the rows keep their
  // order.
  const contacts = [
    { key: "a", phones },
    { key: "b", phones: ["+7 (999) 000-00-00"] },
    { key: "c", phones: [] },
  ];
  expect((await ask(anna, contacts)).body).toEqual([
    ["a", { id: boris.account }],
    ["b", null],
    ["c", null],
  ]);
});

test("an account may ask about 20,000 different numbers a day", async () => {
  const { person, clock } = openWorld();
  const [anna, boris] = [person("Анна", "+79030000001"), person("Борис", "+79161234567")];
  // Batches don't overlap: batch 0 starts at +79001000000, and batch 39 ends at +79001019999.
  const batch = (number: number) =>
    Array.from({ length: 500 }, (_, key) => ({ key: String(key), phones: [`+7900${1_000_000 + number * 500 + key}`] }));
  // 40 batches of 500 make exactly 20,000, which is still allowed; the next new number is refused.
  for (let number = 0; number < 40; number++) expect((await ask(anna, batch(number))).status).toBe(200);
  const more = [{ key: "b", phones: ["8 916 123 45 67"] }];
  expect((await ask(anna, more)).status).toBe(429);
  // the same numbers can be asked for again, and other accounts aren't affected
  expect((await ask(anna, batch(7))).status).toBe(200);
  expect((await ask(boris, more)).status).toBe(200);
  // saving a number tells just as much
  const entry = { action: "save", name: "Боря", email: "", phone: "+79161234567" };
  expect((await anna.post("/api/address-book", entry)).status).toBe(429);
  // This number was in batch 0, so saving it adds nothing to the count.
  expect((await anna.post("/api/address-book", { ...entry, phone: "+79001000001" })).status).toBe(200);
  // The count of a day is dropped as a whole once 86,400,000 ms have passed since its first
  // request.
  clock.now += 86_400_000;
  expect((await ask(anna, more)).body).toEqual([["b", { id: boris.account }]]);
});

test("the longest parts of an address book are answered, and none that no page sends", async () => {
  const anna = openWorld().person("Анна", "+79030000001");
  // `key * most + index` runs from 0 to 24,999 without repeating.
  const bookOf = (most: number, phoneOf: (number: number) => string) =>
    Array.from({ length: 500 }, (_, key) => ({
      key: String(key),
      phones: Array.from({ length: most }, (__, index) => phoneOf(key * most + index)),
    }));
  const short = bookOf(50, (number) => String(number % 100));
  const long = bookOf(50, (number) => `+7 (916) ${String(number).padStart(7, "0")}`);
  // Only the first batch of each book is sent, which is enough to try a batch of many short
  // numbers and one of long ones.
  for (const [part = []] of [short, long].map((book) => phonebookBatches(book)))
    expect((await ask(anna, part)).status).toBe(200);
  // Uncut, the book has 25,000 numbers of 16 characters, 400,000 characters before any JSON around
  // them.
  expect((await ask(anna, long)).status).toBe(413);
});
