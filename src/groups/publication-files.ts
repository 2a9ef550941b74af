import { createNamedFiles } from "../store/named-files";

/** The folder of everything that the publisher keeps on the device besides its drafts. */
export const publicationFolder = "channel-publication-options/";

/** The target under which the draft for a channel is stored. */
export const publicationTarget = (group: string): string => `channel-publication:${group}`;

const target = publicationTarget("");

/** `removeLostFiles` deletes files that were replaced or published, and those of a page that was closed too early. */
export const { whileNaming, removeLost: removeLostFiles } = createNamedFiles({
  lock: "quilba-publication-files",
  folders: ["media/", "form-media/"].map((name) => publicationFolder + name),
  records: [
    `${publicationFolder}queue`,
    `draft/group/${target}`,
    `draft/versions-v1/group/${encodeURIComponent(target)}`,
  ],
});
