/*
 * Gives tests a global `queuePhoto` that sends a photo from inside a page. It draws the picture
 * itself, saves it as the chat's draft and then queues the message; both carry the same file and
 * attachment revision, by which they belong together.
 */
import { createMessageQueueController } from "../src/outbox/message-queue-controller";
import { attachmentDraft } from "../src/store/attachment-draft";

/** Sends a photo in the way of a conversation, for journeys about its delivery. */
async function queuePhoto(owner: string, target: string, body: string): Promise<void> {
  const canvas = new OffscreenCanvas(600, 400);
  const context = canvas.getContext("2d");
  if (context) {
    context.fillStyle = "steelblue";
    context.fillRect(0, 0, 600, 400);
  }
  const file = new File([await canvas.convertToBlob()], "Ладога.png", { type: "image/png" });
  const attachmentRevision = crypto.randomUUID();
  await attachmentDraft.save(owner, "chat", target, file, attachmentRevision);
  const message = { owner, scope: "chat", target, body, file, attachmentRevision } as const;
  await createMessageQueueController().enqueue({ ...message, revision: crypto.randomUUID() });
}

Object.assign(globalThis, { queuePhoto });
