import { createNamedFiles } from "../store/named-files";

/** Where the device keeps statuses that have not been published yet. */
export const storyDraftsPath = "demo-stories/index-v1";
export const storyQueuePath = "demo-stories/publication-queue-v1";

/** The path of a file contains the digest of its bytes, so it never stands for other content. */
export const draftFilePath = (id: string, digest: string): string => `demo-stories/media/${id}/${digest}`;
export const preparedFilePath = (id: string, digest: string): string => `demo-stories/prepared/${id}/${digest}`;

export const storyFiles = createNamedFiles({
  lock: "quilba-story-files",
  folders: ["demo-stories/media/", "demo-stories/prepared/"],
  records: [storyDraftsPath, storyQueuePath],
});
