import { recordsOf, textOf } from "../kit/records";

/** A topic of the notebook. */
export interface Notebook {
  id: string;
  title: string;
}

export interface Note {
  id: string;
  owner: string;
  notebook: string;
  body: string;
  /** The number of the version: it grows with every change. */
  revision: number;
  /** ms */
  due_at: number | null;
  pinned: boolean;
  media: string | null;
  media_mime: string;
  media_width?: number;
  media_height?: number;
  /** Where it comes from, in words. */
  source: string;
  /** ms */
  created: number;
  /** ms */
  updated: number;
}

export const readNotebooks = (reply: unknown): Notebook[] =>
  recordsOf(reply).map(({ id, title }) => ({ id: textOf(id), title: textOf(title) }));

export const readNotes = (reply: unknown): Note[] =>
  recordsOf(reply).map((note) => ({
    id: textOf(note.id),
    owner: textOf(note.owner),
    notebook: textOf(note.notebook),
    body: textOf(note.body),
    revision: Number(note.revision) || 0,
    due_at: typeof note.due_at === "number" ? note.due_at : null,
    pinned: Boolean(note.pinned),
    media: textOf(note.media) || null,
    media_mime: textOf(note.media_mime),
    media_width: Number(note.media_width) || undefined,
    media_height: Number(note.media_height) || undefined,
    source: textOf(note.source),
    created: Number(note.created) || 0,
    updated: Number(note.updated) || Number(note.created) || 0,
  }));

/** "Важное", which the service makes by itself. */
export const isImportant = ({ id }: Pick<Notebook, "id">): boolean => id.startsWith("important-");
