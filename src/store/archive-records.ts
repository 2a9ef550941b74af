import { isRecord, recordsOf, textOf } from "../kit/records";
import type { AttachmentDraftRecord } from "./attachment-records";
import { type FileRecord, readFileRecord } from "./kept-file";

/** The record of the earlier attachments of a conversation, and its changes as pure functions. */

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

export function readAttachmentArchive(value: unknown): AttachmentArchiveRecord {
  const items = recordsOf(isRecord(value) && value.items).flatMap((item) => {
    const id = textOf(item.id);
    const [blobPath, uploaded] = [textOf(item.blobPath) || null, textOf(item.uploaded) || null];
    return id ? [{ id, ...readFileRecord(item), blobPath, uploaded, created: Number(item.created) || 0 }] : [];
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
