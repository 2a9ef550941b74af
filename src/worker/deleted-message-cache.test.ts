/*
 * Checks the removal of attachment copies against a real store that holds one photo, of message
 * m1. The first test follows which copies go and what is counted; the second changes one field of
 * a sound request at a time and expects a refusal that leaves the photo.
 */
import { expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { createOfflineStore } from "../store/offline-store";
import { clearDeletedMessageCaches } from "./deleted-message-cache";
import { attachmentKey } from "./offline-policy";

const sound = { owner: "anna", epoch: 0, scope: "chat", target: "c1", messages: ["m1"], confirmed: true };

async function openDevice() {
  // A new name for each device keeps the tests from seeing each other's copies.
  const store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  const key = attachmentKey("chat", "c1", "m1");
  await store.saveBlobSnapshot("anna", key, new Blob(["photo"]));
  return { store, isThere: async () => (await store.loadSnapshot("anna", key)) !== null };
}

test("only the copies of these messages are removed", async () => {
  const { store, isThere } = await openDevice();
  const clear = (messages: string[]) => clearDeletedMessageCaches({ ...sound, store, messages });
  expect(await clear([])).toEqual({ removed: 0, bytes: 0 });
  expect(await clear(["m2"])).toEqual({ removed: 0, bytes: 0 });
  expect(await isThere()).toBe(true);
  // An id without a copy, m2, neither fails nor counts. The size is 21: 5 for the photo's text and
  // 16 that the store counts on top.
  expect(await clear(["m2", "m1"])).toEqual({ removed: 1, bytes: "photo".length + 16 });
  expect(await isThere()).toBe(false);
});

// The first five rows fail on the request alone, the last two on the comparison with the device's
// identity. The 501 ids are all valid, so only their number, one above the limit, is refused.
test.each([
  ["the word of a saved copy", { confirmed: false }],
  ["another scope", { scope: "channel" }],
  ["a conversation without a name", { target: "" }],
  ["an id that is none", { messages: ["m1", "a.b"] }],
  ["too many messages", { messages: Array.from({ length: 501 }, () => "m1") }],
  ["another account", { owner: "boris" }],
  ["another epoch", { epoch: 1 }],
])("%s removes nothing", async (_, change) => {
  const { store, isThere } = await openDevice();
  const refusal = { message: "Аккаунт или переписка изменились. Копии сохранены.", status: 409 };
  await expect(clearDeletedMessageCaches({ ...sound, store, ...change })).rejects.toMatchObject(refusal);
  expect(await isThere()).toBe(true);
});
