import { createChain } from "../kit/chain";
import type { ChatScope } from "../model/chat-address";
import { readAttachmentArchive, withDraft } from "./archive-records";
import {
  type AttachmentDraftRecord,
  attachmentArchivePath,
  attachmentDraftPath,
  readAttachmentDraft,
} from "./attachment-records";
import { queueWrite } from "./device-record";
import { clearFile, leaveRecorder } from "./file-departure";
import { dropFile, fileRecord, keepFile, openFile, SMALL_ATTACHMENT_BYTES } from "./kept-file";
import * as offlineStore from "./offline-store";

/**
 * The file in the composer of a conversation. The device keeps it from its choice until its message is in the queue. A
 * file that it replaces, even one from another window, goes into the archive in the same write.
 */

export interface AttachmentDraft extends AttachmentDraftRecord {
  file: File;
}

export type AttachmentDevice = Pick<
  offlineStore.OfflineStore,
  | "offlineEpoch"
  | "loadSnapshot"
  | "listSnapshots"
  | "saveBlobSnapshot"
  | "removeSnapshot"
  | "updateSnapshot"
  | "updateSnapshots"
>;

export type AttachmentDraftStore = ReturnType<typeof createAttachmentDraftStore>;

export function createAttachmentDraftStore(store: AttachmentDevice = offlineStore) {
  const queue = createChain();

  const load = async (owner: string, path: string): Promise<AttachmentDraftRecord | null> =>
    readAttachmentDraft((await store.loadSnapshot(owner, path))?.value);

  return {
    /** Answers null when the account has changed. `archiveId` names the item of the archive that was chosen again. */
    async save(
      owner: string,
      scope: ChatScope,
      target: string,
      file: Blob,
      revision: string,
      epoch?: number,
      archiveId?: string,
    ): Promise<AttachmentDraftRecord | null> {
      if (file.size > SMALL_ATTACHMENT_BYTES) throw new Error("Вложение должно быть не больше 15 МБ");
      const [path, archivePath] = [attachmentDraftPath({ scope, target }), attachmentArchivePath({ scope, target })];
      const recorder = leaveRecorder({ scope, target }, revision);
      return queueWrite(queue, store, epoch, async (at) => {
        const draft = { revision, blobPath: "", ...fileRecord(file), uploaded: null, archiveId };
        let unnamed = "";
        const isSaved = await keepFile(store, { owner, epoch: at }, path, file, async (blobPath) => {
          draft.blobPath = blobPath;
          const replace: offlineStore.SnapshotStep = (records) => {
            if (!records) return undefined;
            const [old, stored, ...copies] = records;
            const before = readAttachmentDraft(old);
            const earlier = readAttachmentArchive(stored);
            const archive = before ? withDraft(earlier, before, Date.now()) : earlier;
            unnamed = archive.items.some((item) => item.blobPath === before?.blobPath) ? "" : (before?.blobPath ?? "");
            return [draft, archive, ...recorder.change(copies)];
          };
          const paths = [path, archivePath, ...recorder.paths];
          return (await store.updateSnapshots(owner, paths, replace, { epoch: at, durability: "strict" })) !== null;
        });
        if (!isSaved) return null;
        await dropFile(store, owner, unnamed);
        await recorder.drop(store, owner);
        return draft;
      });
    },

    async read(owner: string, scope: ChatScope, target: string): Promise<AttachmentDraft | null> {
      const path = attachmentDraftPath({ scope, target });
      return queue(async () => {
        const draft = await load(owner, path);
        const file = draft && (await openFile(store, owner, draft));
        return file && { ...draft, file };
      });
    },

    /** The revision of the draft; null when there is none. */
    async revision(owner: string, scope: ChatScope, target: string): Promise<string | null> {
      const path = attachmentDraftPath({ scope, target });
      return queue(async () => (await load(owner, path))?.revision ?? null);
    },

    /** Notes the name under which the server has the file. */
    async uploaded(
      owner: string,
      scope: ChatScope,
      target: string,
      revision: string,
      media: string,
      epoch?: number,
    ): Promise<boolean> {
      const path = attachmentDraftPath({ scope, target });
      const note = (value: unknown) => {
        const draft = readAttachmentDraft(value);
        return draft?.revision === revision ? { ...draft, uploaded: media } : undefined;
      };
      return queueWrite(queue, store, epoch, async (at) => {
        const draft = readAttachmentDraft(await store.updateSnapshot(owner, path, note, at));
        return draft?.revision === revision && draft.uploaded === media;
      });
    },

    /** Removes a draft, large or small, that was sent or given up. A draft of another revision stays. */
    async clear(owner: string, scope: ChatScope, target: string, revision: string, epoch?: number): Promise<boolean> {
      return queueWrite(queue, store, epoch, (at) =>
        clearFile(store, { owner, epoch: at }, { scope, target }, revision),
      );
    },
  };
}

export const attachmentDraft = createAttachmentDraftStore();
