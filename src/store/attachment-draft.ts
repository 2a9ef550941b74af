import { createChain } from "../kit/chain";
import type { ChatAddress, ChatScope } from "../model/chat-address";
import {
  type AttachmentDraftRecord,
  attachmentArchivePath,
  attachmentDraftPath,
  largeDraftsPath,
  readAttachmentArchive,
  readAttachmentDraft,
  withDraft,
  withoutSelected,
} from "./attachment-records";
import { queueWrite } from "./device-record";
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
  "offlineEpoch" | "loadSnapshot" | "saveBlobSnapshot" | "removeSnapshot" | "updateSnapshot" | "updateSnapshotPair"
>;

export type AttachmentDraftStore = ReturnType<typeof createAttachmentDraftStore>;

export function createAttachmentDraftStore(store: AttachmentDevice = offlineStore) {
  const queue = createChain();

  const load = async (owner: string, path: string): Promise<AttachmentDraftRecord | null> =>
    readAttachmentDraft((await store.loadSnapshot(owner, path))?.value);

  /**
   * Changes the draft if it has this revision. Answers the draft from before, or null when another one is there or the
   * account has changed.
   */
  async function change(
    owner: string,
    path: string,
    revision: string,
    epoch: number,
    next: (draft: AttachmentDraftRecord) => object,
  ): Promise<AttachmentDraftRecord | null> {
    const draft = await load(owner, path);
    if (draft?.revision !== revision) return null;
    let isChanged = false;
    const step = (value: unknown) => {
      const now = readAttachmentDraft(value);
      isChanged = now?.blobPath === draft.blobPath;
      return isChanged ? next(draft) : undefined;
    };
    return (await store.updateSnapshot(owner, path, step, epoch)) !== null && isChanged ? draft : null;
  }

  async function unselectLarge(owner: string, address: ChatAddress, revision: string, epoch: number): Promise<boolean> {
    let isMeant = false;
    const step = (drafts: unknown) => {
      const next = withoutSelected(drafts, revision);
      isMeant = next !== undefined;
      return next;
    };
    return (await store.updateSnapshot(owner, largeDraftsPath(address), step, epoch)) !== null && isMeant;
  }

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
      return queueWrite(queue, store, epoch, async (at) => {
        const draft = { revision, blobPath: "", ...fileRecord(file), uploaded: null, archiveId };
        let unnamed = "";
        const isSaved = await keepFile(store, { owner, epoch: at }, path, file, async (blobPath) => {
          draft.blobPath = blobPath;
          const replace = ([old, stored]: offlineStore.PairValues): offlineStore.PairValues => {
            const before = readAttachmentDraft(old);
            const earlier = readAttachmentArchive(stored);
            const archive = before ? withDraft(earlier, before, Date.now()) : earlier;
            unnamed = archive.items.some((item) => item.blobPath === before?.blobPath) ? "" : (before?.blobPath ?? "");
            return [draft, archive];
          };
          return (await store.updateSnapshotPair(owner, [path, archivePath], replace, at, "strict")) !== null;
        });
        if (!isSaved) return null;
        await dropFile(store, owner, unnamed);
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
      const next = (draft: AttachmentDraftRecord) => ({ ...draft, uploaded: media });
      return queueWrite(queue, store, epoch, async (at) => (await change(owner, path, revision, at, next)) !== null);
    },

    /** Removes a draft, large or small, that was sent or given up. A draft of another revision stays. */
    async clear(owner: string, scope: ChatScope, target: string, revision: string, epoch?: number): Promise<boolean> {
      const path = attachmentDraftPath({ scope, target });
      return queueWrite(queue, store, epoch, async (at) => {
        const draft = await change(owner, path, revision, at, () => ({ revision, cleared: true }));
        await dropFile(store, owner, draft?.blobPath);
        return draft !== null || unselectLarge(owner, { scope, target }, revision, at);
      });
    },
  };
}

export const attachmentDraft = createAttachmentDraftStore();
