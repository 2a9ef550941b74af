import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { longestStatusLifeMs } from "../model/status-life";
import { accountChanged, changeRecord, isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import type { FeedPost } from "./feed-post";

const path = "ui/status-seen/v1";
const mostMarks = 10_000;
interface SeenMark {
  /** The id of the status. */
  id: string;
  /** ms; the mark expires with its status. */
  expires: number;
}

export interface StatusSeenOptions {
  owner: string;
  store?: offlineStore.RecordStore;
  clock?: () => number;
}

const isMark = (value: unknown, now: number): value is SeenMark =>
  isRecord(value) &&
  isId(value.id) &&
  Number.isSafeInteger(value.expires) &&
  Number(value.expires) > now &&
  Number(value.expires) <= now + longestStatusLifeMs;

interface SeenRecord {
  version: 1;
  entries: SeenMark[];
}

/** Leaves out expired marks. */
const readRecord =
  (now: number) =>
  (stored: unknown): SeenRecord | null => {
    if (!isRecord(stored) || stored.version !== 1 || !Array.isArray(stored.entries)) return null;
    return { version: 1, entries: stored.entries.filter((entry) => isMark(entry, now)).slice(-mostMarks) };
  };

/** Remembers which statuses the account has watched, on this device alone. The server never learns it. */
export function createStatusSeenStore({ owner, store = offlineStore, clock = serverNow }: StatusSeenOptions) {
  let epoch: number | undefined;

  /** The store belongs to the sign-in under which it was first used. */
  async function isCurrent(): Promise<boolean> {
    epoch ??= (await store.offlineIdentity()).epoch;
    return isCurrentIdentity(store, { owner, epoch });
  }

  return {
    owner,

    async read(): Promise<Set<string>> {
      if (!(await isCurrent())) throw accountChanged();
      const record = (await store.loadSnapshot(owner, path))?.value;
      if (!(await isCurrent())) throw accountChanged();
      return new Set(readRecord(clock())(record)?.entries.map(({ id }) => id));
    },

    /** True when the mark is stored. */
    async mark({ id, expires }: Pick<FeedPost, "id" | "expires">): Promise<boolean> {
      const now = clock();
      const mark = { id, expires: Number(expires) };
      if (!isMark(mark, now) || !(await isCurrent()) || epoch === undefined) return false;
      const isKnown = (marks: readonly SeenMark[]) =>
        marks.some((one) => one.id === id && one.expires === mark.expires);
      const change = await changeRecord<SeenRecord>(store, { owner, epoch }, path, readRecord(now), (old) => {
        const before = old?.entries ?? [];
        if (isKnown(before)) return undefined;
        // over the limit, the marks that expire first are dropped
        const entries = [...before.filter((one) => one.id !== id), mark].sort((a, b) => a.expires - b.expires);
        return { version: 1, entries: entries.slice(-mostMarks) };
      });
      return change !== null && isKnown(change.value?.entries ?? []) && isCurrent();
    },
  };
}

export type StatusSeenStore = ReturnType<typeof createStatusSeenStore>;
