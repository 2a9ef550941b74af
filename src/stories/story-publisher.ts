import type { App } from "../app/app";
import { orElse } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { resize } from "../media/resize";
import { createQueuedMessageTransport } from "../outbox/queued-message-transport";
import { demoStoryDrafts, isStoryVideo } from "./demo-story-drafts";
import { createStoryPublication, type StoryPublication } from "./story-publication";
import { isOnItsWay } from "./story-queue-entries";
import { STORY_SECONDS } from "./story-records";

type PublisherApp = Pick<App, "api" | "getOwner">;

let publisher: StoryPublication | undefined;

/** Says "change" when something has happened to what waits. */
export const storyChanges = new EventTarget();

/** The one queue of statuses that the page has. */
export function storyPublisher({ api, getOwner }: PublisherApp): StoryPublication {
  publisher ??= createStoryPublication({
    drafts: demoStoryDrafts,
    getOwner,
    verify: (owner) => createQueuedMessageTransport({ owner }).verify(),
    prepare: async (file, { clip }) =>
      isStoryVideo(file)
        ? (await onDemand(import("../media/video"))).prepareAttachment(file, STORY_SECONDS, clip)
        : resize(file),
    upload: (file, { owner, ...more }) => createQueuedMessageTransport({ owner }).upload(file, more),
    publish: (request, owner) => api("posts", request, owner),
    withdraw: (id, owner) => api("posts/delete", { post: id }, owner),
    onChange: () => storyChanges.dispatchEvent(new Event("change")),
  });
  return publisher;
}

/** Sends what waits, one after the other. Answers whether something new is to be seen. */
export async function resumeQueuedStories(app: PublisherApp): Promise<boolean> {
  const owner = app.getOwner();
  if (!owner) return false;
  const { list, send } = storyPublisher(app);
  let isNew = false;
  for (const { id } of (await list(owner)).filter(isOnItsWay)) {
    if (app.getOwner() !== owner) break;
    // the row says why it still waits
    const entry = await send(owner, id, { isByItself: true }).catch(orElse(null));
    isNew ||= entry?.status === "published";
  }
  return isNew;
}
