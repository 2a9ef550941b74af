import { deleteDB } from "idb";
import { afterEach, beforeEach, vi } from "vitest";
import { createOfflineStore } from "./offline-store";

/**
 * Gives each test a device of its own, with Anna signed in. The returned function opens a store of it, as each window
 * does.
 */
export function useDevice() {
  let name = "";
  beforeEach(async () => {
    name = `device-${crypto.randomUUID()}`;
    await createOfflineStore({ name }).activateOfflineOwner("anna", undefined, true);
  });
  afterEach(() => {
    void deleteDB(name);
    document.body.replaceChildren();
  });
  return () => createOfflineStore({ name });
}

/** Answers how many transactions `work` begins. */
export async function countTransactions(work: () => Promise<unknown>): Promise<number> {
  const transactions = vi.spyOn(IDBDatabase.prototype, "transaction");
  try {
    await work();
    return transactions.mock.calls.length;
  } finally {
    transactions.mockRestore();
  }
}

/** The device has no room for another record from now on. The returned function frees some. */
export function fillDevice(): () => void {
  const puts = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  return () => puts.mockRestore();
}
