/*
 * Gives tests two functions to call inside a page: one sends a file of any size and leaves it on
 * the device as if it had gone the way of the large ones, the other adds up what such files take
 * there. The upload itself goes through the plain route. The records of a finished large upload
 * are then written around it, all under one key made from the owner, the chat and the message id.
 */
import { createEncryptedUploadRepository } from "../src/large-files/encrypted-upload-repository";
import { openLargeHistory } from "../src/large-files/large-copies";
import { largeFileKey } from "../src/outbox/large-file-binding";
import { queuedMessage } from "../src/outbox/outbox-testing";
import { receiptPath } from "../src/outbox/queued-message";
import * as store from "../src/store/offline-store";

async function post(path: string, body: BodyInit): Promise<{ id: string }> {
  // A text is sent as JSON. For a file the header is left out, and fetch takes the content type
  // from the file itself.
  const headers = typeof body === "string" ? { "content-type": "application/json" } : undefined;
  const response = await fetch(`/api/${path}`, { method: "POST", headers, body });
  if (!response.ok) throw new Error(await response.text());
  return response.json();
}

/** Sends a file the way of the large ones, whatever its size, and leaves it in parts on the device. */
async function sendLargeFile(target: string, id: string, file: File): Promise<void> {
  const { owner, epoch } = await store.offlineIdentity();
  if (!owner) throw new Error("nobody uses the device");
  const identity = { owner, epoch };
  const repository = createEncryptedUploadRepository(identity);
  const key = await largeFileKey(owner, "chat", target, id);
  const { name, type, size } = await repository.saveFile(key, file);
  // The file is held for the queue until the history has taken it over below.
  await repository.retainFile(key, `queue:${key}`);
  const { id: media } = await post("upload", file);
  const job = { owner, requestId: crypto.randomUUID(), state: "complete", serverId: media, fileId: media } as const;
  await repository.save(owner, key, job);
  await post("thread", JSON.stringify({ scope: "chat", target, id, body: id, media }));

  const externalFile = {
    kind: "resumable-v1",
    id: key,
    name,
    type,
    size,
    sha256: await repository.digest(key),
  } as const;
  const sent = { id, target, body: id, revision: id, media, deliveredMedia: media, externalFile };
  const entry = queuedMessage({ ...sent, status: "sent" });
  const history = openLargeHistory(store, identity);
  const proof = await receiptPath(owner, entry);
  await store.saveSnapshot(owner, proof, entry);
  // The order matters: the history has to hold the file before the queue lets go of it. If
  // remembering fails, the second call is not made and the queue keeps its hold.
  const isKept = (await history.remember(entry)) && (await history.releaseQueueReference(entry, proof));
  if (!isKept) throw new Error("the file was not kept");
}

/** How many bytes large files take on the device. */
async function largeFileBytes(): Promise<number> {
  const { owner, epoch } = await store.offlineIdentity();
  const slots = await createEncryptedUploadRepository({ owner: owner ?? "", epoch }).slots();
  // Slots of 5 and 7 bytes give 12, and a device without slots gives 0.
  return Object.values(slots).reduce((sum, { size }) => sum + size, 0);
}

// Functions of a module are not visible from outside it, so they are put on the global object,
// where code evaluated in the page finds them.
Object.assign(globalThis, { sendLargeFile, largeFileBytes });
declare global {
  interface Window {
    sendLargeFile: typeof sendLargeFile;
    largeFileBytes: typeof largeFileBytes;
  }
}
