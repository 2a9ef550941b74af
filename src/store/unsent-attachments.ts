import { readAttachmentArchive } from "./archive-records";
import { readAttachmentDraft, recordingTarget } from "./attachment-records";
import { loadAll } from "./device-record";
import * as offlineStore from "./offline-store";

const parentOf = (path: string) => path.slice(0, path.lastIndexOf("/"));

/** Counts the attachments in the composers of an account, and those in their archives: only this device has them. */
export const createUnsentAttachments = (
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
) => ({
  async count(owner: string): Promise<number> {
    // the bytes lie below the record that names them, and needn't be opened for counting
    const isRecord = (path: string, _: number, all: readonly string[]) =>
      !all.includes(parentOf(path)) && !path.includes(`/${recordingTarget}`);
    const families = ["draft-attachment/chat/", "draft-attachment/group/", "attachment-archive/"];
    const records = await Promise.all(families.map((family) => loadAll(store, owner, family, isRecord)));
    const ids = records.flat().flatMap((record) => {
      const draft = readAttachmentDraft(record);
      // an attachment that was chosen again is in the archive, too, and must count once
      return draft ? [draft.archiveId ?? draft.revision] : readAttachmentArchive(record).items.map(({ id }) => id);
    });
    return new Set(ids).size;
  },
});
