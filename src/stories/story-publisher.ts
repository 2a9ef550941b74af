import type { App } from "../app/app";
import { orElse } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { createFileTransport } from "../large-files/file-transport";
import { resize } from "../media/resize";
import { demoStoryDrafts, isStoryVideo } from "./demo-story-drafts";
import { createStoryPublication, type StoryPublication, type StoryPublicationOptions } from "./story-publication";
import { isOnItsWay } from "./story-queue-entries";
import { STORY_SECONDS } from "./story-records";

type PublisherApp = Pick<App, "api" | "getOwner">;

let publisher: StoryPublication | undefined;

/** Fires "change" when the queue of statuses changes. */
export const storyChanges = new EventTarget();

/** A queue of statuses on this device. */
export function createStoryPublisher(
  { api, getOwner }: PublisherApp,
  { store, drafts }: Pick<StoryPublicationOptions, "store" | "drafts">,
): StoryPublication {
  return createStoryPublication({
    store,
    drafts,
    getOwner,
    verify: (owner) => createFileTransport(owner).verify(),
    prepare: async (file, { clip }) =>
      isStoryVideo(file)
        ? (await onDemand(import("../media/video"))).prepareAttachment(file, STORY_SECONDS, clip)
        : resize(file),
    upload: (file, { owner, ...more }) => createFileTransport(owner).upload(file, more),
    publish: (request, owner) => api("posts", request, owner),
    withdraw: (id, owner) => api("posts/delete", { post: id }, owner),
    onChange: () => storyChanges.dispatchEvent(new Event("change")),
  });
}

/** The page's only lasting queue of statuses. */
export function storyPublisher(app: PublisherApp): StoryPublication {
  publisher ??= createStoryPublisher(app, { drafts: demoStoryDrafts });
  return publisher;
}

/** Sends the waiting statuses one after the other. True when one of them was published. */
export async function resumeQueuedStories(app: PublisherApp): Promise<boolean> {
  const owner = app.getOwner();
  if (!owner) return false;
  const { list, send } = storyPublisher(app);
  let isNew = false;
  for (const { id } of (await list(owner)).filter(isOnItsWay)) {
    if (app.getOwner() !== owner) break;
    // a failure is shown in the row of the status
    const entry = await send(owner, id, { isByItself: true }).catch(orElse(null));
    isNew ||= entry?.status === "published";
  }
  return isNew;
}
