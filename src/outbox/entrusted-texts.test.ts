/*
 * Hands a draft to the worker's side with no page holding its lock, so the worker gets the lock
 * after its head start and stores the draft itself. The draft store must then return the body
 * under the id it was posted with.
 */
import { expect, test } from "vitest";
import { createTextDraftStore } from "../store/draft-store";
import { createEntrustedTexts } from "./entrusted-texts";
import { createTestDevice } from "./outbox-testing";

test("a text that a full device has sent, and that its page leaves behind, would still be the same message", async () => {
  const { owner, store, controller } = await createTestDevice();
  const stored = createTextDraftStore(store);
  const { inspect: inspectDraftVersions, read: readDraft, save: saveDraft } = stored;
  const drafts = { inspectDraftVersions, readDraft, saveDraft };
  // With `earlier` empty, `keepDraft` saves without reading a current draft first.
  const text = { owner, scope: "chat", target: "anna", body: "Уже еду", revision: "phone_7", id: "tried", earlier: [] };
  const worker = createEntrustedTexts({ controller, store, drafts });
  await worker.take({ type: "quilba-entrusted-text", text: { ...text, isDraft: true } });
  expect(await stored.read(owner, "chat", "anna")).toMatchObject({ body: "Уже еду", id: "tried" });
});
