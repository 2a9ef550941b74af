import { createNamedFiles } from "../store/named-files";

/** Everything that the publisher keeps on the device besides its drafts. */
export const publicationFolder = "channel-publication-options/";

/** A draft of this target for each channel. */
export const publicationTarget = (group: string): string => `channel-publication:${group}`;

const target = publicationTarget("");

/** `removeLostFiles` deletes replaced and published ones, and those of a page that ended before it had named them. */
export const { whileNaming, removeLost: removeLostFiles } = createNamedFiles({
  lock: "quilba-publication-files",
  folders: ["media/", "form-media/"].map((name) => publicationFolder + name),
  records: [
    `${publicationFolder}queue`,
    `draft/group/${target}`,
    `draft/versions-v1/group/${encodeURIComponent(target)}`,
  ],
});
