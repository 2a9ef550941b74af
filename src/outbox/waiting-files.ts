import { type AttachmentUploads, needsUpload, uploadAttachment } from "./attachment-upload";
import { HeldMessageError } from "./held-message";
import type { QueuedMessage } from "./queued-message";
import { changeEach, type DeviceStore, type StoredList } from "./stored-list";
import type { UploadPauses } from "./upload-pauses";

/** How soon an upload sees that nobody wants it any more: the message was taken back, or the account is another one. */
const watchMs = 1000;

export interface WaitingFilesOptions {
  store: DeviceStore;
  list: StoredList<QueuedMessage>;
  locks?: Pick<LockManager, "request">;
  pauses: UploadPauses;
}

/**
 * The files of waiting messages go up beside the run that sends: one may fill a slow line for an hour. Each has a lock of
 * its own, over all windows and the service worker. Its message waits for it, and what follows in the same conversation.
 */
export function createWaitingFiles({ store, list, locks, pauses }: WaitingFilesOptions) {
  /**
   * What the server calls the large file of a message, while it has it for certain: it may drop one that no message has
   * named for long. A run may have read the message before its file was there, and must not send it without.
   */
  const proven = new Map<string, string | null>();

  const isReady = (entry: QueuedMessage): boolean => !needsUpload(entry) || proven.get(entry.id) === entry.media;

  async function bringUp(owner: string, entry: QueuedMessage, delivery: AttachmentUploads): Promise<void> {
    const epoch = await store.offlineEpoch();
    const find = (entries: readonly QueuedMessage[] | null) =>
      entries?.find(({ id, status }) => id === entry.id && status === "pending");
    const read = async () => find(await list.readRecent(owner, epoch, 0));
    // another window may have done it while this one waited for its turn
    if ((await read())?.media !== entry.media) return;

    const stopping = new AbortController();
    const watch = setInterval(async () => {
      if (!(await read().catch(() => entry))) stopping.abort();
    }, watchMs);
    let media: string | null;
    try {
      media = await uploadAttachment(store, owner, entry, pauses.guard(delivery), stopping.signal);
    } catch (error) {
      // a message that was taken back meanwhile can't fail any more
      if (await read()) throw error;
      return;
    } finally {
      clearInterval(watch);
    }
    const entries = await list.update(
      owner,
      epoch,
      changeEach(
        (now) => find([now]) !== undefined && now.media === entry.media && now.media !== media,
        (now) => ({ ...now, media }),
      ),
    );
    const stored = find(entries);
    if (stored && stored.media !== media) throw new HeldMessageError("Привязка файла изменилась", 409);
    if (stored && entry.externalFile) proven.set(entry.id, media);
  }

  return {
    /** Nothing but its turn keeps this message from being sent. */
    isReady,

    /** It could not be sent: its file has to be proven again. */
    doubt: (entry: QueuedMessage): void => void proven.delete(entry.id),

    /** The next message whose file has to go up. Large and small files don't wait for each other. */
    async next(owner: string, isLarge: boolean, tried: ReadonlySet<string>): Promise<QueuedMessage | undefined> {
      const isMeant = (entry: QueuedMessage) => entry.status === "pending" && !isReady(entry) && !tried.has(entry.id);
      return (await list.read(owner)).find((entry) => isMeant(entry) && (entry.externalFile !== undefined) === isLarge);
    },

    /** Resolves when the message can go, or nobody wants it any more. */
    async bringUp(owner: string, entry: QueuedMessage, delivery: AttachmentUploads): Promise<void> {
      const work = () => bringUp(owner, entry, delivery);
      // who can't send a large file need not wait for a window that can
      const isMine = !entry.externalFile || delivery.uploadExternal !== undefined;
      return locks && isMine ? locks.request(`quilba-message-file-${entry.id}`, work) : work();
    },
  };
}

export type WaitingFiles = ReturnType<typeof createWaitingFiles>;
