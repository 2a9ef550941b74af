/*
 * Gives a test its own offline store under a random name with an owner already active, and removes
 * the owner key and the database when the test finishes.
 */
import { deleteDB } from "idb";
import { onTestFinished } from "vitest";
import { createOfflineStore } from "../store/offline-store";

/** A separate device store on which Anna is signed in. */
export async function openTestDevice() {
  const name = `phonebook-${crypto.randomUUID()}`;
  const store = createOfflineStore({ name, ownerStorageKey: `${name}-owner` });
  await store.activateOfflineOwner("anna", undefined, true);
  onTestFinished(() => {
    localStorage.removeItem(`${name}-owner`);
    void deleteDB(name);
  });
  return { store, loadStore: async () => store };
}
