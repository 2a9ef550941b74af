/*
 * Checks that a stored list keeps what it can't read, takes over records of an older layout, and
 * survives windows writing at once. Each test gets its own store and account from `createNotes`,
 * whose `open` makes a new list over that same store, as another window would. Tests that need an
 * old or foreign record save it raw before they open a list.
 */
import { expect, test } from "vitest";
import { isRecord } from "../kit/records";
import { createOfflineStore } from "../store/offline-store";
import { changeEach, createStoredList } from "./stored-list";

interface Note {
  id: string;
  text: string;
}

/**
 * An entry without `text` gives null in `readEntry`, so the list treats it as unread.
 */
const isNote = (value: unknown): value is Note => isRecord(value) && typeof value.text === "string";
const path = "pending-notes/list";

async function createNotes() {
  const owner = `account-${crypto.randomUUID()}`;
  const name = `list-${crypto.randomUUID()}`;
  const store = createOfflineStore({ name, ownerStorageKey: `${name}-owner` });
  // NaN equals nothing, itself included, so without an activated account `readRecent` could never
  // match this epoch.
  const epoch = (await store.activateOfflineOwner(owner)) ?? Number.NaN;
  const open = () => createStoredList({ store, path, readEntry: (value) => (isNote(value) ? value : null) });
  return { owner, store, epoch, open };
}

test("what another release has written outlives every change", async () => {
  const { owner, store, epoch, open } = await createNotes();
  const newer = { id: "n2", picture: "Ладога.png" };
  // `colour` is no field of `Note`, but the entry still passes `isNote`; `newer` has no `text` and
  // doesn't.
  const entries = [{ id: "n1", text: "Хлеб", colour: "rose" }, newer];
  await store.saveSnapshot(owner, path, { version: 1, entries });
  const list = open();
  expect(await list.read(owner)).toMatchObject([{ text: "Хлеб" }]);
  // The spread is what carries `colour` through; a note built from `id` and `text` alone would
  // lose it.
  const change = changeEach<Note>(
    ({ id }) => id === "n1",
    (note) => ({ ...note, text: "Хлеб и соль" }),
  );
  await list.update(owner, epoch, change);
  await list.update(owner, epoch, (notes) => [...notes, { id: "n3", text: "Чай" }]);
  const stored = (await store.loadSnapshot(owner, path))?.value;
  // `newer` was saved second and now comes first, because `update` writes the unread entries
  // before the changed ones.
  expect(stored).toEqual({
    version: 1,
    entries: [newer, { id: "n1", text: "Хлеб и соль", colour: "rose" }, { id: "n3", text: "Чай" }],
  });
});

test("what waits under the name that older releases gave the list goes on waiting", async () => {
  const { owner, store, epoch, open } = await createNotes();
  await store.saveSnapshot(owner, path, { items: [{ id: "n1", text: "Хлеб" }] });
  expect(await open().read(owner)).toMatchObject([{ text: "Хлеб" }]);
  // This reads the entries from `items` and writes them back under `entries`, so the next read no
  // longer needs the old name.
  await open().update(owner, epoch, (notes) => [...notes, { id: "n2", text: "Соль" }]);
  expect((await open().read(owner)).map(({ text }) => text)).toEqual(["Хлеб", "Соль"]);
});

test("windows that write at once lose nothing, and another account's window writes nothing", async () => {
  const { owner, store, epoch, open } = await createNotes();
  const add = (text: string) => open().update(owner, epoch, (notes) => [...notes, { id: text, text }]);
  await Promise.all(["Хлеб", "Соль", "Чай"].map(add));
  // Any of the three writes may land first, so the texts are sorted before the comparison.
  expect((await open().read(owner)).map(({ text }) => text).sort()).toEqual(["Соль", "Хлеб", "Чай"]);
  await store.activateOfflineOwner("another", undefined, true);
  expect(await add("Мёд")).toBeNull();
  // A new list remembers nothing, so the 1000 ms allowance doesn't apply and the epoch is checked
  // against the store.
  expect(await open().readRecent(owner, epoch, 1000)).toBeNull();
});
