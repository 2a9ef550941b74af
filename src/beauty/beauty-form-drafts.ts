import type { FormFields } from "../forms/form-fields";
import { isRecord, textOf } from "../kit/records";
import * as offlineStore from "../store/offline-store";
import { createTargetDrafts, type TargetDraft, type TargetDraftStore } from "../store/target-drafts";
import type { RecordKind } from "./crm-records";

/** Drafts of the record forms of the CRM: text that isn't on the server yet. */

/** The form that a draft belongs to. */
export interface CrmDraftTarget {
  business: string;
  branch: string;
  kind: RecordKind;
  /** The record that is being changed; empty for a new one. */
  id: string;
  /** Tells two forms of one kind apart. */
  variant: string;
}

export interface CrmDraftValue {
  /** The id under which a new record is sent. */
  pendingId: string;
  /** The version of the record that the form has shown; 0 for a new one. */
  baseVersion: number;
  /** The record as the form has shown it. Empty for a new one, and in drafts of older releases: all of it was typed then. */
  shown: FormFields;
  fields: FormFields;
}

export type CrmFormDraft = TargetDraft<CrmDraftValue>;

const mostCharacters = 64_000;

function keyOf({ business, branch, kind, id, variant }: CrmDraftTarget): string {
  if (!business || !kind) throw new Error("Не определена форма CRM");
  // a record has one form, whatever branch is on the screen
  return JSON.stringify([business, id ? "" : branch, kind, id, variant]);
}

/** The keys of earlier builds name the branch of existing records, too. */
function rename(key: string): string {
  const [business, branch, kind, id, variant] = JSON.parse(key);
  return keyOf({ business, branch, kind, id, variant });
}

const readFields = (stored: unknown): FormFields => (isRecord(stored) ? (stored as FormFields) : {});

const readValue = ({ pendingId, baseVersion, shown, fields }: Record<string, unknown>): CrmDraftValue | null =>
  isRecord(fields)
    ? {
        pendingId: textOf(pendingId),
        baseVersion: Number(baseVersion) || 0,
        shown: readFields(shown),
        fields: readFields(fields),
      }
    : null;

export const createBeautyFormDrafts = (store: TargetDraftStore = offlineStore) =>
  createTargetDrafts<CrmDraftValue, CrmDraftTarget>({
    store,
    path: "draft/beauty-crm",
    keyOf,
    rename,
    read: readValue,
    check({ fields }) {
      if (JSON.stringify(fields).length > mostCharacters) throw new Error("Слишком большой черновик CRM");
    },
  });

export type BeautyFormDrafts = ReturnType<typeof createBeautyFormDrafts>;
