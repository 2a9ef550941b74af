import type { FormFields } from "../forms/form-fields";
import { isRecord } from "../kit/records";
import { longestNote } from "../model/longest-texts";
import * as offlineStore from "../store/offline-store";
import { createTargetDrafts, type TargetDraft, type TargetDraftStore } from "../store/target-drafts";

/** The drafts of note forms: texts that aren't in the queue yet. */

/** A note has one form wherever it is edited, and each topic one for a new note. */
export interface NoteDraftTarget {
  /** Null for a new note. */
  id: string | null;
  notebook: string;
}

export interface NoteDraftValue {
  body: string;
  notebook: string;
  /** The text of the date field. */
  due: string;
  pinned: boolean;
  /** Whether the note gets the date. */
  calendar: boolean;
  /** The revision of the note that the form was opened with; null for a new note. */
  baseRevision: number | null;
  /** The note as the form has shown it. Empty for a new one, and in drafts of older releases: all of it was typed then. */
  shown: FormFields;
}

export type NoteDraft = TargetDraft<NoteDraftValue>;

function keyOf({ id, notebook }: NoteDraftTarget): string {
  if (!notebook) throw new Error("Не удалось определить заметку");
  return id ? `existing/${id}` : `new/${notebook}`;
}

const isRevision = (value: unknown) => value === null || (Number.isSafeInteger(value) && Number(value) >= 0);

function readValue({
  body,
  notebook,
  due,
  pinned,
  calendar,
  baseRevision,
  shown,
}: Record<string, unknown>): NoteDraftValue | null {
  const isText = typeof body === "string" && body.length <= longestNote && typeof due === "string";
  if (!isText || typeof notebook !== "string" || !notebook || !isRevision(baseRevision)) return null;
  return {
    body,
    notebook,
    due,
    pinned: pinned === true,
    calendar: calendar === true,
    baseRevision: baseRevision as null,
    shown: isRecord(shown) ? (shown as FormFields) : {},
  };
}

export const createNoteDrafts = (store: TargetDraftStore = offlineStore) =>
  createTargetDrafts<NoteDraftValue, NoteDraftTarget>({
    store,
    path: "draft/note-edit",
    keyOf,
    read: readValue,
    check(value) {
      if (!readValue({ ...value })) throw new Error("Не удалось сохранить черновик заметки");
    },
  });
