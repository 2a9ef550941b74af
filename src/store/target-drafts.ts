import { uuid } from "../kit/ids";
import { isRecord, recordsOf } from "../kit/records";
import { createDraftList, type ListedDraft, withoutDraft } from "./draft-list";
import type { OfflineStore } from "./offline-store";

/**
 * Drafts of forms about one thing each, such as a listing. When several windows write about the same thing, each goes
 * on with its own draft, and the others are kept, too.
 */

export interface TargetDraft<Value> extends ListedDraft {
  /** The thing that the form is about. */
  target: string;
  value: Value;
  /** When the draft was last written, in ms. */
  updated: number;
}

export type TargetDraftStore = Pick<
  OfflineStore,
  "listSnapshots" | "loadSnapshot" | "updateSnapshot" | "removeSnapshot"
>;

export interface TargetDraftsOptions<Value, Target> {
  store: TargetDraftStore;
  path: string;
  /** Names in a text the thing that a form is about. */
  keyOf: (target: Target) => string;
  /** Fails with a sentence for a value that is not to be stored. */
  check: (value: Value) => void;
  /** Reads a stored value; null leaves out a draft that can't be read. */
  read: (stored: Record<string, unknown>) => Value | null;
  /** Gives the present name of a target that older releases named differently. */
  rename?: (target: string) => string;
}

/** How many drafts are kept about one thing. */
const mostDrafts = 100;

export function createTargetDrafts<Value extends object, Target>({
  store,
  path,
  keyOf,
  check,
  read,
  rename = (target) => target,
}: TargetDraftsOptions<Value, Target>) {
  function readDraft({ revision, target, value, updated }: Record<string, unknown>): TargetDraft<Value> | null {
    const known = isRecord(value) ? read(value) : null;
    if (!known || typeof revision !== "string" || typeof target !== "string") return null;
    return { revision, target: rename(target), value: known, updated: Number(updated) || 0 };
  }
  const list = createDraftList<TargetDraft<Value>>({ store, path, read: readDraft });
  const { change } = list;

  /** Takes over the drafts of older releases, which had one record for each thing, and another one for copies. */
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
    /** The drafts about one thing, the newest first. */
    async read(owner: string, target: Target): Promise<TargetDraft<Value>[]> {
      const key = keyOf(target);
      return (await load(owner)).filter((draft) => draft.target === key);
    },

    /**
     * Replaces the draft with this token. If another window has changed it meanwhile, the value becomes a draft of its
     * own. Answers the new token.
     */
    async save(owner: string, about: Target, value: Value, token: string | null, epoch: number): Promise<string> {
      const target = keyOf(about);
      check(value);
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

    /** Deletes a draft that was sent or emptied. Answers false when another window has changed it: then it stays. */
    async clear(owner: string, token: string, epoch: number): Promise<boolean> {
      const written = await change(owner, epoch, (drafts) => withoutDraft(drafts, token));
      return written !== null && written.after !== written.before;
    },

    /** In how many forms unsaved text waits, for the question before a sign-out. */
    async count(owner: string): Promise<number> {
      return new Set((await load(owner)).map(({ target }) => target)).size;
    },
  };
}
