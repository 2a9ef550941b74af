import { isRecord, textOf } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { type FileRecord, readFileRecord } from "./kept-file";

/** Where the files of a conversation's composer lie, and the record of the one that stands in it. */

/** The file that stands in the composer. */
export interface AttachmentDraftRecord extends FileRecord {
  /** The draft that it belongs to. */
  revision: string;
  blobPath: string;
  /** The server's name for the file, once it is uploaded. */
  uploaded: string | null;
  /** The item of the archive that was chosen again: the archive has a copy of it. */
  archiveId?: string;
}

function pathOf(family: string, { scope, target }: ChatAddress): string {
  const isChat = (scope === "chat" || scope === "group") && textOf(target) !== "" && target.length <= 200;
  if (!isChat) throw new Error("Неверная переписка");
  return `${family}/${scope}/${target}`;
}

/** A voice message that is being recorded is kept as a draft, too. Its target begins like this. */
export const recordingTarget = "voice-recording:";

export const attachmentDraftPath = (address: ChatAddress): string => pathOf("draft-attachment", address);
export const attachmentArchivePath = (address: ChatAddress): string => pathOf("attachment-archive", address);

/**
 * Where the list of the large files lies, which don't fit into one record. One of them can be selected in the composer.
 */
export const largeDraftsPath = ({ scope, target }: ChatAddress): string =>
  `large-attachment-draft/${scope}/${encodeURIComponent(target)}`;

/** Records that name the copies of unfinished recordings, each in its conversation. */
export const voiceLeases = "draft-attachment/voice-lease/";
export const videoFolders = "draft-attachment/video-recovery/";
export const recordingPaths = ({ scope, target }: ChatAddress) => [
  `${voiceLeases}${scope}/${target}`,
  `${videoFolders}${scope}/${target}/lease`,
];

/** The draft in a stored record; null when there is none, or when it was sent or removed. */
export function readAttachmentDraft(value: unknown): AttachmentDraftRecord | null {
  if (!isRecord(value)) return null;
  const [revision, blobPath] = [textOf(value.revision), textOf(value.blobPath)];
  const more = { uploaded: textOf(value.uploaded) || null, archiveId: textOf(value.archiveId) || undefined };
  return revision && blobPath ? { revision, blobPath, ...readFileRecord(value), ...more } : null;
}
