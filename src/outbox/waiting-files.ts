import { type AttachmentUploads, needsUpload, uploadAttachment } from "./attachment-upload";
import { HeldMessageError } from "./held-message";
import type { QueuedMessage } from "./queued-message";
import { changeEach, type DeviceStore, type StoredList } from "./stored-list";
import type { UploadPauses } from "./upload-pauses";

/** How often an upload checks whether its message is still wanted. */
const watchMs = 1000;

export interface WaitingFilesOptions {
  store: DeviceStore;
  list: StoredList<QueuedMessage>;
  locks?: Pick<LockManager, "request">;
  pauses: UploadPauses;
}

/**
 * Uploads the files of waiting messages beside the run that sends, since one may take an hour on a slow line. Each file
 * has a lock, so that only one window or the service worker uploads it. Its message and the later ones of that
 * conversation wait.
 */
export function createWaitingFiles({ store, list, locks, pauses }: WaitingFilesOptions) {
  /**
   * The server's names for large files that it has for certain, by message. The server deletes a file that no message
   * has used for long, so a name in the stored message doesn't prove that the file is still there.
   */
  const proven = new Map<string, string | null>();

  const isReady = (entry: QueuedMessage): boolean => !needsUpload(entry) || proven.get(entry.id) === entry.media;

  async function bringUp(owner: string, entry: QueuedMessage, delivery: AttachmentUploads): Promise<void> {
    const epoch = await store.offlineEpoch();
    const findEntry = (entries: readonly QueuedMessage[] | null) =>
      entries?.find(({ id, status }) => id === entry.id && status === "pending");
    const readEntryNow = async () => findEntry(await list.readRecent(owner, epoch, 0));
    // another window may have uploaded it while this one waited for the lock
    if ((await readEntryNow())?.media !== entry.media) return;

    const stopping = new AbortController();
    const watch = setInterval(async () => {
      if (!(await readEntryNow().catch(() => entry))) stopping.abort();
    }, watchMs);
    let media: string | null;
    try {
      media = await uploadAttachment(store, owner, entry, pauses.guard(delivery), stopping.signal);
    } catch (error) {
      // the failure doesn't count when the message was cancelled meanwhile
      if (await readEntryNow()) throw error;
      return;
    } finally {
      clearInterval(watch);
    }
    const entries = await list.update(
      owner,
      epoch,
      changeEach(
        (now) => findEntry([now]) !== undefined && now.media === entry.media && now.media !== media,
        (now) => ({ ...now, media }),
      ),
    );
    const stored = findEntry(entries);
    if (stored && stored.media !== media) throw new HeldMessageError("Привязка файла изменилась", 409);
    if (stored && entry.externalFile) proven.set(entry.id, media);
  }

  return {
    /** Whether the message has its file on the server, if it needs one. */
    isReady,

    /** Called when the message couldn't be sent: its large file has to be checked again. */
    doubt: (entry: QueuedMessage): void => void proven.delete(entry.id),

    /** The next message whose file has to be uploaded. Large and small files don't wait for each other. */
    async next(owner: string, isLarge: boolean, tried: ReadonlySet<string>): Promise<QueuedMessage | undefined> {
      const isMeant = (entry: QueuedMessage) => entry.status === "pending" && !isReady(entry) && !tried.has(entry.id);
      return (await list.read(owner)).find((entry) => isMeant(entry) && (entry.externalFile !== undefined) === isLarge);
    },

    /** Uploads the file of a message. Resolves when the message can be sent, or was cancelled. */
    async bringUp(owner: string, entry: QueuedMessage, delivery: AttachmentUploads): Promise<void> {
      const work = () => bringUp(owner, entry, delivery);
      // the service worker can't send large files, so it doesn't wait for the window that does
      const isMine = !entry.externalFile || delivery.uploadExternal !== undefined;
      return locks && isMine ? locks.request(`quilba-message-file-${entry.id}`, work) : work();
    },
  };
}

export type WaitingFiles = ReturnType<typeof createWaitingFiles>;
