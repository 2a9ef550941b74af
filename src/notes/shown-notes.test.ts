/*
 * Each case merges one queued change into a list holding a single note, then checks what the topic
 * shows and how many changes still wait.
 */
import { expect, test } from "vitest";
import type { NoteOperation } from "./note-operation";
import type { Note } from "./note-records";
import { unsentIn, withDelivered } from "./shown-notes";

const listed = { id: "n1", notebook: "home", body: "Соль", revision: 3 } as Note;

const operation = (status: string, body: object): NoteOperation =>
  ({
    operation: JSON.stringify(body),
    status,
    serverId: "n1",
    body: { id: "n1", revision: 3, notebook: "home", body: "Соль и перец", ...body },
  }) as unknown as NoteOperation;

// A change made on revision 3 yields 4, which beats the listed 3; one made on revision 2 yields 3,
// so the list stands.
test.each([
  ["a delivered change is there before the list has it", "sent", {}, [["Соль и перец", 4]], 0],
  ["one that still waits isn't", "pending", {}, [["Соль", 3]], 1],
  ["a newer list says what holds", "sent", { revision: 2 }, [["Соль", 3]], 0],
  ["a note that went to another topic is gone", "sent", { notebook: "garden" }, [], 0],
])("%s", (_, status, body, shown, waiting) => {
  const operations = [operation(status, body)];
  const notes = withDelivered([listed], operations);
  expect(notes.map((note) => [note.body, note.revision])).toEqual(shown);
  // The merged list matters here: against the bare one, still at revision 3, the delivered change
  // would count as waiting.
  expect(unsentIn("home", operations, notes)).toHaveLength(waiting);
});
