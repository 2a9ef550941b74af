import { isRecord } from "../kit/records";
import type { LargeAttachmentHistoryOptions } from "./large-attachment-history";
import { isStillReferenced, refusal } from "./large-file-refusal";
import type { LocalCleanup, LocalEviction } from "./large-files";
import { historyReference, type LargeHistoryRecords, type MessageAddress, mappingPath } from "./large-history-records";

type EvictionOptions = LargeAttachmentHistoryOptions & { records: LargeHistoryRecords };

/**
 * Deletes the copy of a sent file from the device. The removal is noted first: from then on the copy isn't read any
 * more, and after a crash the next call goes on. `etag` is that of the note as the caller has seen it.
 */
async function evict(
  { store, repository, records, owner, epoch }: EvictionOptions,
  address: MessageAddress,
  etag: string | null,
): Promise<LocalEviction> {
  const path = mappingPath(address);
  const seen = await records.load(address);
  if (!seen) return { removed: 0, releasedReservedBytes: 0, alreadyRemoved: true };
  if (!seen.mapping.evicting && seen.etag !== etag) throw refusal(409, "Список кэша изменился");
  const claim = (old: unknown) => (isRecord(old) && !old.evicting ? { ...old, evicting: true } : undefined);
  await store.updateSnapshot(owner, path, claim, epoch);

  const { id } = seen.mapping.file;
  const claimed = await records.load(address);
  await repository.releaseFileGuarded(id, historyReference(address.message), [{ path, etag: claimed?.etag ?? null }]);
  const cleanup = await repository
    .cleanupPublishedCache(id, { confirm: true })
    .catch((error: unknown): LocalCleanup & Pick<LocalEviction, "retainedForReferences"> => {
      if (isStillReferenced(error)) return { releasedReservedBytes: 0, retainedForReferences: true };
      throw error;
    });
  await store.removeSnapshot(owner, path, epoch);
  return { removed: 1, ...cleanup, serverFileUnchanged: true };
}

/** Deletes the copy under a lock, because the page and the worker may notice the same deletion. */
export const evictLargeCopy: typeof evict = (...call) =>
  navigator.locks.request("quilba-large-eviction", () => evict(...call));
