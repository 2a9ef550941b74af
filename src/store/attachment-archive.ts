import { uuid } from "../kit/ids";
import type { ChatScope } from "../model/chat-address";
import {
  type AttachmentArchiveItem,
  type AttachmentArchiveRecord,
  readAttachmentArchive,
  withItem,
} from "./archive-records";
import { attachmentArchivePath } from "./attachment-records";
import { changeRecord, type RecordDevice } from "./device-record";
import { dropFile, type FileRecord, fileRecord, keepFile, openFile, SMALL_ATTACHMENT_BYTES } from "./kept-file";
import * as offlineStore from "./offline-store";

/**
 * The attachments of a conversation's composer that another one has replaced. They stay on the device until the user
 * deletes them.
 */

/** An attachment of the composer, as far as the archive needs to know it. */
export interface EarlierAttachment {
  /** A record without bytes when only the server has the file. */
  file: Blob | FileRecord;
  /** The item of the archive from which it was chosen again. */
  archiveId?: string;
  draftRevision?: string;
  uploaded?: string | null;
}

export interface ArchivedAttachment extends AttachmentArchiveItem {
  file: File | FileRecord;
}

export type ArchiveDevice = RecordDevice &
  Pick<offlineStore.OfflineStore, "offlineEpoch" | "loadSnapshot" | "saveBlobSnapshot" | "removeSnapshot">;

export type AttachmentArchive = ReturnType<typeof createAttachmentArchive>;

export function createAttachmentArchive(store: ArchiveDevice = offlineStore) {
  const load = async (owner: string, path: string): Promise<AttachmentArchiveRecord> =>
    readAttachmentArchive((await store.loadSnapshot(owner, path))?.value);

  /** Answers the changed archive; null when the account has changed. */
  async function change(
    identity: offlineStore.OfflineIdentity,
    path: string,
    step: (archive: AttachmentArchiveRecord) => AttachmentArchiveRecord | undefined,
  ): Promise<AttachmentArchiveRecord | null> {
    const stepOrNew = (archive: AttachmentArchiveRecord | null) => step(archive ?? readAttachmentArchive(null));
    const result = await changeRecord(store, identity, path, readAttachmentArchive, stepOrNew, "strict");
    return result && readAttachmentArchive(result.value);
  }

  return {
    /** The earlier attachments, the oldest first. */
    async list(owner: string, scope: ChatScope, target: string): Promise<readonly AttachmentArchiveItem[]> {
      return (await load(owner, attachmentArchivePath({ scope, target }))).items;
    },

    /** Answers the id of the item. An attachment that is in the archive already is not added again. */
    async save(
      owner: string,
      scope: ChatScope,
      target: string,
      { file, archiveId, draftRevision, uploaded = null }: EarlierAttachment,
      epoch?: number,
    ): Promise<string> {
      const path = attachmentArchivePath({ scope, target });
      const identity = { owner, epoch: epoch ?? (await store.offlineEpoch()) };
      const id = archiveId ?? draftRevision ?? uuid();
      const isThere = ({ items }: AttachmentArchiveRecord) => items.some((other) => other.id === id);
      const archive = await load(owner, path);
      if (isThere(archive)) return id;

      const hasBytes = file instanceof Blob;
      const item = { id, blobPath: null, ...(hasBytes ? fileRecord(file) : file), uploaded, created: Date.now() };
      // fails when there is no room, before up to 15 MiB are written for nothing
      withItem(archive, item);
      if (hasBytes && (file.size === 0 || file.size > SMALL_ATTACHMENT_BYTES))
        throw new Error("Предыдущее вложение должно быть не больше 15 МБ");

      /** Answers whether the item names these bytes: another window may have been faster. */
      async function add(blobPath: string | null): Promise<boolean> {
        const now = await change(identity, path, (old) =>
          isThere(old) ? undefined : withItem(old, { ...item, blobPath }),
        );
        if (!now) throw new Error("Аккаунт изменился. Предыдущее вложение сохранено в прежнем чате.");
        return now.items.some((other) => other.id === id && other.blobPath === blobPath);
      }
      const isKept = hasBytes
        ? await keepFile(store, identity, path, file, add)
        : uploaded !== null && (await add(null));
      if (!isKept && !isThere(await load(owner, path))) throw new Error("Не удалось сохранить предыдущее вложение");
      return id;
    },

    /** Answers false when the account has changed. */
    async remove(owner: string, scope: ChatScope, target: string, id: string, epoch?: number): Promise<boolean> {
      const path = attachmentArchivePath({ scope, target });
      const identity = { owner, epoch: epoch ?? (await store.offlineEpoch()) };
      const item = (await load(owner, path)).items.find((other) => other.id === id);
      const isItem = (other: AttachmentArchiveItem) => other.id === id;
      const now = await change(identity, path, ({ items }) =>
        items.some(isItem) ? { items: items.filter((other) => !isItem(other)) } : undefined,
      );
      if (!now) return false;
      await dropFile(store, owner, item?.blobPath);
      return true;
    },

    async read(owner: string, scope: ChatScope, target: string, id: string): Promise<ArchivedAttachment | null> {
      const { items } = await load(owner, attachmentArchivePath({ scope, target }));
      const item = items.find((other) => other.id === id);
      if (!item) return null;
      const { blobPath, name, type, size } = item;
      const file = blobPath === null ? { name, type, size } : await openFile(store, owner, { blobPath, name, type });
      if (!file) throw new Error("Не удалось прочитать сохранённое вложение");
      return { ...item, file };
    },
  };
}

export const attachmentArchive = createAttachmentArchive();
