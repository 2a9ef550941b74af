import { createNamedFiles } from "../store/named-files";

/** Where the device keeps statuses that have not been published yet. */
export const storyDraftsPath = "demo-stories/index-v1";
export const storyQueuePath = "demo-stories/publication-queue-v1";

/** The bytes of a status lie under its id and their own digest: a path never stands for other bytes. */
export const draftFilePath = (id: string, digest: string): string => `demo-stories/media/${id}/${digest}`;
export const preparedFilePath = (id: string, digest: string): string => `demo-stories/prepared/${id}/${digest}`;

export const storyFiles = createNamedFiles({
  lock: "quilba-story-files",
  folders: ["demo-stories/media/", "demo-stories/prepared/"],
  records: [storyDraftsPath, storyQueuePath],
});
