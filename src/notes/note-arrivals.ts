import { recordsOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { OfflineStore } from "../store/offline-store";
import { offlineCacheKey } from "../worker/offline-policy";
import type { SentNote } from "./note-operation";

/**
 * A note that the server has taken leaves the queue when the device can show it without: its copy of the topic's active
 * notes has the note, with its attachment beside it. One that was moved to the archive or the bin since is in no such
 * list, and needs no queue either.
 */

/** The active notes of a topic, as the server has them now; on its way the device keeps the answer as its copy. */
export type NotesReader = (notebook: string) => Promise<Record<string, unknown>[]>;

export const activeNotesPath = (notebook: string) => `notes?${new URLSearchParams({ notebook, state: "active" })}`;

/** The note is as it was sent, or has been changed since. */
export function isShown({ body: { id, revision, ...sent } }: Pick<SentNote, "body">, note: Record<string, unknown>) {
  const expected = revision === null ? 0 : revision + 1;
  if (note.revision !== expected) return Number(note.revision) > expected;
  const { notebook, body, due_at = null, pinned, media = null } = note;
  return sameData(sent, { notebook, body, due_at, pinned: Boolean(pinned), media });
}

export function createNoteArrivals(store: Pick<OfflineStore, "loadSnapshot">) {
  /** When a list came that was asked for after the delivery. Once is enough: what changes later, others read. */
  const listedAt = new Map<string, number>();

  const load = (owner: string, path: string) => store.loadSnapshot(owner, offlineCacheKey(`/api/${path}`));

  async function arrivedIn(owner: string, notebook: string, sent: SentNote[], read: NotesReader): Promise<SentNote[]> {
    const isListed = sent.every(({ operation }) => listedAt.has(operation));
    const answer = isListed ? null : await read(notebook);
    if (answer) for (const { operation } of sent) listedAt.set(operation, Date.now());
    const copy = await load(owner, activeNotesPath(notebook));
    const arrived: SentNote[] = [];
    for (const entry of sent) {
      const { operation, serverId, body } = entry;
      const find = (notes: unknown) => recordsOf(notes).find(({ id }) => id === serverId);
      const isNewer = copy !== null && copy.saved > (listedAt.get(operation) ?? 0);
      const isElsewhere = answer ? !find(answer) : isNewer && !find(copy.value);
      const note = find(copy?.value);
      const hasFile = async () => (await load(owner, `chat-file?note=${serverId}`))?.value instanceof Blob;
      if (isElsewhere || (note && isShown(entry, note) && (!body.media || (await hasFile())))) arrived.push(entry);
    }
    return arrived;
  }

  return async (owner: string, sent: readonly SentNote[], read: NotesReader): Promise<SentNote[]> => {
    const arrived: SentNote[] = [];
    for (const notebook of new Set(sent.map(({ body }) => body.notebook))) {
      const own = sent.filter(({ body }) => body.notebook === notebook);
      arrived.push(...(await arrivedIn(owner, notebook, own, read)));
    }
    return arrived;
  };
}
