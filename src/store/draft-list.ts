import { isRecord, recordsOf } from "../kit/records";
import type { OfflineStore } from "./offline-store";

/**
 * Several drafts in one record. Each has a revision, a token that is new with every write. A window that goes on with a
 * draft names the revision that it knows; if that is missing, another window has changed, sent or deleted the draft. A
 * draft that was sent leaves the record.
 */

export interface ListedDraft {
  revision: string;
}

export interface DraftListOptions<Draft extends ListedDraft> {
  store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">;
  path: string;
  /** Reads a stored draft; null leaves out one that can't be read. */
  read: (stored: Record<string, unknown>) => Draft | null;
  /** Gives the drafts in a record of an older release, which had a single draft instead of a list. */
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
    /** The drafts, the newest first. */
    load: async (owner: string): Promise<Draft[]> => readAll((await store.loadSnapshot(owner, path))?.value),

    /**
     * Writes the drafts that `step` gives; the same list means that there is nothing to write. `step` may run again
     * when another window was faster. Answers null when the account has changed: then nothing was written.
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

/** The list without this draft; the same list when the draft isn't there. */
export function withoutDraft<Draft extends ListedDraft>(
  drafts: readonly Draft[],
  revision: string | null,
): readonly Draft[] {
  const others = drafts.filter((draft) => draft.revision !== revision);
  return others.length < drafts.length ? others : drafts;
}
