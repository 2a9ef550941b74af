import { announce } from "../kit/announce";
import { orElse, unheard } from "../kit/faults";
import { isOutOfRoom } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
import { takenNowhere } from "../outbox/unstored-message";
import { captureIdentity, isCurrentIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { createPassingDevice } from "../store/passing-device";
import { createNoteDrafts } from "./note-drafts";
import type { NoteEntry, NoteOperation } from "./note-operation";
import { createNoteQueue, type NoteQueue, type NoteQueueOptions, type NoteSyncResult } from "./note-queue";
import { createNoteQueueTransport, type NoteTransport } from "./note-queue-transport";

/**
 * The screens save notes through this controller: a text is in the queue before its draft is cleared, and the queue is
 * settled after each run, however that has ended.
 */

/** A draft as it stood on the device when it was saved. */
export interface NoteSubmission<Value = unknown> {
  token: string;
  value: Value;
  epoch: number;
}

export interface NoteToQueue<Submission extends NoteSubmission> {
  owner: string;
  submitted: Submission;
  /** A `NoteChange`: a new note needs only `notebook` and `body`. */
  body: unknown;
  /** The changed note as the form has shown it. */
  shown?: unknown;
  /** Clears the draft; true when it is gone. */
  acknowledge: (submitted: Submission) => Promise<boolean>;
}

export interface NoteQueueControllerOptions {
  store?: NoteQueueOptions["store"];
  queue?: NoteQueue;
  drafts?: Pick<ReturnType<typeof createNoteDrafts>, "clear">;
  transportFactory?: (options: { owner: string }) => NoteTransport;
  /** The queue has changed, by this window or another one. */
  onChange?: (owner: string) => void;
}

export function createNoteQueueController({
  store = offlineStore,
  queue = createNoteQueue({ store }),
  drafts = createNoteDrafts(),
  transportFactory = createNoteQueueTransport,
  onChange = () => undefined,
}: NoteQueueControllerOptions = {}) {
  const runs = new Map<string, () => Promise<NoteSyncResult>>();
  let seen: { owner: string; entries: NoteOperation[] } | undefined;

  async function tellChanges(owner: string): Promise<void> {
    const entries = await queue.read(owner);
    const isSame = seen?.owner === owner && sameData(seen.entries, entries);
    seen = { owner, entries };
    if (!isSame && (await store.offlineIdentity()).owner === owner) onChange(owner);
  }

  /** Removes the drafts of sent notes. A page may have ended between storing a note and clearing its draft. */
  async function clearSentDrafts(owner: string): Promise<void> {
    const identity = await captureIdentity(store, owner);
    if (!identity) return;
    for (const { status, draftToken } of await queue.read(owner))
      if (status === "sent") await drafts.clear(owner, draftToken, identity.epoch);
  }

  async function run(owner: string, before?: NoteSyncResult): Promise<NoteSyncResult> {
    const transport = transportFactory({ owner });
    const [delivery] = await Promise.allSettled([queue.sync(owner, transport)]);
    // entries that can't be settled now are settled after the next run
    await clearSentDrafts(owner)
      .then(() => queue.reconcile(owner, transport.readNotes))
      .catch(unheard);
    await tellChanges(owner);
    if (delivery.status === "rejected") throw delivery.reason;
    return { ...delivery.value, sent: delivery.value.sent + (before?.sent ?? 0) };
  }

  /** A note that the device has no room for goes out at once. */
  async function sendInstead(
    { owner, submitted, body, shown }: Omit<NoteToQueue<NoteSubmission>, "acknowledge">,
    failure: unknown,
  ): Promise<NoteEntry> {
    if (!isOutOfRoom(failure)) throw failure;
    const passing = createNoteQueue({ store: createPassingDevice(store) });
    await passing.prepare(owner, submitted.token, body, shown);
    await passing.sync(owner, transportFactory({ owner })).catch((error: unknown) => {
      throw takenNowhere(error);
    });
    const [entry] = await passing.read(owner);
    if (entry?.status === "sent") return entry;
    throw new Error(
      entry?.status === "conflict"
        ? "Заметка изменена на другом устройстве. Скопируйте свой текст и откройте её заново."
        : "Сервер не принял заметку. Проверьте папку и повторите.",
    );
  }

  return {
    queue,

    /** Resolves when the note is safe: on the device, or where that has no room on the server. `cleanupPending`: its draft still stands there, too. */
    async enqueue<Submission extends NoteSubmission>({
      owner,
      submitted,
      body,
      shown,
      acknowledge,
    }: NoteToQueue<Submission>): Promise<{ entry: NoteEntry; cleanupPending: boolean }> {
      const { token, epoch } = submitted;
      const identity = await captureIdentity(store, owner);
      if (!token || identity?.epoch !== epoch) throw new Error("Черновик или аккаунт изменился");
      const entry = await queue
        .prepare(owner, token, body, shown)
        .catch((error: unknown) => sendInstead({ owner, submitted, body, shown }, error));
      const isCleared =
        (await isCurrentIdentity(store, identity)) && (await acknowledge(submitted).catch(orElse(false)));
      if (entry.status === "sent") onChange(owner);
      else await tellChanges(owner);
      return { entry, cleanupPending: !isCleared };
    },

    /** Sends the waiting notes. A call during a run asks for one more, so that no note that was just saved is left out. */
    async sync(owner: string): Promise<NoteSyncResult> {
      const known = runs.get(owner) ?? createRounds((before) => run(owner, before));
      runs.set(owner, known);
      return known();
    },
  };
}

export type NoteQueueController = ReturnType<typeof createNoteQueueController>;

/** The controller of the page. After each change of the queue, screens with notes read that and their lists anew. */
export const queuedNotes = createNoteQueueController({
  onChange: () => announce(window, "quilba-notes-changed"),
});
