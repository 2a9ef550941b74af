import { isRecord } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { type FileRecord, readFileRecord } from "./kept-file";

/** The records of a conversation's attachments, and their changes as pure functions. */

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

/** An earlier attachment of the composer. */
export interface AttachmentArchiveItem extends FileRecord {
  id: string;
  /** The path of the bytes; null when only the server has them. */
  blobPath: string | null;
  uploaded: string | null;
  /** When the item was added, in ms. */
  created: number;
}

export interface AttachmentArchiveRecord {
  /** The items, the oldest first. */
  items: readonly AttachmentArchiveItem[];
}

const mostItems = 20;

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
const textOrNull = (value: unknown): string | null => (isText(value) ? value : null);

function pathOf(family: string, { scope, target }: ChatAddress): string {
  const isChat = (scope === "chat" || scope === "group") && isText(target) && target.length <= 200;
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
  if (!isRecord(value) || !isText(value.revision) || !isText(value.blobPath)) return null;
  const { revision, blobPath, uploaded, archiveId } = value;
  return {
    revision,
    blobPath,
    ...readFileRecord(value),
    uploaded: textOrNull(uploaded),
    archiveId: textOrNull(archiveId) ?? undefined,
  };
}

export function readAttachmentArchive(value: unknown): AttachmentArchiveRecord {
  const stored: unknown[] = isRecord(value) && Array.isArray(value.items) ? value.items : [];
  const items = stored.filter(isRecord).flatMap((item) => {
    const { id, blobPath, uploaded, created } = item;
    if (!isText(id)) return [];
    const more = { blobPath: textOrNull(blobPath), uploaded: textOrNull(uploaded), created: Number(created) || 0 };
    return [{ id, ...readFileRecord(item), ...more }];
  });
  return { items };
}

/** The archive with this item at its end. Nothing is dropped to make room. */
export function withItem({ items }: AttachmentArchiveRecord, item: AttachmentArchiveItem): AttachmentArchiveRecord {
  const others = items.filter(({ id }) => id !== item.id);
  if (others.length >= mostItems)
    throw new Error("Сохранено 20 прежних вложений. Выберите нужное перед новой записью.");
  return { items: [...others, item] };
}

/** The archive when another attachment takes the place of this one. */
export function withDraft(
  archive: AttachmentArchiveRecord,
  { revision, archiveId, ...draft }: AttachmentDraftRecord,
  now: number,
): AttachmentArchiveRecord {
  const id = archiveId ?? revision;
  const isKept = archive.items.some((item) => item.id === id && item.blobPath !== null);
  return isKept ? archive : withItem(archive, { id, ...draft, created: now });
}
