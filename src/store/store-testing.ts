import { deleteDB } from "idb";
import { afterEach, beforeEach } from "vitest";
import { createOfflineStore } from "./offline-store";

/** Each test has a device of its own, which Anna has signed in on. Answers a store of it, as every window has its own. */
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
