import type { NoteOperation } from "./note-operation";
import type { Note } from "./note-records";

/** Puts the queue and the server's list together for the screen of a topic. */

const expected = ({ body }: NoteOperation): number => (body.revision === null ? 0 : body.revision + 1);

/** Puts the delivered changes into a list that is older: a change on top of an old note would be a conflict. */
export function withDelivered(notes: readonly Note[], operations: readonly NoteOperation[]): readonly Note[] {
  let shown = notes;
  for (const operation of operations) {
    const { id, revision, ...content } = operation.body;
    const isOlder = (note: Note) => note.id === id && note.revision < expected(operation);
    if (operation.status !== "sent" || !shown.some(isOlder)) continue;
    shown = shown.flatMap((note) => {
      if (!isOlder(note)) return note;
      return content.notebook === note.notebook ? { ...note, ...content, revision: expected(operation) } : [];
    });
  }
  return shown;
}

/** The changes of a topic that its list doesn't show yet; those of all topics while nobody knows which there are. */
export function unsentIn(
  topic: string | null,
  operations: readonly NoteOperation[],
  notes: readonly Note[],
): NoteOperation[] {
  const isShown = (operation: NoteOperation) =>
    operation.status === "sent" &&
    notes.some(({ id, revision }) => id === operation.serverId && revision >= expected(operation));
  return operations.filter((operation) => (topic === null || operation.body.notebook === topic) && !isShown(operation));
}

/** The change that has to be delivered or settled before the note can be changed again. */
export const openChangeOf = (id: string, operations: readonly NoteOperation[]): NoteOperation | undefined =>
  operations.find(({ body, status }) => body.id === id && status !== "sent" && status !== "resolved-copy");
