import { uuid } from "../kit/ids";

/**
 * A person writes one draft on several devices. Its revision names the last change of each writer (a window of the app;
 * `draft-writers` of `store/`) that is in it, the newest first: "<writer>_<number>_<writer>_<number>". So a device and
 * the server can tell whether one text goes on from another, or whether both were changed apart, however much has been
 * sent since.
 *
 * Between a change and the next one of its writer lie, in this order: its copy on other devices, the empty draft that
 * remains where it was sent, and its end on the server. They are numbered "7-1" to "7-999".
 */

interface Change {
  writer: string;
  number: number;
}

const copied = 1;

/** The queue takes no longer ones. Who wrote longest ago is forgotten; his device then keeps its text. */
const mostCharacters = 100;

function changesIn(revision: string): Change[] {
  const parts = revision ? revision.split("_") : [];
  return parts.flatMap((writer, place) => {
    if (place % 2 > 0) return [];
    // earlier releases had a new id for each change: a writer without a number
    const [number, part] = (parts[place + 1] ?? "").split("-").map(Number);
    return { writer, number: (number || 0) + (part || 0) / 1000 };
  });
}

function nameOf({ writer, number }: Change): string {
  const whole = Math.floor(number);
  const part = Math.round((number - whole) * 1000);
  return `${writer}_${whole}${part ? `-${part}` : ""}`;
}

/** A copy holds nothing but the text that was copied. */
const contentOf = ({ number }: Change): number =>
  Math.round((number % 1) * 1000) === copied ? Math.floor(number) : number;

/** The newest change alone, which is like no other one. Earlier releases sent a text as the message of this id. */
export function lastChange(revision: string): string {
  const [writer = "", number] = revision.split("_");
  return number === undefined ? writer : `${writer}_${number}`;
}

/** Whether a text contains everything that has happened to the other one. */
export function goesOnFrom(revision: string, other: string): boolean {
  const [last] = changesIn(other);
  return !last || changesIn(revision).some(({ writer, number }) => writer === last.writer && number >= contentOf(last));
}

/** The revision of a text that contains all these. The newest one is the first. */
export function joinRevisions(...revisions: string[]): string {
  const numbers = new Map<string, number>();
  for (const { writer, number } of revisions.flatMap(changesIn))
    numbers.set(writer, Math.max(number, numbers.get(writer) ?? 0));
  const names = [...numbers].map(([writer, number]) => nameOf({ writer, number }));
  while (names.length > 1 && names.join("_").length > mostCharacters) names.pop();
  return names.join("_");
}

function behind(revision: string, part: number): string {
  const [last] = changesIn(revision);
  return last ? joinRevisions(nameOf({ ...last, number: Math.floor(last.number) + part / 1000 }), revision) : "";
}

export const copiedRevision = (revision: string): string => behind(revision, copied);
export const clearedRevision = (revision: string): string => behind(revision, 2 + Math.floor(Math.random() * 997));
export const endedRevision = (revision: string): string => behind(revision, 999);

/** A name for a writer: short, so that a revision has room for several. */
export const newWriter = (): string => uuid().slice(-10);
