import { readAttachmentArchive, readAttachmentDraft, recordingTarget } from "./attachment-records";
import { loadAll } from "./device-record";
import * as offlineStore from "./offline-store";

const parentOf = (path: string) => path.slice(0, path.lastIndexOf("/"));

/** What stands in the composers of an account, and what made room for it there: only this device has it. */
export const createUnsentAttachments = (
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
) => ({
  async count(owner: string): Promise<number> {
    // bytes lie below the record that names them: up to 15 MiB each, and nothing to count
    const isRecord = (path: string, _: number, all: readonly string[]) =>
      !all.includes(parentOf(path)) && !path.includes(`/${recordingTarget}`);
    const families = ["draft-attachment/chat/", "draft-attachment/group/", "attachment-archive/"];
    const records = await Promise.all(families.map((family) => loadAll(store, owner, family, isRecord)));
    const ids = records.flat().flatMap((record) => {
      const draft = readAttachmentDraft(record);
      // what was chosen again is in the archive as well
      return draft ? [draft.archiveId ?? draft.revision] : readAttachmentArchive(record).items.map(({ id }) => id);
    });
    return new Set(ids).size;
  },
});
