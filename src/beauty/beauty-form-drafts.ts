import type { FormFields } from "../forms/form-fields";
import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { createDraftList, type ListedDraft, withoutDraft } from "../store/draft-list";
import * as offlineStore from "../store/offline-store";
import type { RecordKind } from "./crm-records";

/**
 * What stands in the forms of the CRM and isn't on the server yet. Several windows may write in the same form: each goes on
 * with its own draft, the others stay beside it.
 */

/** The form that a draft belongs to. */
export interface CrmDraftTarget {
  business: string;
  branch: string;
  kind: RecordKind;
  /** Of the record that is being changed; empty for a new one. */
  id: string;
  /** Of two forms of one kind. */
  variant: string;
}

export interface CrmDraftValue {
  /** Under which a new record is sent. */
  pendingId: string;
  /** The version of the record that the form has shown; 0 for a new one. */
  baseVersion: number;
  fields: FormFields;
}

export interface CrmFormDraft extends ListedDraft {
  target: string;
  value: CrmDraftValue;
  /** ms */
  updated: number;
}

const mostDrafts = 100;
const mostCharacters = 64_000;

function keyOf({ business, branch, kind, id, variant }: CrmDraftTarget): string {
  if (!business || !kind) throw new Error("Не определена форма CRM");
  return JSON.stringify([business, branch, kind, id, variant]);
}

function readDraft({ revision, target, value, updated }: Record<string, unknown>): CrmFormDraft | null {
  if (typeof revision !== "string" || typeof target !== "string" || !isRecord(value) || !isRecord(value.fields))
    return null;
  const { pendingId, baseVersion, fields } = value;
  return {
    ...{ revision, target, updated: Number(updated) || 0 },
    value: { pendingId: textOf(pendingId), baseVersion: Number(baseVersion) || 0, fields: fields as FormFields },
  };
}

export function createBeautyFormDrafts(
  store: Pick<offlineStore.OfflineStore, "loadSnapshot" | "updateSnapshot"> = offlineStore,
) {
  const { load, change } = createDraftList({ store, path: "draft/beauty-crm", read: readDraft });

  return {
    /** Of one form, the newest first. */
    async read(owner: string, target: CrmDraftTarget): Promise<CrmFormDraft[]> {
      const key = keyOf(target);
      return (await load(owner)).filter((draft) => draft.target === key);
    },

    /**
     * Writes the value in the place of the draft with this token; where that one is gone, beside what others have made of
     * it. Gives the new token.
     */
    async save(
      owner: string,
      target: CrmDraftTarget,
      value: CrmDraftValue,
      token: string | null,
      epoch: number,
    ): Promise<string> {
      const key = keyOf(target);
      if (JSON.stringify(value.fields).length > mostCharacters) throw new Error("Слишком большой черновик CRM");
      const draft = { revision: uuid(), target: key, value, updated: Date.now() };
      const written = await change(owner, epoch, (drafts) => {
        const others = withoutDraft(drafts, token);
        if (others.filter((other) => other.target === key).length >= mostDrafts)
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

export type BeautyFormDrafts = ReturnType<typeof createBeautyFormDrafts>;
