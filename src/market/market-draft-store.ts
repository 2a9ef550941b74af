import { createChain } from "../kit/chain";
import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isOutOfRoom, isRecord, recordsOf, textOf } from "../kit/records";
import { createDraftList, type ListedDraft, withoutDraft } from "../store/draft-list";
import { createNamedFiles } from "../store/named-files";
import * as offlineStore from "../store/offline-store";

/**
 * Listings in the making. A draft is a text with the names of its photos; those lie beside it, and are written once. A form
 * names the draft that it continues: what another window or an earlier form has left stays beside it.
 */

/** The fields of the form by name: a box says whether it is ticked, `audiences` which boxes are. */
export type DraftFields = Record<string, string | boolean | readonly string[]>;

interface DraftPhoto {
  path: string;
  name: string;
  /** ms */
  lastModified: number;
}

export interface MarketDraft extends ListedDraft {
  fields: DraftFields;
  /** The photos in the order of the listing. */
  photos: readonly DraftPhoto[];
  /** ms */
  updated: number;
}

export interface DraftContent {
  fields: DraftFields;
  files: readonly File[];
}

const folder = "market-draft/";
const recordPath = `${folder}current`;
const photoFiles = createNamedFiles({ lock: "quilba-market-draft", folders: [folder], records: [recordPath] });

const readPhoto = ({ path, name, lastModified }: Record<string, unknown>): DraftPhoto => ({
  path: textOf(path),
  name: textOf(name),
  lastModified: Number(lastModified) || 0,
});

const readDraft = ({ revision, fields, photos, updated }: Record<string, unknown>): MarketDraft | null =>
  typeof revision === "string" && isRecord(fields)
    ? {
        revision,
        fields: fields as DraftFields,
        photos: recordsOf(photos).map(readPhoto),
        updated: Number(updated),
      }
    : null;

const pathsOf = (drafts: readonly MarketDraft[]): string[] =>
  drafts.flatMap(({ photos }) => photos.map(({ path }) => path));

type DraftDevice = Pick<
  offlineStore.OfflineStore,
  "offlineEpoch" | "listSnapshots" | "loadSnapshot" | "saveBlobSnapshot" | "updateSnapshot" | "removeSnapshot"
>;

export function createMarketDraftStore(store: DraftDevice = offlineStore) {
  const queue = createChain();
  /** The paths of photos that the device has already, by the files that the form holds. */
  const known = new WeakMap<File, string>();

  const { load, change: changeDrafts } = createDraftList({ store, path: recordPath, read: readDraft });

  /** Deletes photos. One that can't be deleted now goes when a form opens. */
  async function removePhotos(owner: string, paths: readonly string[], epoch: number): Promise<void> {
    for (const path of paths) await store.removeSnapshot(owner, path, epoch).catch(unheard);
  }

  /**
   * Changes the stored drafts. `change` gives those that are to stay, or the same list when nothing is to be written. Photos
   * that no draft names any more are deleted after that.
   */
  async function changeStored(
    owner: string,
    epoch: number,
    change: (drafts: readonly MarketDraft[]) => readonly MarketDraft[],
  ): Promise<void> {
    const changed = await changeDrafts(owner, epoch, change);
    if (!changed) throw new Error("Черновик не сохранён для этого аккаунта");
    const { before, after } = changed;
    const named = pathsOf(after);
    await removePhotos(
      owner,
      pathsOf(before).filter((path) => !named.includes(path)),
      epoch,
    );
  }

  /** Writes the photos that the device doesn't have yet. One that it can't take is left out, and `failure` says why. */
  async function keepPhotos(
    owner: string,
    epoch: number,
    { files, there, revision }: { files: readonly File[]; there: readonly string[]; revision: string },
  ) {
    const photos: DraftPhoto[] = [];
    const written: string[] = [];
    let failure: unknown;
    for (const [position, file] of files.entries()) {
      let path = known.get(file) ?? "";
      if (!there.includes(path)) {
        // a full device isn't tried ten times at each pause in typing
        if (isOutOfRoom(failure)) continue;
        path = `${folder}${revision}/${position}`;
        try {
          if (!(await store.saveBlobSnapshot(owner, path, file, epoch, "strict"))) throw new Error("refused");
        } catch (error) {
          failure = isOutOfRoom(error) ? error : new Error("Не удалось сохранить фото черновика", { cause: error });
          continue;
        }
        written.push(path);
        known.set(file, path);
      }
      photos.push({ path, name: file.name, lastModified: file.lastModified });
    }
    return { photos, written, failure };
  }

  return {
    /** The drafts of an account, the newest first. */
    read: (owner: string): Promise<MarketDraft[]> => queue(() => load(owner)),

    /** Deletes photos that a killed page had written before their draft. */
    removeLostPhotos: (owner: string): Promise<void> => queue(() => photoFiles.removeLost(store, owner)),

    /** The photos of a draft, as far as the device still has them. */
    openPhotos: (owner: string, { photos }: MarketDraft): Promise<File[]> =>
      queue(async () => {
        const files: File[] = [];
        for (const { path, name, lastModified } of photos) {
          const bytes = (await store.loadSnapshot(owner, path).catch(orElse(null)))?.value;
          if (!(bytes instanceof Blob)) continue;
          const file = new File([bytes], name, { type: bytes.type, lastModified });
          known.set(file, path);
          files.push(file);
        }
        return files;
      }),

    /**
     * Writes the content in the place of the draft that it continues. If another window has gone on with that one, it becomes
     * a draft of its own. Where the device can't take a photo the rest is safe all the same, and `failure` says why.
     */
    save: (
      owner: string,
      { fields, files }: DraftContent,
      continued: string | null,
      epoch: number,
    ): Promise<{ revision: string; failure?: unknown }> =>
      queue(() =>
        photoFiles.whileNaming(owner, async () => {
          const revision = uuid();
          const there = pathsOf(await load(owner));
          const { photos, written, failure } = await keepPhotos(owner, epoch, { files, there, revision });
          const draft = { revision, fields, photos, updated: Date.now() };
          try {
            await changeStored(owner, epoch, (drafts) => [draft, ...withoutDraft(drafts, continued)]);
          } catch (error) {
            await removePhotos(owner, written, epoch);
            throw error;
          }
          return { revision, failure };
        }),
      ),

    /** Deletes a draft that was published or emptied. A newer one that another window has made of it stays. */
    clear: (owner: string, revision: string, epoch: number): Promise<void> =>
      queue(() => changeStored(owner, epoch, (drafts) => withoutDraft(drafts, revision))),
  };
}

export const marketDrafts = createMarketDraftStore();

/** Counts the drafts for the question before signing out. */
export const createUnpublishedListings = (store = marketDrafts) => ({
  count: async (owner: string): Promise<number> => (await store.read(owner)).length,
});
