import { loadAll } from "../store/device-record";
import type { OfflineStore } from "../store/offline-store";

/** Everything that the publisher keeps on the device besides its drafts. */
export const publicationFolder = "channel-publication-options/";

/** A draft of this target for each channel. */
export const publicationTarget = (group: string): string => `channel-publication:${group}`;

const lockOf = (owner: string) => `quilba-publication-files-${owner}`;

/** Writes a file and then the record that names it: between the two nobody takes it for a lost one. */
export const whileNaming = <Result>(owner: string, work: () => Promise<Result>): Promise<Result> =>
  navigator.locks.request(lockOf(owner), { mode: "shared" }, work) as Promise<Result>;

/**
 * Deletes the files that neither a draft nor a waiting publication names: replaced ones, published ones, and those of a
 * page that ended before it had named them.
 */
export async function removeLostFiles(
  store: Pick<OfflineStore, "offlineEpoch" | "listSnapshots" | "loadSnapshot" | "removeSnapshot">,
  owner: string,
): Promise<void> {
  await navigator.locks.request(lockOf(owner), { ifAvailable: true }, async (lock) => {
    if (!lock) return;
    const epoch = await store.offlineEpoch();
    const folders = ["media/", "form-media/"].map((name) => publicationFolder + name);
    const files = (await Promise.all(folders.map((folder) => store.listSnapshots(owner, folder)))).flat();
    if (files.length === 0) return;
    const target = publicationTarget("");
    const records = [
      `${publicationFolder}queue`,
      `draft/group/${target}`,
      `draft/versions-v1/group/${encodeURIComponent(target)}`,
    ];
    const found = (await Promise.all(records.map((beginning) => loadAll(store, owner, beginning)))).flat();
    // what can't be read may name any of them
    if (found.includes(undefined)) return;
    const names = JSON.stringify(found);
    for (const path of files) if (!names.includes(path)) await store.removeSnapshot(owner, path, epoch);
  });
}
