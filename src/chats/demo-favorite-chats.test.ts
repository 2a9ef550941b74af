/*
 * Checks how favourite marks are stored, shown and replaced, working on the offline store itself.
 * Every test gets a database under a fresh name, with `anna` activated as the owner of the device.
 * A new `createDemoFavoriteChats` starts without marks in memory, so reading through one shows
 * what was really stored, while reusing an instance also tests the marks that it remembers.
 */
import { deleteDB, openDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { InboxRow } from "../model/chat-records";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createDemoFavoriteChats } from "./demo-favorite-chats";

/**
 * Has to equal the path in `demo-favorite-chats.ts`: `damage` builds the record's key from it and
 * would otherwise miss the stored marks.
 */
const path = "demo-chat-favorites/v1";
const row = (id: string, favorite: 0 | 1): InboxRow => ({
  id,
  scope: "chat",
  name: id,
  unread: 0,
  updated: 0,
  favorite,
});
/**
 * With no mark stored, the list shows Мама and Соня; the expectations below differ from that only
 * by marks.
 */
const rows = [row("Мама", 1), row("Илья", 0), row("Соня", 1)];

let name: string;
let device: OfflineStore;

beforeEach(async () => {
  name = `favorites-${crypto.randomUUID()}`;
  device = createOfflineStore({ name, ownerStorageKey: name });
  await device.activateOfflineOwner("anna", await device.offlineEpoch());
});
// Not waited for: the next test uses another name, so a deletion that is still pending can't
// disturb it.
afterEach(() => void deleteDB(name));

/** What another window, or the page after a reload, shows as favourites. */
async function shown(account = "anna", favorites = createDemoFavoriteChats(device)): Promise<string[]> {
  // `apply` returns the rows unchanged until the marks of this account have been read, so this has
  // to come first.
  await favorites.prepare(account);
  return favorites.apply(account, rows).flatMap(({ id, favorite }) => (favorite ? id : []));
}

async function damage(): Promise<void> {
  const database = await openDB(name);
  const key = JSON.stringify(["anna", path]);
  const record = await database.get("snapshots", key);
  // The other fields stay, so the record is still found under its key but its content can't be
  // opened.
  await database.put("snapshots", { ...record, data: new Uint8Array(40) }, key);
  database.close();
}

test("a mark decides what the list shows, for its own account alone", async () => {
  const here = createDemoFavoriteChats(device);
  expect(await shown("anna", here)).toEqual(["Мама", "Соня"]);
  await here.set("anna", "Мама", false);
  await here.set("anna", "Илья", true);
  // `undefined` selects the default parameter, a new instance, so this compares the remembered
  // marks with the stored ones.
  for (const favorites of [here, undefined]) expect(await shown("anna", favorites)).toEqual(["Илья", "Соня"]);
  expect(await shown("boris", here)).toEqual(["Мама", "Соня"]);
  await expect(here.set("boris", "Мама", true)).rejects.toThrow("Аккаунт изменился");
  await expect(here.set("anna", "", true)).rejects.toThrow("Некорректная отметка");

  // what the server was told wins over an older mark, and makes no new one
  await here.follow("anna", "Мама", true);
  // Соня has no mark, so nothing is stored and the 1 in her row still counts.
  await here.follow("anna", "Соня", false);
  expect(await shown()).toEqual(["Мама", "Илья", "Соня"]);
});

test("another window's mark shows when somebody comes back to this one", async () => {
  const here = createDemoFavoriteChats(device);
  await shown("anna", here);
  // A second store with the same name works on the same database, but `here` keeps the marks it
  // has in memory until `expire`.
  await createDemoFavoriteChats(createOfflineStore({ name })).set("anna", "Соня", false);
  expect(await shown("anna", here)).toEqual(["Мама", "Соня"]);
  here.expire();
  expect(await shown("anna", here)).toEqual(["Мама"]);
});

test("a damaged record leaves the server's marks, and the next mark writes it anew", async () => {
  await createDemoFavoriteChats(device).set("anna", "Мама", false);
  await damage();
  expect(await shown()).toEqual(["Мама", "Соня"]);
  // The new record holds this mark alone. The old `false` for Мама is gone, so her row's own 1
  // shows again.
  await createDemoFavoriteChats(device).set("anna", "Илья", true);
  expect(await shown()).toEqual(["Мама", "Илья", "Соня"]);
});

test("marks that can be opened are never written over", async () => {
  await createDemoFavoriteChats(device).set("anna", "Мама", false);
  // Updating fails here while loading still works. `set` must then pass the error on, because
  // saving a new record would lose the mark for Мама.
  const busy = createDemoFavoriteChats({
    ...device,
    updateSnapshot: async () => Promise.reject(new Error("Черновик изменился в другом окне. Повторите.")),
  });
  await expect(busy.set("anna", "Илья", true)).rejects.toThrow("в другом окне");
  expect(await shown()).toEqual(["Соня"]);

  // the session has ended by itself: the marks stay, closed, until she signs in again
  await device.suspendSnapshots();
  await expect(createDemoFavoriteChats(device).set("anna", "Илья", true)).rejects.toThrow("Аккаунт изменился");
  const here = createDemoFavoriteChats(device);
  // This failed attempt must not be remembered as "no marks", or the same instance would not read
  // again after the sign-in below.
  expect(await shown("anna", here)).toEqual(["Мама", "Соня"]);
  await device.activateOfflineOwner("anna", undefined, true);
  expect(await shown("anna", here)).toEqual(["Соня"]);
});
