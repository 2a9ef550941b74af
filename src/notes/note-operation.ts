import { cutText } from "../kit/cut-text";
import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import { longestNote } from "../model/longest-texts";

/** A note that somebody has saved, as it stands in the queue until the server has it. */

/** A change as the server gets it. Its fields have this order, so that equal changes have equal hashes. */
export interface NoteChange {
  /** Null for a new note. */
  id: string | null;
  /** The revision that the change is based on; null for a new note. */
  revision: number | null;
  notebook: string;
  body: string;
  /** ms */
  due_at: number | null;
  pinned: boolean;
  media: string | null;
}

interface Operation {
  /** The id of the operation: the server applies it once, however often it comes. */
  operation: string;
  /** The token of the draft: the same draft is never queued twice. */
  draftToken: string;
  body: NoteChange;
  /** The note as the form has shown it. Null for a new one, and in changes that older releases have queued. */
  shown: NoteChange | null;
  /** ms */
  created: number;
}

export type NoteOperation = Operation &
  (
    | { status: "pending" }
    /** The server has the change. It stays here until the device's copy of the list has it, too. */
    | { status: "sent"; serverId: string }
    /** Somebody has changed the note since. */
    | { status: "conflict"; errorStatus: number }
    | { status: "rejected"; errorStatus: number }
    /** A conflict whose text has become a note of its own. */
    | { status: "resolved-copy"; errorStatus: number; copyOperation: string }
  );

/** The trace of a change that has arrived. It stays, so that the same draft is never queued again. */
export interface NoteReceipt {
  operation: string;
  draftToken: string;
  serverId: string;
  status: "sent";
  payloadHash: string;
}

export type NoteEntry = NoteOperation | NoteReceipt;

export type SentNote = Extract<NoteOperation, { status: "sent" }>;

export const isOperation = (entry: NoteEntry): entry is NoteOperation => "body" in entry;

export const hashOf = (change: NoteChange): Promise<string> => textDigest(JSON.stringify(change));

/** The last moment that a date can name. */
const latestDue = 8.64e15;

const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
const isDue = (value: unknown): value is number => isRevision(value) && value > 0 && value <= latestDue;

/** Null when the value breaks a rule of the server. */
export function readNoteChange(value: unknown): NoteChange | null {
  if (!isRecord(value)) return null;
  const { id = null, revision = null, notebook, body, due_at = null, pinned = false, media = null } = value;
  if (typeof body !== "string" || body.length > longestNote || typeof pinned !== "boolean") return null;
  if (!isId(notebook) || (media !== null && !isId(media)) || (due_at !== null && !isDue(due_at))) return null;
  // the server would store half an emoji as another character, and the note would never pass for this one
  const text = cutText(body, longestNote).trim();
  if (!text && media === null) return null;
  const content = { notebook, body: text, due_at, pinned, media };
  if (id === null) return revision === null ? { id, revision, ...content } : null;
  return isId(id) && isRevision(revision) ? { id, revision, ...content } : null;
}

export function readNoteEntry(value: unknown): NoteEntry | null {
  if (!isRecord(value) || !isId(value.operation) || !isId(value.draftToken)) return null;
  const { operation, draftToken, serverId, payloadHash, copyOperation, status } = value;
  if (typeof payloadHash === "string")
    return isId(serverId) ? { operation, draftToken, serverId, status: "sent", payloadHash } : null;
  const body = readNoteChange(value.body);
  if (!body) return null;
  const entry = {
    operation,
    draftToken,
    body,
    shown: readNoteChange(value.shown),
    created: Number(value.created) || 0,
  };
  const errorStatus = Number(value.errorStatus) || 0;
  switch (status) {
    case "pending":
      return { ...entry, status };
    case "sent":
      return isId(serverId) ? { ...entry, status, serverId } : null;
    case "conflict":
    case "rejected":
      return { ...entry, status, errorStatus };
    case "resolved-copy":
      return isId(copyOperation) ? { ...entry, status, errorStatus, copyOperation } : null;
    default:
      return null;
  }
}
