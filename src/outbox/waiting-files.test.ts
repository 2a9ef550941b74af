/*
 * Follows one large file from the stored queue through its upload, and compares the copy of the
 * message read before with the one stored after.
 */
import { expect, test } from "vitest";
import { largeFileKey } from "./large-file-binding";
import { createTestDevice, queuedMessage } from "./outbox-testing";
import { queuePath, readEntry } from "./queued-message";
import { createStoredList } from "./stored-list";
import { createUploadPauses } from "./upload-pauses";
import { createWaitingFiles } from "./waiting-files";

test("a run that has read a message before its large file arrived doesn't send it without", async () => {
  const { owner, store } = await createTestDevice();
  const file = { name: "Поход.zip", type: "", size: 1 };
  const id = await largeFileKey(owner, "chat", "boris", "file-1");
  const externalFile = { kind: "resumable-v1", id, ...file, sha256: "a".repeat(64) } as const;
  const waiting = queuedMessage({ id: crypto.randomUUID(), attachmentRevision: "file-1", file, externalFile });
  const list = createStoredList({ store, path: queuePath, readEntry });
  await list.update(owner, await store.offlineEpoch(), () => [waiting]);

  const files = createWaitingFiles({ store, list, pauses: createUploadPauses() });
  // An upload by the path for small files would fail the test. Without `locks` the work runs
  // directly.
  await files.bringUp(owner, waiting, { upload: async () => expect.fail(), uploadExternal: async () => "file-7" });
  const [now] = await list.read(owner);
  // `isReady` compares the copy's own `media` with the name proven by the upload. The old copy
  // still has null, which isn't "file-7", so a run that holds it has to wait; the copy read
  // afterwards matches.
  expect([waiting, now].map((entry) => entry && [entry.media, files.isReady(entry)])).toEqual([
    [null, false],
    ["file-7", true],
  ]);
});
