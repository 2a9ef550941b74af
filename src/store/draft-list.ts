import { isRecord, recordsOf } from "../kit/records";
import type { OfflineStore } from "./offline-store";

/**
 * Drafts that stand side by side in one record. Each has a revision, a token that is new with every write: whoever goes on
 * with a draft names the one that he knows, and sees by its absence that another window has changed it, sent it or thrown
 * it away. What is sent leaves the record, so that nothing of it stands in anybody's way.
 */

export interface ListedDraft {
  revision: string;
}

export interface DraftListOptions<Draft extends ListedDraft> {
  store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">;
  path: string;
  /** Null: it can't be read, and is left out. */
  read: (stored: Record<string, unknown>) => Draft | null;
  /** What `read` is to get of a record that an older release has left: that had one draft, and no list. */
  takeOver?: (record: Record<string, unknown>) => readonly Record<string, unknown>[];
}

export interface DraftListChange<Draft> {
  before: readonly Draft[];
  after: readonly Draft[];
}

export function createDraftList<Draft extends ListedDraft>({
  store,
  path,
  read,
  takeOver = (record) => [record],
}: DraftListOptions<Draft>) {
  function readAll(value: unknown): Draft[] {
    if (!isRecord(value)) return [];
    return recordsOf(value.drafts ?? takeOver(value)).flatMap((stored) => read(stored) ?? []);
  }

  return {
    /** The newest first. */
    load: async (owner: string): Promise<Draft[]> => readAll((await store.loadSnapshot(owner, path))?.value),

    /**
     * `step` gives the drafts that are to be there, or the same ones when nothing is to be written; it may run again when
     * another window was faster. Null: the account has changed, nothing was written.
     */
    async change(
      owner: string,
      epoch: number,
      step: (drafts: readonly Draft[]) => readonly Draft[],
    ): Promise<DraftListChange<Draft> | null> {
      let before: readonly Draft[] = [];
      let after: readonly Draft[] = [];
      const write = (value: unknown) => {
        before = readAll(value);
        after = step(before);
        return after === before ? undefined : { drafts: after };
      };
      const stored = await store.updateSnapshot(owner, path, write, epoch, "strict");
      return stored === null && after !== before ? null : { before, after };
    },
  };
}

/** All others; the same list when it isn't there. */
export function withoutDraft<Draft extends ListedDraft>(
  drafts: readonly Draft[],
  revision: string | null,
): readonly Draft[] {
  const others = drafts.filter((draft) => draft.revision !== revision);
  return others.length < drafts.length ? others : drafts;
}
