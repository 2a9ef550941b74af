import { uuid } from "../kit/ids";
import { largeFileKey } from "../outbox/large-file-binding";
import { queuedMessage } from "../outbox/outbox-testing";
import { receiptPath } from "../outbox/queued-message";
import { createOfflineStore } from "../store/offline-store";
import { createEncryptedUploadRepository } from "./encrypted-upload-repository";
import { createLargeAttachmentHistory } from "./large-attachment-history";

/** Helpers for tests with large files that were sent from a device. The app never loads this file. */

const partBytes = 64 * 1024;

/** Three parts, each byte telling where it stands. */
export const largeBytes = Uint8Array.from({ length: partBytes * 2 + 300 }, (_, index) => index % 251);

export async function createLargeFileDevice() {
  const store = createOfflineStore({ name: uuid() });
  await store.activateOfflineOwner("anna");
  const identity = { owner: "anna", epoch: 0 };
  const repository = createEncryptedUploadRepository({ store, ...identity, partBytes });
  const history = createLargeAttachmentHistory({ store, repository, ...identity });

  /** Sends the file to Boris through the queue, with a message of this id. */
  async function send(message: string, name = "Отпуск.mp4", type = "video/mp4") {
    const revision = `draft-${message}`;
    const id = await largeFileKey("anna", "chat", "boris", revision);
    const source = await repository.saveFile(id, new File([largeBytes], name, { type }));
    await repository.retainFile(id, `queue:${id}`);
    const media = uuid();
    const job = { owner: "anna", requestId: uuid(), state: "complete", serverId: media, fileId: media } as const;
    await repository.save("anna", id, job);
    const sha256 = await repository.digest(id);
    const file = { kind: "resumable-v1", id, name: source.name, type: source.type, size: source.size, sha256 } as const;
    const sent = { id: message, revision, media, deliveredMedia: media, externalFile: file };
    return queuedMessage({ ...sent, status: "sent" });
  }

  /** Removes the message from the queue, with a proof in its place. */
  async function release(entry: Awaited<ReturnType<typeof send>>): Promise<boolean> {
    const path = await receiptPath("anna", entry);
    await store.saveSnapshot("anna", path, entry);
    return history.releaseQueueReference(entry, path);
  }

  /** Makes a message with a large file that the history shows. */
  async function keep(message: string): Promise<string> {
    const entry = await send(message);
    await history.remember(entry);
    await release(entry);
    return entry.externalFile?.id ?? "";
  }

  return { store, identity, repository, history, send, release, keep };
}
