import type { App } from "../app/app";
import { orElse, unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { isRecord, recordsOf } from "../kit/records";
import { loadSnapshot } from "../store/offline-store";
import { storyQueuePath } from "./story-files";

/** The queue's own code comes only when something waits in it. */
async function isWaiting(owner: string): Promise<boolean> {
  const record = (await loadSnapshot(owner, storyQueuePath))?.value;
  // as older releases have named them
  const { items, entries = items } = isRecord(record) ? record : {};
  return recordsOf(entries).some(({ status }) => status !== "published");
}

/**
 * Statuses that wait go out when the network is back, whatever stands on the screen; those of a page that was closed
 * without one go with the next start.
 */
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
