import { loadAll } from "./device-record";
import type { OfflineStore } from "./offline-store";

export interface NamedFilesOptions {
  /** Of the lock that all windows share. */
  lock: string;
  /** Where the files lie, and where the records that name them: the beginnings of their paths. */
  folders: readonly string[];
  records: readonly string[];
}

/** Files that a record of the device names. A page may end between the two: what no record names is deleted later. */
export function createNamedFiles({ lock, folders, records }: NamedFilesOptions) {
  const lockOf = (owner: string) => `${lock}-${owner}`;
  return {
    /** Writes a file and then the record that names it: between the two nobody takes it for a lost one. */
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
        // what can't be read may name any of them
        if (named.includes(undefined)) return;
        const names = JSON.stringify(named);
        for (const path of files) if (!names.includes(path)) await store.removeSnapshot(owner, path, epoch);
      });
    },
  };
}
