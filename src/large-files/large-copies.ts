/*
 * Lets large files that lie in parts pass for ordinary copies of attachments. The wrapped store
 * lists and removes small files itself, while the large ones go through their history notes and
 * file slots, and both results are merged. A listing carries the etag of each note, and the
 * removal hands it on to the history.
 */
import { type CachedFileEntry, largeHistoryFile, largeHistoryPath, type RemovedFiles } from "../store/downloaded-files";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import type { LargeFileRead } from "../worker/saved-answer";
import { createKeptLargeFiles } from "./kept-large-files";
import { createLargeAttachmentHistory } from "./large-attachment-history";
import type { LargeFileDevice } from "./large-file-records";
import type { LargeAttachmentHistory } from "./large-files";
import {
  createLargeHistoryRecords,
  historyReference,
  type LargeHistoryStore,
  messageAt,
} from "./large-history-records";

export type CopyStore = LargeHistoryStore &
  LargeFileDevice &
  Pick<OfflineStore, "inspectDownloadedChatFiles" | "inspectLargeHistoryFiles" | "removeDownloadedChatFiles">;

export const openLargeHistory = (
  store: LargeHistoryStore & LargeFileDevice,
  identity: OfflineIdentity,
): LargeAttachmentHistory =>
  createLargeAttachmentHistory({ store, repository: createKeptLargeFiles({ store, ...identity }), ...identity });

/**
 * The paths are relative, and URL needs a base to parse them. The host serves only for that; no
 * request goes to it.
 */
const fieldsOf = (path: string) => new URL(path, "http://device").searchParams;

/**
 * Extends the device store, so that large files that were sent count among the copies of attachments. Code that lists,
 * reads or deletes copies needn't know that these lie in parts.
 */
export function withLargeCopies<Store extends CopyStore>(store: Store) {
  async function listLarge(identity: OfflineIdentity, notes: readonly CachedFileEntry[]): Promise<CachedFileEntry[]> {
    // Spares reading the slots when there is no large file to describe.
    if (notes.length === 0) return [];
    const records = createLargeHistoryRecords(store, identity);
    const slots = await createKeptLargeFiles({ store, ...identity }).slots();
    const files: CachedFileEntry[] = [];
    for (const { path, etag } of notes) {
      const address = largeHistoryFile(path);
      const note = await records.load(messageAt(fieldsOf(address)));
      // The note was listed a moment earlier. If it has changed or gone since, the sizes would no
      // longer fit together, so the whole listing fails and has to be repeated.
      if (note?.etag !== etag) throw new Error("Кэш изменился. Повторите расчёт");
      const { file, message } = note.mapping;
      // Tells whether something besides this message needs the file. References of the message and
      // of a draft give true; the message's own alone, or no slot, gives false.
      const isHeld = slots[file.id]?.references.some((holder) => holder !== historyReference(message)) ?? false;
      files.push({ path: address, etag, bytes: file.size, large: true, isHeld });
    }
    return files;
  }

  // The two methods below must come after the spread to replace those of the store. They call the
  // original store, so they don't call themselves.
  return {
    ...store,

    async inspectDownloadedChatFiles(
      owner: string,
      epoch: number,
      paths?: readonly string[],
    ): Promise<CachedFileEntry[] | null> {
      const files = await store.inspectDownloadedChatFiles(owner, epoch, paths);
      const notes = await store.inspectLargeHistoryFiles(owner, epoch, paths?.map(largeHistoryPath));
      // Null from either listing makes the whole answer null, so that a partial list can't pass
      // for a complete one.
      return files && notes && [...files, ...(await listLarge({ owner, epoch }, notes))];
    },

    async removeDownloadedChatFiles(
      owner: string,
      entries: readonly CachedFileEntry[],
      epoch: number,
    ): Promise<RemovedFiles | null> {
      const small = entries.filter(({ large }) => !large);
      const removed = await store.removeDownloadedChatFiles(owner, small, epoch);
      // Stops before any large file is touched when the store gives no result for the small ones.
      if (!removed) return null;
      const history = openLargeHistory(store, { owner, epoch });
      const result = { ...removed, retainedForReferences: 0 };
      for (const { path, etag } of entries.filter(({ large }) => large)) {
        const { scope, target, message } = messageAt(fieldsOf(path));
        const eviction = await history.evictLocal(scope, target, message, etag, { confirm: true });
        result.removed += eviction.removed;
        // An eviction that reports no released bytes adds 0, so a file can count as removed while
        // its bytes stay for another holder.
        result.bytes += eviction.releasedReservedBytes ?? 0;
        if (eviction.retainedForReferences) result.retainedForReferences += 1;
      }
      return result;
    },

    /** Answers a request for a large file that the device has in parts; null for any other. */
    async answerLargeFile(identity: OfflineIdentity, { url, range }: LargeFileRead): Promise<Response | null> {
      return openLargeHistory(store, identity).response(url, { range });
    },
  };
}
