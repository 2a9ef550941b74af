import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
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

export interface TargetDraftsOptions<Value> {
  store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">;
  path: string;
  /** Null: it can't be read, and is left out. */
  read: (stored: Record<string, unknown>) => Value | null;
}

/** For one thing. */
const mostDrafts = 100;

export function createTargetDrafts<Value extends object>({ store, path, read }: TargetDraftsOptions<Value>) {
  const { load, change } = createDraftList<TargetDraft<Value>>({
    store,
    path,
    read({ revision, target, value, updated }) {
      const known = isRecord(value) ? read(value) : null;
      if (!known || typeof revision !== "string" || typeof target !== "string") return null;
      return { revision, target, value: known, updated: Number(updated) || 0 };
    },
  });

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
