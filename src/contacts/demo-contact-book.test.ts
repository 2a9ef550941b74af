/*
 * Runs the trial address book against a real offline store, with the server replaced by the
 * function `remote`. Each test starts with two server entries already copied to the device, then
 * changes the book, the account or the replies and reads the names back. Reading goes through
 * `handle` without a body, writing through `handle` with one.
 */
import { beforeEach, expect, test } from "vitest";
import { createOfflineStore } from "../store/offline-store";
import type { AddressBookContact } from "./address-book";
import { createDemoContactBook } from "./demo-contact-book";

const blank = { phone: "", email: "", comment: "", info: "" };
const marina = { ...blank, id: "c1", name: "Марина", phone: "+79160001422", comment: "Ладога" };
const anton = { ...blank, id: "c2", name: "Антон", email: "anton@mail.example" };

let store: ReturnType<typeof createOfflineStore>;
let book: ReturnType<typeof createDemoContactBook>;
let remote: () => Promise<unknown>;
/**
 * Calls `remote` through an arrow function, so a test can swap the reply at any time.
 */
const read = async () => (await book.handle(undefined, () => remote())) as AddressBookContact[];
const write = (body: object) => book.handle({ ...blank, ...body }, () => remote());
const names = async () => (await read()).map(({ name }) => name);

beforeEach(async () => {
  // A random name gives each test a store of its own, so no entries leak from one test to the
  // next.
  const name = crypto.randomUUID();
  store = createOfflineStore({ name, ownerStorageKey: name });
  await store.activateOfflineOwner("u1", undefined, true);
  book = createDemoContactBook({ store });
  remote = async () => [marina, anton];
  // Puts the server's entries on the device. The imports below work on that copy and never ask
  // `remote` themselves.
  await read();
});

test("what is changed here lies over the server's entries, and stays when the network has gone", async () => {
  await write({ action: "save", id: "c1", name: "Марина К.", phone: "+79160001422" });
  await write({ action: "delete", id: "c2" });
  await write({ action: "save", name: "Соня", email: "s@mail.example" });
  expect(await names()).toEqual(["Марина К.", "Соня"]);
  remote = async () => Promise.reject(new Error("no network"));
  expect(await names()).toEqual(["Марина К.", "Соня"]);
  // A refusal with status 401 must reach the caller, whereas the plain error above it has no
  // status and falls back to the device's copy.
  remote = async () => Promise.reject(Object.assign(new Error("Войдите"), { status: 401 }));
  await expect(read()).rejects.toThrow("Войдите");
});

test("nothing is written for an account that has gone", async () => {
  // The book asks the store for the account at every call, so the entry saved under "u2" must not
  // turn up for "u1".
  await store.activateOfflineOwner("u2", undefined, true);
  await write({ action: "save", name: "Соня", email: "s@mail.example" });
  await store.activateOfflineOwner("u1", undefined, true);
  expect(await names()).toEqual(["Марина", "Антон"]);
  await store.suspendSnapshots();
  await expect(read()).rejects.toThrow("Войдите в демо");
});

const row = (more: object) => ({ ...blank, name: "", ...more });

test("an import finds who is there by his number, however it is written, and the second time nothing is new", async () => {
  const rows = [
    row({ name: "Марина Ковалёва", phone: "8 916 000-14-22", comment: "Из телефона" }),
    row({ name: "Минск", phone: "8 (029) 123-45-67" }),
    row({ name: "Пусто" }),
  ];
  // Марина is found although her number starts with 8 instead of +7. Минск is new, and Пусто has
  // neither number nor address, so it is skipped.
  expect(await book.importBatch(rows)).toEqual({ added: 1, updated: 1, skipped: 1 });
  expect(await book.importBatch(rows)).toEqual({ added: 0, updated: 0, skipped: 3 });
  // The import replaces the name but leaves the comment "Ладога" that was already there.
  expect(await read()).toMatchObject([
    { name: "Марина Ковалёва", phone: "+79160001422", comment: "Ладога" },
    anton,
    {},
  ]);
  // With +375 the same written number becomes a different one, so the row counts as new this time.
  const belarusian = await book.importBatch([row({ name: "Минск", phone: "8 (029) 123-45-67" })], "+375");
  expect(belarusian.added).toBe(1);
  expect((await read()).at(-1)?.phone).toBe("+375291234567");
});

test("a row that fits two entries stops the whole import", async () => {
  // Соня alone could be imported. The second row has Марина's number and Антон's address, and its
  // failure must keep Соня out too.
  const rows = [row({ name: "Соня", phone: "+79270006127" }), row({ phone: marina.phone, email: anton.email })];
  await expect(book.importBatch(rows)).rejects.toThrow("относятся к разным контактам");
  // Saving without an id creates a new entry even if the number is taken. From then on that number
  // fits two entries, and an import can't choose between them.
  await write({ action: "save", name: "Ещё одна Марина", phone: marina.phone });
  await expect(book.importBatch([row({ phone: marina.phone })])).rejects.toThrow("Найдено несколько контактов");
  expect(await names()).toEqual(["Марина", "Антон", "Ещё одна Марина"]);
});
