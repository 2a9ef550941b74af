import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { itemOf, readLargeDrafts } from "../large-files/large-draft-record";
import type { LargeAttachmentService, StoringOptions } from "../large-files/large-files";
import type { AttachmentArchive } from "../store/attachment-archive";
import type { AttachmentDraftStore } from "../store/attachment-draft";
import { largeDraftsPath } from "../store/attachment-records";
import type { FileRecord } from "../store/kept-file";
import type { OfflineStore } from "../store/offline-store";

/** Returns the service for large files of the signed-in account. Its code is loaded when it is first needed. */
export type GetLargeFiles = (owner: string) => Promise<LargeAttachmentService>;

export interface ComposerFilesOptions {
  device: Pick<OfflineStore, "loadSnapshot">;
  files: AttachmentDraftStore;
  archive: Pick<AttachmentArchive, "save">;
  getLargeFiles: GetLargeFiles;
}

/** An attached file as the device has saved it. */
export interface KeptFile {
  /** For a large file only its description, because its bytes stay in the store. */
  file: File | FileRecord;
  isLarge: boolean;
  revision: string;
  uploaded: string | null;
  archiveId?: string;
}

export interface FileToKeep extends StoringOptions {
  file: File;
  isLarge: boolean;
  revision: string;
  archiveId?: string;
  epoch: number;
}

/**
 * Saves attached files on the device: small ones whole, large ones in encrypted parts. If there are both, the large one
 * counts. So selecting one moves the other to the earlier attachments.
 */
export function createComposerFiles({ device, files, archive, getLargeFiles }: ComposerFilesOptions) {
  const placeOf = ({ owner, address }: OpenThread) => [owner, address.scope, address.target] as const;

  async function readLarge({ owner, address }: OpenThread) {
    const drafts = readLargeDrafts((await device.loadSnapshot(owner, largeDraftsPath(address)))?.value);
    return itemOf(drafts, drafts.selected);
  }

  async function archiveSmall(thread: OpenThread, epoch: number): Promise<void> {
    const small = await files.read(...placeOf(thread));
    if (!small) return;
    await archive.save(...placeOf(thread), { ...small, draftRevision: small.revision }, epoch);
    await files.clear(...placeOf(thread), small.revision, epoch);
  }

  return {
    /** The revision of the saved file; null without one. */
    async revision(thread: OpenThread): Promise<string | null> {
      return (await readLarge(thread))?.revision ?? files.revision(...placeOf(thread));
    },

    async read(thread: OpenThread): Promise<KeptFile | null> {
      const large = await readLarge(thread);
      if (large) return { file: large.file, isLarge: true, revision: large.revision, uploaded: null };
      const small = await files.read(...placeOf(thread));
      if (!small) return null;
      const { file, revision, uploaded, archiveId } = small;
      return { file, isLarge: false, revision, uploaded, archiveId };
    },

    /** Returns false if the account has changed. */
    async save(thread: OpenThread, { file, isLarge, revision, archiveId, epoch, ...storing }: FileToKeep) {
      const [owner, scope, target] = placeOf(thread);
      if (isLarge) {
        await (await getLargeFiles(owner)).draft.save(scope, target, file, revision, storing);
        // if this fails, the small file remains, but the large one counts
        await archiveSmall(thread, epoch).catch(unheard);
        return true;
      }
      if (!(await files.save(owner, scope, target, file, revision, epoch, archiveId))) return false;
      const large = await readLarge(thread);
      if (large) await files.clear(owner, scope, target, large.revision, epoch);
      return true;
    },

    /** Forgets a file that was sent or removed. Large files stay in the list of their conversation. */
    async clear(thread: OpenThread, revision: string): Promise<void> {
      await files.clear(...placeOf(thread), revision);
    },
  };
}

export type ComposerFiles = ReturnType<typeof createComposerFiles>;
