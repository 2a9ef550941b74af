/*
 * Keeps records in a map in memory behind the interface of the device store. Saving and changing
 * both go through `updateSnapshots`, so one epoch check and one rule for `undefined` serve them
 * all, while reading goes through `valueAt`. The owner plays no part in the lookup: a path alone
 * names a record.
 */
import type { IdentityDevice } from "./device-record";
import type { DeviceStore, LoadedSnapshot } from "./offline-store";
import type { SnapshotChange, SnapshotStep } from "./snapshot-changes";

/**
 * Stands in for a device without room while a queue sends one thing: it begins empty, and what is written goes with the
 * page. So whoever uses it may call nothing safe before the server has it.
 */
export function createPassingDevice({ offlineIdentity }: IdentityDevice): DeviceStore {
  const offlineEpoch = async () => (await offlineIdentity()).epoch;
  const records = new Map<string, unknown>();
  const valueAt = (path: string): unknown => records.get(path) ?? null;

  async function updateSnapshots(
    _owner: string,
    paths: readonly string[],
    step: SnapshotStep,
    { epoch }: { epoch?: number } = {},
  ): Promise<readonly unknown[] | null> {
    // This wait comes before the old values are read, so no other call can slip in between reading
    // and writing below.
    if (epoch !== undefined && epoch !== (await offlineEpoch())) return null;
    const next = step(paths.map(valueAt)) ?? [];
    // With old values [1, 2] and [undefined, 5] from the step, the first record keeps 1 and the
    // second becomes 5.
    for (const [index, path] of paths.entries()) if (next[index] !== undefined) records.set(path, next[index]);
    return paths.map(valueAt);
  }

  const write = async (owner: string, path: string, value: unknown, epoch?: number): Promise<boolean> =>
    (await updateSnapshots(owner, [path], () => [value], { epoch })) !== null;

  return {
    offlineEpoch,
    offlineIdentity,
    async loadSnapshot(_owner, path): Promise<LoadedSnapshot | null> {
      const value = valueAt(path);
      return value === null ? null : ({ value, saved: Date.now(), epoch: await offlineEpoch() } as LoadedSnapshot);
    },
    listSnapshots: async (_owner, beginning) => [...records.keys()].filter((path) => path.startsWith(beginning)),
    saveSnapshot: write,
    saveBlobSnapshot: write,
    async removeSnapshot(_owner, path) {
      records.delete(path);
    },
    async updateSnapshot(owner: string, path: string, change: SnapshotChange, epoch?: number): Promise<unknown> {
      return (await updateSnapshots(owner, [path], (old) => [change(old?.[0])], { epoch }))?.[0] ?? null;
    },
    updateSnapshots,
  };
}
