import { isId } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { createStoredList, type DeviceStore } from "../outbox/stored-list";
import * as offlineStore from "../store/offline-store";
import { createDemoStoryDrafts, readStoryDraft } from "./demo-story-drafts";
import { storyQueuePath } from "./story-files";
import type { StoryDraft, StoryQueueEntry } from "./story-records";

const statuses = ["queued", "published", "cancelled"] as const;

function readEntry(value: unknown): StoryQueueEntry | null {
  if (!isRecord(value) || !isId(value.id)) return null;
  const draft = readStoryDraft(value.draft);
  const status = statuses.find((one) => one === value.status);
  if (!draft || !status) return null;
  return {
    id: value.id,
    draft,
    duration: value.duration === 3 ? 3 : 1,
    status,
    preparedPath: textOf(value.preparedPath) || null,
    media: isId(value.media) ? value.media : null,
    error: textOf(value.error) || null,
    expires: typeof value.expires === "number" ? value.expires : null,
  };
}

type ListStore = Pick<DeviceStore, "loadSnapshot" | "updateSnapshot" | "updateSnapshotGuarded">;

/** The statuses of an account that are on their way. */
export const openStoryQueue = (store: ListStore) => createStoredList({ store, path: storyQueuePath, readEntry });

export const isOnItsWay = ({ status }: StoryQueueEntry): boolean => status !== "published";

/** A trial of an older release has left it on the devices of those who took part. */
const trialText = "Демо: проверка сохранения черновика 21.10.2026. Не публиковать.";

/** Drafts that never left their form. */
export function unsentDrafts(queue: readonly StoryQueueEntry[], drafts: readonly StoryDraft[]): StoryDraft[] {
  const queued = new Set(queue.map(({ id }) => id));
  return drafts.filter(({ id, body }) => !queued.has(id) && body !== trialText);
}

/** What an account that leaves this device would lose: statuses that wait, and drafts that never left their form. */
export const createUnsentStories = (store: offlineStore.OfflineStore = offlineStore) => ({
  async count(owner: string): Promise<number> {
    const [queue, drafts] = await Promise.all([
      openStoryQueue(store).read(owner),
      createDemoStoryDrafts(store).list(owner),
    ]);
    return queue.filter(({ status }) => status === "queued").length + unsentDrafts(queue, drafts).length;
  },
});
