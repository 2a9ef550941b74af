import { loadAll } from "./device-record";
import type { OfflineStore } from "./offline-store";

export interface NamedFilesOptions {
  /** The name of the lock that all windows share. */
  lock: string;
  /** The beginnings of the paths at which the files lie, and the records that name them. */
  folders: readonly string[];
  records: readonly string[];
}

/**
 * Writes files with the records that name them. A page may end between the two writes, so files without a record are
 * deleted later.
 */
export function createNamedFiles({ lock, folders, records }: NamedFilesOptions) {
  const lockOf = (owner: string) => `${lock}-${owner}`;
  return {
    /** Runs `work`, which writes a file and then its record. Meanwhile no window deletes the file as a lost one. */
    whileNaming: <Result>(owner: string, work: () => Promise<Result>): Promise<Result> =>
      navigator.locks.request(lockOf(owner), { mode: "shared" }, work) as Promise<Result>,

    async removeLost(
      store: Pick<OfflineStore, "offlineEpoch" | "listSnapshots" | "loadSnapshot" | "removeSnapshot">,
      owner: string,
    ): Promise<void> {
      await navigator.locks.request(lockOf(owner), { ifAvailable: true }, async (granted) => {
        if (!granted) return;
        const epoch = await store.offlineEpoch();
        const found = (await Promise.all(folders.map((folder) => store.listSnapshots(owner, folder)))).flat();
        // a record may lie in the folder of its files
        const files = found.filter((path) => !records.some((beginning) => path.startsWith(beginning)));
        if (files.length === 0) return;
        const named = (await Promise.all(records.map((beginning) => loadAll(store, owner, beginning)))).flat();
        // a record that can't be read may name any of the files
        if (named.includes(undefined)) return;
        const names = JSON.stringify(named);
        for (const path of files) if (!names.includes(path)) await store.removeSnapshot(owner, path, epoch);
      });
    },
  };
}
