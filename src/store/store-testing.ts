import { deleteDB } from "idb";
import { afterEach, beforeEach } from "vitest";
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
