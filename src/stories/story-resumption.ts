import type { App } from "../app/app";
import { orElse, unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { isRecord, recordsOf } from "../kit/records";
import { loadSnapshot } from "../store/offline-store";
import { storyQueuePath } from "./story-files";

/** Reads the record directly, so that the code of the queue is only loaded when a status waits. */
async function isWaiting(owner: string): Promise<boolean> {
  const record = (await loadSnapshot(owner, storyQueuePath))?.value;
  // older releases called the list `items`
  const { items, entries = items } = isRecord(record) ? record : {};
  return recordsOf(entries).some(({ status }) => status !== "published");
}

/** Sends waiting statuses when the app starts and when the network is back, whatever screen is open. */
export function openSection(app: App) {
  async function resume(): Promise<void> {
    const owner = app.getOwner();
    if (!owner || !(await isWaiting(owner).catch(orElse(false)))) return;
    const { resumeQueuedStories } = await onDemand(import("./story-publisher"));
    const isNew = await resumeQueuedStories(app);
    if (isNew && app.state.route === "stories") await app.route("stories");
  }
  window.addEventListener("quilba-online", resume);
  resume().catch(unheard);
  return {};
}
