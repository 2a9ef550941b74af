import { uuid } from "../kit/ids";
import { isRecord, recordsOf } from "../kit/records";
import { createDraftList, type ListedDraft, withoutDraft } from "./draft-list";
import type { OfflineStore } from "./offline-store";

/**
 * Drafts of forms, each for the thing that its form is about. Several windows may write about the same thing: each goes on
 * with its own draft, the others stay beside it.
 */

export interface TargetDraft<Value> extends ListedDraft {
  /** What the form is about. */
  target: string;
  value: Value;
  /** ms */
  updated: number;
}

export type TargetDraftStore = Pick<
  OfflineStore,
  "listSnapshots" | "loadSnapshot" | "updateSnapshot" | "removeSnapshot"
>;

export interface TargetDraftsOptions<Value> {
  store: TargetDraftStore;
  path: string;
  /** Null: it can't be read, and is left out. */
  read: (stored: Record<string, unknown>) => Value | null;
  /** What the same thing is called now. */
  rename?: (target: string) => string;
}

/** For one thing. */
const mostDrafts = 100;

export function createTargetDrafts<Value extends object>({
  store,
  path,
  read,
  rename = (target) => target,
}: TargetDraftsOptions<Value>) {
  function readDraft({ revision, target, value, updated }: Record<string, unknown>): TargetDraft<Value> | null {
    const known = isRecord(value) ? read(value) : null;
    if (!known || typeof revision !== "string" || typeof target !== "string") return null;
    return { revision, target: rename(target), value: known, updated: Number(updated) || 0 };
  }
  const list = createDraftList<TargetDraft<Value>>({ store, path, read: readDraft });
  const { change } = list;

  /** Older releases kept the draft of each thing in a record of its own, and copies of it in another one. */
  async function takeOver(owner: string): Promise<void> {
    for (const place of await store.listSnapshots(owner, `${path}/`)) {
      const stored = await store.loadSnapshot(owner, place);
      if (!isRecord(stored?.value)) continue;
      const target = place.slice(path.length + 1).replace(/\/recovery$/, "");
      const older = recordsOf(stored.value.entries ?? [stored.value]).flatMap(
        ({ id, token = id, value, updated }) => readDraft({ revision: token, target, value, updated }) ?? [],
      );
      const written = await change(owner, stored.epoch, (drafts) => {
        const missing = older.filter(({ revision }) => !drafts.some((draft) => draft.revision === revision));
        return missing.length > 0 ? [...drafts, ...missing] : drafts;
      });
      if (written) await store.removeSnapshot(owner, place, stored.epoch);
    }
  }

  async function load(owner: string): Promise<TargetDraft<Value>[]> {
    await takeOver(owner);
    return list.load(owner);
  }

  return {
    /** Of one form, the newest first. */
    async read(owner: string, target: string): Promise<TargetDraft<Value>[]> {
      return (await load(owner)).filter((draft) => draft.target === target);
    },

    /**
     * Writes the value in the place of the draft with this token; where that one is gone, beside what others have made of
     * it. Gives the new token.
     */
    async save(owner: string, target: string, value: Value, token: string | null, epoch: number): Promise<string> {
      const draft = { revision: uuid(), target, value, updated: Date.now() };
      const written = await change(owner, epoch, (drafts) => {
        const others = withoutDraft(drafts, token);
        if (others.filter((other) => other.target === target).length >= mostDrafts)
          throw new Error("Сохранено слишком много конфликтующих черновиков. Не закрывайте форму.");
        return [draft, ...others];
      });
      if (!written) throw new Error("Черновик не сохранён. Не закрывайте форму");
      return draft.revision;
    },

    /** The server has it, or nothing is left of it. False: another window has gone on with it, and it stays. */
    async clear(owner: string, token: string, epoch: number): Promise<boolean> {
      const written = await change(owner, epoch, (drafts) => withoutDraft(drafts, token));
      return written !== null && written.after !== written.before;
    },

    /** For the question before an exit: in how many forms something waits to be saved. */
    async count(owner: string): Promise<number> {
      return new Set((await load(owner)).map(({ target }) => target)).size;
    },
  };
}
