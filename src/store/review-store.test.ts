/*
 * Saves a copy of a server answer and a draft in one review store, looks for them in two other
 * stores, then ends the session and starts it again.
 */
import { expect, test } from "vitest";
import * as forwardStore from "./forward-review-offline-store";
import { readDraft, saveDraft } from "./group-review-draft-store";
import * as groupStore from "./group-review-store";
import * as offlineStore from "./offline-store";

test("each review store is apart, and keeps only what somebody made when its session ends", async () => {
  await groupStore.activateOfflineOwner("anna", undefined, true);
  await groupStore.saveSnapshot("anna", "/api/me", { id: "anna" });
  await saveDraft("anna", "group", "g1", "Текст", "r1");
  expect(await forwardStore.loadSnapshot("anna", "/api/me")).toBe(null);
  expect(await offlineStore.loadSnapshot("anna", "draft/group/g1")).toBe(null);
  await groupStore.suspendSnapshots();
  // A held store loads null for any path, so the last check says something only once the owner is
  // active again.
  await groupStore.activateOfflineOwner("anna", undefined, true);
  expect((await readDraft("anna", "group", "g1"))?.body).toBe("Текст");
  expect(await groupStore.loadSnapshot("anna", "/api/me")).toBe(null);
});
