import type { App } from "../app/app";
import { seemsOnline } from "../offline/connectivity";
import { bindMessageQueueRecovery } from "../outbox/message-queue-recovery";
import { queuedNotes } from "./note-queue-controller";

export interface NoteQueueSyncOptions {
  controller?: { queue: { read: (owner: string) => Promise<unknown[]> }; sync: (owner: string) => Promise<unknown> };
  getOwner: () => string | null;
  isOnline?: () => boolean;
}

/** Sends waiting notes by itself, as long as somebody looks at the page and the server can be reached. */
export function bindNoteQueueSync({
  controller = queuedNotes,
  getOwner,
  isOnline = seemsOnline,
}: NoteQueueSyncOptions) {
  let hadNotes = false;
  const recovery = bindMessageQueueRecovery({
    getOwner,
    intervalMs: 30_000,
    async hasPending(owner) {
      if (!isOnline()) return false;
      const had = hadNotes;
      hadNotes = (await controller.queue.read(owner)).length > 0;
      // another window may have sent the last note, which this one still shows as waiting
      return hadNotes || had;
    },
    async sync() {
      const owner = getOwner();
      const [run] = await Promise.allSettled([owner && controller.sync(owner)]);
      recovery.follow({ error: run.status === "rejected" ? run.reason : undefined, isReached: true });
    },
  });
  return recovery;
}

/** Sends the notes that an earlier page has left in the queue. */
export function openSection(app: App) {
  void bindNoteQueueSync(app).run();
  return {};
}
