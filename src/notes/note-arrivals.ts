import { recordsOf } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { offlineCacheKey } from "../worker/offline-policy";
import type { SentNote } from "./note-operation";

/**
 * A note that the server has taken leaves the queue when the device can show it without: its copy of the topic's active
 * notes has it. One that was moved to the archive or the bin since is in no such list, and needs no queue either.
 */

/** The active notes of a topic, as the server has them now; on its way the device keeps the answer as its copy. */
export type NotesReader = (notebook: string) => Promise<Record<string, unknown>[]>;

export const activeNotesPath = (notebook: string) => `notes?${new URLSearchParams({ notebook, state: "active" })}`;

export async function findArrived(
  store: Pick<OfflineStore, "loadSnapshot">,
  owner: string,
  sent: readonly SentNote[],
  readNotes: NotesReader,
): Promise<SentNote[]> {
  const arrived: SentNote[] = [];
  for (const notebook of new Set(sent.map(({ body }) => body.notebook))) {
    const answer = await readNotes(notebook);
    const copy = await store.loadSnapshot(owner, offlineCacheKey(`/api/${activeNotesPath(notebook)}`));
    // a browser without a service worker has no copies
    const kept = copy ? recordsOf(copy.value) : answer;
    for (const entry of sent.filter(({ body }) => body.notebook === notebook)) {
      const { revision } = entry.body;
      const expected = revision === null ? 0 : revision + 1;
      const isKept = kept.some((note) => note.id === entry.serverId && Number(note.revision) >= expected);
      if (isKept || !answer.some(({ id }) => id === entry.serverId)) arrived.push(entry);
    }
  }
  return arrived;
}
