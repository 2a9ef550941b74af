/*
 * Turns the stored records of the status queue back into checked entries, and works out from them
 * what still waits on this device. A queue opened here passes its stored values to `readEntry`,
 * whose null marks a record that can't be used. Queue and drafts are compared by id, which works
 * because an entry carries the id of its draft.
 */
import { isId } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { readStatusDays, statusDays } from "../model/status-life";
import { createStoredList, type DeviceStore } from "../outbox/stored-list";
import * as offlineStore from "../store/offline-store";
import { createDemoStoryDrafts, readStoryDraft } from "./demo-story-drafts";
import { storyQueuePath } from "./story-files";
import type { StoryDraft, StoryQueueEntry } from "./story-records";

const statuses = ["queued", "published", "cancelled"] as const;

/**
 * Only the id, the draft and the status are indispensable. An unreadable `media` or `preparedPath`
 * becomes null, which means that the step isn't done, so a queued status goes through it again.
 */
function readEntry(value: unknown): StoryQueueEntry | null {
  if (!isRecord(value) || !isId(value.id)) return null;
  const draft = readStoryDraft(value.draft);
  const status = statuses.find((one) => one === value.status);
  if (!draft || !status) return null;
  return {
    id: value.id,
    draft,
    duration: readStatusDays(value.duration) ?? statusDays[0],
    status,
    preparedPath: textOf(value.preparedPath) || null,
    media: isId(value.media) ? value.media : null,
    error: textOf(value.error) || null,
    expires: typeof value.expires === "number" ? value.expires : null,
  };
}

type ListStore = Pick<DeviceStore, "loadSnapshot" | "updateSnapshots">;

/** The stored queue of an account's statuses. */
export const openStoryQueue = (store: ListStore) => createStoredList({ store, path: storyQueuePath, readEntry });

/**
 * Cancelled entries count too: sending one tells the server to withdraw it, and the entry is
 * removed after that.
 */
export const isOnItsWay = ({ status }: StoryQueueEntry): boolean => status !== "published";

/** The text of a draft that a trial of an older release has left on some devices. */
const trialText = "Демо: проверка сохранения черновика 21.10.2026. Не публиковать.";

/** Drafts that were never queued. */
export function unsentDrafts(queue: readonly StoryQueueEntry[], drafts: readonly StoryDraft[]): StoryDraft[] {
  const queued = new Set(queue.map(({ id }) => id));
  return drafts.filter(({ id, body }) => !queued.has(id) && body !== trialText);
}

/** Counts what signing out would lose: waiting statuses, and drafts that were never queued. */
export const createUnsentStories = (store: offlineStore.OfflineStore = offlineStore) => ({
  async count(owner: string): Promise<number> {
    const [queue, drafts] = await Promise.all([
      openStoryQueue(store).read(owner),
      createDemoStoryDrafts(store).list(owner),
    ]);
    // Example: a queued, a published and a cancelled entry, plus one draft outside the queue, give
    // 1 + 1 = 2.
    return queue.filter(({ status }) => status === "queued").length + unsentDrafts(queue, drafts).length;
  },
});
