import { isRecord, recordsOf, textOf } from "../kit/records";
import type { DatingFields } from "../model/dating-fields";
import type { ListedDraft } from "../store/draft-list";
import { readDatingFields, readShownFields, type ShownFields } from "./dating-draft-records";
import type { SealedFields } from "./dating-draft-seal";

/** The drafts as the device stores them: the current one, and those that a change of the PIN has set aside. */

interface KeptDraft extends ListedDraft {
  /** The profile on the server that it belongs to; empty when that isn't known. */
  profile: string;
  /** The server has this very text. */
  confirmed: boolean;
  /** The protection is being changed on the server: until that is settled nobody edits it. */
  protectionPending: boolean;
}

export interface OpenDraft extends KeptDraft {
  kind: "open";
  fields: DatingFields;
  shown: ShownFields | null;
}

export interface ClosedDraft extends KeptDraft, SealedFields {
  kind: "closed";
  /** Tries since the last right PIN. */
  attempts: number;
  /** ms */
  lockedUntil: number;
  /** When the draft was set aside, in ms. Null for the current one. */
  archived: number | null;
}

/** Stands in the place of a deleted draft, so that no other window goes on with it. */
interface Deletion extends ListedDraft {
  kind: "deleted";
}

export type LiveDraft = OpenDraft | ClosedDraft;
export type StoredDraft = LiveDraft | Deletion;

export const deletion = (revision: string): Deletion => ({ revision, kind: "deleted" });

const bytesOf = (value: unknown): number[] => (Array.isArray(value) ? value.map(Number) : []);

export function readStoredDraft(stored: Record<string, unknown>): StoredDraft | null {
  const revision = textOf(stored.revision);
  if (!revision) return null;
  if (stored.kind === "deleted") return deletion(revision);
  const kept = {
    revision,
    profile: textOf(stored.profile),
    confirmed: stored.confirmed === true,
    protectionPending: stored.protectionPending === true,
  };
  // older releases didn't keep it
  const shown = isRecord(stored.shown) ? stored.shown : null;
  if (stored.kind === "open")
    return isRecord(stored.fields)
      ? { ...kept, kind: "open", fields: readDatingFields(stored.fields), shown: shown && readShownFields(shown) }
      : null;
  const { salt, iv, cipher, attempts, lockedUntil, archived } = stored;
  return {
    ...kept,
    kind: "closed",
    salt: bytesOf(salt),
    iv: bytesOf(iv),
    cipher: bytesOf(cipher),
    shown: shown && { iv: bytesOf(shown.iv), cipher: bytesOf(shown.cipher) },
    attempts: Number(attempts) || 0,
    lockedUntil: Number(lockedUntil) || 0,
    archived: typeof archived === "number" ? archived : null,
  };
}

/** Older releases kept one draft, and those that were set aside inside it. */
export function readOlderDrafts({ retained, ...current }: Record<string, unknown>): Record<string, unknown>[] {
  const archived = recordsOf(retained).flatMap(({ record, saved }) =>
    isRecord(record) ? { ...record, archived: saved } : [],
  );
  return [current, ...archived].map(({ token, deleted, ...draft }: Record<string, unknown>) => ({
    ...draft,
    revision: token,
    kind: deleted ? "deleted" : draft.protected ? "closed" : "open",
  }));
}

const isArchived = (draft: StoredDraft): draft is ClosedDraft => draft.kind === "closed" && draft.archived !== null;

export const currentOf = (drafts: readonly StoredDraft[]): StoredDraft | undefined =>
  drafts.find((draft) => !isArchived(draft));

/** The drafts that were set aside, the oldest first. */
export const archivedOf = (drafts: readonly StoredDraft[]): ClosedDraft[] => drafts.filter(isArchived);

/** The current draft; null when there is none, or only the trace of a deleted one. */
export function liveOf(drafts: readonly StoredDraft[]): LiveDraft | null {
  const current = currentOf(drafts);
  return current && current.kind !== "deleted" ? current : null;
}
