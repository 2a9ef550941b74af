/*
 * Checks that a failed load of the code for files doesn't release a text whose draft has a file.
 * That code is mocked, while the device store is real and has a random name.
 */
import { expect, test, vi } from "vitest";
import { testApp } from "../app/app-testing";
import type { OpenThread } from "../chats/open-thread";
import { uuid } from "../kit/ids";
import { createOfflineStore } from "../store/offline-store";
import type { AttachmentPartsOptions } from "./attachment-parts";
import { createComposerAttachments } from "./composer-attachment";

/**
 * `vi.mock` is moved above the imports, so the function it uses must be hoisted too.
 */
const { createAttachmentParts } = vi.hoisted(() => ({ createAttachmentParts: vi.fn() }));
vi.mock("./attachment-parts", () => ({ createAttachmentParts }));

test("a text waits for the file of its draft also when the code for files doesn't come at first", async () => {
  const failed = () => {
    throw new Error("no connection");
  };
  const restore = vi.fn(async () => undefined);
  // The first failure is swallowed by `restore`, the second reaches the caller of `returning`, and
  // the third call succeeds.
  createAttachmentParts.mockImplementationOnce(failed).mockImplementationOnce(failed).mockReturnValue({ restore });
  const device = createOfflineStore({ name: uuid() });
  await device.activateOfflineOwner("anna");
  // A `selected` value is enough for the draft to count as having a file.
  await device.saveSnapshot("anna", "large-attachment-draft/chat/c1", { version: 1, selected: "r1", items: [] });
  const attachments = createComposerAttachments({ app: testApp({}), device } as unknown as AttachmentPartsOptions);
  const thread = { owner: "anna", address: { scope: "chat", target: "c1" } } as OpenThread;

  await attachments.restore(thread);
  await expect(attachments.returning(thread)).rejects.toThrow("no connection");
  await attachments.returning(thread);
  expect(restore).toHaveBeenCalledWith(thread);
  // The entry is deleted in a later callback, hence the polling.
  await vi.waitFor(() => expect(attachments.returning(thread)).toBeUndefined());
});
