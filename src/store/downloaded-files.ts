import type { Chain } from "../kit/chain";
import type { OfflineDatabase, ReadTransaction, WriteTransaction } from "./offline-database";
import { readOwnerState } from "./owner-state";
import { readSnapshotKey, snapshotKey } from "./snapshot-keys";

/**
 * Lists and removes the copies of chat files that this device has downloaded. It can reach no other record: no draft,
 * no queue, no history.
 */

export interface CachedFileEntry {
  path: string;
  etag: string;
  /** The size of the sealed copy on the device. */
  bytes: number;
  /** Set for a file that was sent from this device, which lies there in parts. */
  large?: true;
  /** Whether something else needs the bytes, too: they stay when the copy is removed. */
  isHeld?: boolean;
}

export interface RemovedFiles {
  removed: number;
  bytes: number;
  /** How many copies were removed whose bytes stay, because something else needs them. */
  retainedForReferences?: number;
}

const base = "https://device.invalid";

/** The path of a chat file as the server names it, with nothing added. */
export function downloadedChatFile(path: unknown): path is string {
  if (typeof path !== "string" || !URL.canParse(path, base)) return false;
  const { origin, pathname, searchParams } = new URL(path, base);
  return (
    origin === base &&
    pathname === "/api/chat-file" &&
    ["chat", "group"].includes(searchParams.get("scope") ?? "") &&
    !!searchParams.get("target") &&
    !!searchParams.get("message") &&
    [...searchParams.keys()].every((name) => ["scope", "target", "message"].includes(name))
  );
}

/** Where the device notes that it has a large attachment in parts. */
export const largeHistoryPath = (file: string): string => `large-history${file}`;

/** The file that such a note is about. */
export const largeHistoryFile = (note: string): string => note.slice(largeHistoryPath("").length);

const isLargeHistory = (path: string) => path.startsWith(largeHistoryPath("/api/chat-file?"));

/** The account must be in use, and still in the epoch in which the caller asked. */
async function isActive(transaction: ReadTransaction | WriteTransaction, owner: string, at: number): Promise<boolean> {
  const { epoch, active, held } = await readOwnerState(transaction);
  return epoch === at && active === owner && held === undefined;
}

export function createDownloadedFiles(database: OfflineDatabase, queue: Chain) {
  /** Lists the copies; null when the account has changed. */
  const list = (
    owner: string,
    epoch: number,
    version: 1 | 2,
    isWanted: (path: string) => boolean,
    paths?: Iterable<string>,
  ): Promise<CachedFileEntry[] | null> =>
    queue(() =>
      database.read(async (transaction) => {
        if (!(await isActive(transaction, owner, epoch))) return null;
        const snapshots = transaction.objectStore("snapshots");
        const files: CachedFileEntry[] = [];
        // only the keys are read of all records, since most of them are no chat files
        const keys = paths ? Array.from(paths, (path) => snapshotKey(owner, path)) : await snapshots.getAllKeys();
        for (const key of keys) {
          const [keyOwner, path] = readSnapshotKey(key) ?? [];
          if (keyOwner !== owner || path === undefined || !isWanted(path)) continue;
          const record = await snapshots.get(key);
          if (record?.version === version && record.etag)
            files.push({ path, etag: record.etag, bytes: record.data?.byteLength ?? 0 });
        }
        return files;
      }),
    );

  return {
    /** The downloaded copies; with `paths` only those. */
    async inspectDownloadedChatFiles(
      owner: string,
      epoch: number,
      paths?: Iterable<string>,
    ): Promise<CachedFileEntry[] | null> {
      return list(owner, epoch, 2, downloadedChatFile, paths);
    },

    /** The notes of large attachments, which `large-attachment-history` removes. */
    async inspectLargeHistoryFiles(
      owner: string,
      epoch: number,
      paths?: Iterable<string>,
    ): Promise<CachedFileEntry[] | null> {
      return list(owner, epoch, 1, isLargeHistory, paths);
    },

    /** A file that was downloaded anew since the inspection has another etag and stays. */
    async removeDownloadedChatFiles(
      owner: string,
      entries: readonly Pick<CachedFileEntry, "path" | "etag">[],
      epoch: number,
    ): Promise<RemovedFiles | null> {
      const isEntry = (entry: Partial<CachedFileEntry> | null) =>
        downloadedChatFile(entry?.path) && typeof entry?.etag === "string";
      if (!Array.isArray(entries) || !entries.every(isEntry)) throw new Error("Неверный список кэша");
      const etags = new Map(entries.map(({ path, etag }) => [path, etag]));
      return queue(() =>
        database.write(async (transaction) => {
          if (!(await isActive(transaction, owner, epoch))) return null;
          const snapshots = transaction.objectStore("snapshots");
          const result = { removed: 0, bytes: 0 };
          for (const [path, etag] of etags) {
            const key = snapshotKey(owner, path);
            const record = await snapshots.get(key);
            if (record?.version !== 2 || record.etag !== etag) continue;
            await snapshots.delete(key);
            result.removed += 1;
            result.bytes += record.data?.byteLength ?? 0;
          }
          return result;
        }),
      );
    },
  };
}
