import { recordsOf, textOf } from "../kit/records";

/** The entries of a personal calendar: things that take their time, and days on which somebody arrives or leaves. */

interface Common {
  /** Unique among the entries of all kinds. */
  id: string;
  title: string;
  city: string;
  district: string;
}

/** An event that was written into the calendar itself. */
export interface OwnEntry extends Common {
  kind: "own";
  start: number;
  end: number;
}

/** An event of the conversation that `scope` and `target` name. */
export interface ChatEntry extends Common {
  kind: "chat";
  start: number;
  end: number;
  event: string;
  scope: string;
  target: string;
}

export interface NoteEntry extends Common {
  kind: "note";
  start: number;
  note: string;
  notebook: string;
}

export interface StayEntry extends Common {
  kind: "checkin" | "checkout";
  /** YYYY-MM-DD */
  day: string;
  /** Which side the reader is on, in words. */
  role: string;
}

export type CalendarEntry = OwnEntry | ChatEntry | NoteEntry | StayEntry;

function readEntry(row: Record<string, unknown>): CalendarEntry {
  const text = (name: string) => textOf(row[name]);
  const [title, city, district] = [text("title"), text("city"), text("district")];
  const [start, end] = [Number(row.start), Number(row.end)];
  if (row.calendar_date) {
    const kind = row.kind === "checkout" ? "checkout" : "checkin";
    const id = `${kind} ${text("booking_id")}`;
    return { kind, id, title, city, district, day: text("calendar_date"), role: text("role") };
  }
  if (row.note_id) {
    const note = text("note_id");
    return { kind: "note", id: `note ${note}`, title, city, district, start, note, notebook: text("notebook") };
  }
  if (row.chat_event_id) {
    const [event, scope, target] = [text("chat_event_id"), text("scope"), text("target")];
    return { kind: "chat", id: `event ${event}`, title, city, district, start, end, event, scope, target };
  }
  return { kind: "own", id: text("id") || `own ${start}`, title, city, district, start, end };
}

/** The rows of a reply, in its order. */
export const readEntries = (reply: unknown): CalendarEntry[] => recordsOf(reply).map(readEntry);
