/*
 * Checks how the choice of what to save, and the list of cleared files beside it, follow the
 * account. Each test opens its own store under a random name, so no choice is left over from
 * another test.
 */
import { deleteDB } from "idb";
import { expect, onTestFinished, test } from "vitest";
import { createOfflineStore } from "../store/offline-store";
import { clearedFiles, offlineMediaMode, rememberClearedFiles, saveOfflineMediaMode } from "./offline-media-mode";

function openStore() {
  const name = `mode-${crypto.randomUUID()}`;
  onTestFinished(() => void deleteDB(name));
  return createOfflineStore({ name });
}

test("each account has its own choice; whoever made none has the usual one", async () => {
  const store = openStore();
  expect(await offlineMediaMode(store)).toMatchObject({ owner: null, mode: "standard" });
  await store.activateOfflineOwner("anna");
  // Holds the identity along with the mode. It is used again below, once it has become outdated.
  const anna = await offlineMediaMode(store);
  await saveOfflineMediaMode("small", anna, store);
  expect(await offlineMediaMode(store)).toEqual({ ...anna, mode: "small" });
  // "toString" is a name that every plain object inherits, so it must not pass as a known mode.
  await expect(saveOfflineMediaMode("toString", anna, store)).rejects.toThrow("Выберите режим сохранения");

  await store.activateOfflineOwner("boris", undefined, true);
  expect(await offlineMediaMode(store)).toMatchObject({ owner: "boris", mode: "standard" });
  // The mode is valid here; the save fails because the identity is still Anna's while Boris is
  // active.
  await expect(saveOfflineMediaMode("all", anna, store)).rejects.toThrow("Аккаунт изменился");
});

test("cleared files are remembered beside the mode until the next choice", async () => {
  const store = openStore();
  const epoch = (await store.activateOfflineOwner("anna")) ?? -1;
  const identity = { owner: "anna", epoch };
  await saveOfflineMediaMode("all", identity, store);
  await rememberClearedFiles(store, identity, ["a"]);
  // "a" is given twice in all but must be remembered once.
  await rememberClearedFiles(store, identity, ["a", "b"]);
  expect([...(await clearedFiles(store, "anna"))]).toEqual(["a", "b"]);
  expect((await offlineMediaMode(store)).mode).toBe("all");
  // Choosing the same mode again also empties the list: the act of saving counts, not a change of
  // mode.
  await saveOfflineMediaMode("all", identity, store);
  expect((await clearedFiles(store, "anna")).size).toBe(0);
});
