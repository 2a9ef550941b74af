import { changesOf } from "../forms/changes";
import { orElse } from "../kit/faults";
import { isId, uuid } from "../kit/ids";
import { statusOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { textDigest } from "../kit/text-digest";
import { changeEach, createStoredList, type DeviceStore } from "../outbox/stored-list";
import { accountChanged, captureIdentity, holdIdentity, isCurrentIdentity, needIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { findArrived, type NotesReader } from "./note-arrivals";
import {
  hashOf,
  isOperation,
  type NoteChange,
  type NoteEntry,
  type NoteOperation,
  type NoteReceipt,
  readNoteChange,
  readNoteEntry,
} from "./note-operation";
import { readNotes } from "./note-records";

/**
 * Notes that were saved on this device and that the server doesn't have for certain. A change is written here before its
 * form lets go of the text, goes out under an id that the server knows again, and leaves when the list of notes that the
 * device keeps has it. A receipt remains, so that the same text is never queued again.
 */

/** The requests of a run. The error of a refusal carries its `status`. */
export interface NoteDelivery {
  /** Fails unless the server names this account. */
  verify: () => Promise<void>;
  /** Whether the server recognises a repeated operation. */
  capable: () => Promise<boolean>;
  /** Gives the id of the note. */
  send: (operation: { operation: string } & NoteChange) => Promise<string>;
  /** Without it a change of a note that another device has changed is always a conflict. */
  readNotes?: NotesReader;
}

export interface NoteSyncResult {
  sent: number;
  /** The account has changed meanwhile. */
  stopped: boolean;
}

export interface NoteQueueOptions {
  store?: Pick<DeviceStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshots">;
}

const mostOperations = 500;
/** The record is sealed anew with every change: it must not grow with every note for ever. */
const mostReceipts = 500;

const hasRoom = (entries: readonly NoteEntry[]) => entries.filter(isOperation).length < mostOperations;

function withoutOldReceipts(entries: readonly NoteEntry[]): readonly NoteEntry[] {
  const old = new Set(entries.filter((entry) => !isOperation(entry)).slice(0, -mostReceipts));
  return entries.filter((entry) => !old.has(entry));
}

const newOperation = (draftToken: string, body: NoteChange, shown: NoteChange | null = null): NoteOperation => ({
  // a second press repeats it, also where nothing could be stored of the first one
  operation: draftToken,
  draftToken,
  body,
  shown,
  status: "pending",
  created: Date.now(),
});

/** The entry of the same draft, if there is one. Fails when its token stands for another text. */
function findSame(entries: readonly NoteEntry[], { draftToken, body }: NoteOperation, hash: string) {
  const known = entries.find((entry) => entry.draftToken === draftToken);
  if (known && isOperation(known) && !sameData(known.body, body))
    throw new Error("Сохранённая отправка отличается от черновика");
  if (known && !isOperation(known) && known.payloadHash !== hash)
    throw new Error("Номер сохранённого черновика уже использован");
  return known;
}

/** A note has one waiting change at a time: a second one would be based on a revision that the first one ends. */
const isOpenChange = (entry: NoteEntry, { id }: NoteChange): boolean =>
  id !== null && isOperation(entry) && entry.body.id === id && !["sent", "resolved-copy"].includes(entry.status);

/** The change over the note as it is now. Null: another device has changed the same in it otherwise. */
function overNewest({ body, shown }: NoteOperation, newest: NoteChange | null): NoteChange | null {
  if (!shown || !newest || newest.revision === body.revision) return null;
  const [typed, saved] = [changesOf(shown, { ...body, revision: shown.revision }), changesOf(shown, newest)];
  const next = { ...shown, ...saved, ...typed };
  return sameData(next, { ...shown, ...typed, ...saved }) ? next : null;
}

export function createNoteQueue({ store = offlineStore }: NoteQueueOptions = {}) {
  const list = createStoredList({ store, path: "pending-send/note-queue", readEntry: readNoteEntry });

  const read = async (owner: string): Promise<NoteOperation[]> => (await list.read(owner)).filter(isOperation);

  /** Marks an operation that still waits; answers what has become of it. */
  async function mark(
    { owner, epoch }: offlineStore.OfflineIdentity,
    { operation }: NoteOperation,
    outcome: { status: "sent"; serverId: string } | { status: "conflict" | "rejected"; errorStatus: number },
  ): Promise<NoteEntry | undefined> {
    const isMeant = (entry: NoteEntry) =>
      entry.operation === operation && isOperation(entry) && entry.status === "pending";
    const change = changeEach<NoteEntry>(isMeant, (entry) => ({ ...(entry as NoteOperation), ...outcome }));
    const entries = await list.update(owner, epoch, change);
    if (!entries) throw accountChanged();
    return entries.find((entry) => entry.operation === operation);
  }

  /** Whether the change goes out anew, over what another device has saved in the same note. */
  async function follow(
    { owner, epoch }: offlineStore.OfflineIdentity,
    entry: NoteOperation,
    reader: NotesReader | undefined,
  ): Promise<boolean> {
    if (!entry.shown || !reader) return false;
    // without the list it is a conflict: the others must not wait for it
    const notes = readNotes(await reader(entry.shown.notebook).catch(orElse([])));
    const newest = readNoteChange(notes.find(({ id }) => id === entry.body.id));
    const body = overNewest(entry, newest);
    if (!body) return false;
    const isMeant = ({ operation }: NoteEntry) => operation === entry.operation;
    const change = changeEach<NoteEntry>(isMeant, () => ({ ...entry, operation: uuid(), body, shown: newest }));
    if (!(await list.update(owner, epoch, change))) throw accountChanged();
    return true;
  }

  /** False: the server has refused it. The others go on. */
  async function deliver(
    identity: offlineStore.OfflineIdentity,
    entry: NoteOperation,
    transport: NoteDelivery,
  ): Promise<boolean> {
    let serverId: string;
    try {
      serverId = await transport.send({ operation: entry.operation, ...entry.body });
    } catch (error) {
      const errorStatus = statusOf(error);
      if (![400, 403, 404, 409].includes(errorStatus)) throw error;
      // after another sign-in the server refuses in the same way, which says nothing about the note
      await confirm(identity, transport, "Безопасная отправка больше не поддерживается. Очередь сохранена.");
      if (errorStatus === 409 && (await follow(identity, entry, transport.readNotes))) return false;
      await mark(identity, entry, { status: errorStatus === 409 ? "conflict" : "rejected", errorStatus });
      return false;
    }
    const marked = await mark(identity, entry, { status: "sent", serverId });
    if (marked?.status !== "sent") throw new Error("Ответ получен, локальная копия пока не обновлена");
    return true;
  }

  async function confirm(
    identity: offlineStore.OfflineIdentity,
    transport: NoteDelivery,
    refusal: string,
  ): Promise<void> {
    await transport.verify();
    if (!(await transport.capable())) throw new Error(refusal);
    await needIdentity(store, identity);
  }

  return {
    read,

    /**
     * The change is safe and will be sent. The same text again gives what became of it; it may have arrived long ago.
     * `draftToken` names the text; `shown` is the note that it changes, as the form has shown it.
     */
    async prepare(owner: string, draftToken: string, value: unknown, shown?: unknown): Promise<NoteEntry> {
      if (!isId(draftToken)) throw new Error("Не удалось определить черновик");
      const body = readNoteChange(value);
      if (!body) throw new Error("Проверьте текст и данные заметки");
      const identity = await holdIdentity(store, owner);
      const payloadHash = await hashOf(body);
      const added = newOperation(draftToken, body, readNoteChange(shown));
      const entries = await list.update(owner, identity.epoch, (all) => {
        if (findSame(all, added, payloadHash)) return undefined;
        if (all.some((entry) => isOpenChange(entry, body)))
          throw new Error(
            "Сначала завершите или проверьте прежнее изменение этой заметки. Новый текст остаётся в черновике.",
          );
        if (!hasRoom(all)) throw new Error("Очередь заполнена. Дождитесь синхронизации");
        return [...all, added];
      });
      const stored = entries?.find((entry) => entry.draftToken === draftToken);
      if (!stored) throw new Error("Изменение не сохранено. Не закрывайте форму");
      return stored;
    },

    /** The text of a conflict goes out as a new note. However often it is asked for, there is one. */
    async copyConflict(owner: string, operation: string): Promise<NoteEntry> {
      const identity = await captureIdentity(store, owner);
      if (!identity || !isId(operation)) throw new Error("Аккаунт или изменение недоступны");
      const draftToken = `copy-${await textDigest(JSON.stringify({ operation }))}`;
      const entries = await list.update(owner, identity.epoch, (all) => {
        if (all.some((entry) => entry.draftToken === draftToken)) return undefined;
        const source = all.find((entry) => entry.operation === operation);
        if (!source || !isOperation(source) || source.status !== "conflict")
          throw new Error("Копия доступна только для конфликта версий");
        if (!hasRoom(all)) throw new Error("Очередь заполнена. Исходный текст сохранён");
        const copy = newOperation(draftToken, { ...source.body, id: null, revision: null });
        const resolved: NoteOperation = { ...source, status: "resolved-copy", copyOperation: copy.operation };
        return [...all.map((entry) => (entry === source ? resolved : entry)), copy];
      });
      const copy = entries?.find((entry) => entry.draftToken === draftToken);
      if (!copy) throw new Error("Копия не сохранена");
      return copy;
    },

    /** Removes a refused change, with its text, because the user no longer wants it. */
    async dismiss(owner: string, operation: string): Promise<void> {
      const identity = await holdIdentity(store, owner);
      const isMeant = (entry: NoteEntry) => entry.operation === operation && entry.status === "rejected";
      // the conflict that a refused copy was made of goes with it
      const isItsConflict = (entry: NoteEntry) => entry.status === "resolved-copy" && entry.copyOperation === operation;
      await list.update(owner, identity.epoch, (all) =>
        all.some(isMeant) ? all.filter((entry) => !isMeant(entry) && !isItsConflict(entry)) : undefined,
      );
    },

    /** Sends what waits, one after the other. */
    async sync(owner: string, transport: NoteDelivery): Promise<NoteSyncResult> {
      const identity = await captureIdentity(store, owner);
      if (!identity) return { sent: 0, stopped: true };
      const next = async () => (await read(owner)).find(({ status }) => status === "pending");
      let sent = 0;
      try {
        let entry = await next();
        if (entry)
          await confirm(
            identity,
            transport,
            "Сервер ещё не поддерживает безопасную отправку заметок. Очередь сохранена.",
          );
        for (; entry; entry = await next()) {
          await needIdentity(store, identity);
          if (await deliver(identity, entry, transport)) sent += 1;
        }
      } catch (error) {
        // a failure after a change of account is no failure of this one
        if (await isCurrentIdentity(store, identity)) throw error;
      }
      return { sent, stopped: !(await isCurrentIdentity(store, identity)) };
    },

    /** Removes the changes that have arrived, and the conflicts whose copy has. `readNotes` asks the server. */
    async reconcile(owner: string, readNotes: NotesReader): Promise<void> {
      const identity = await captureIdentity(store, owner);
      if (!identity) return;
      const stored = await list.read(owner);
      const entries = stored.filter(isOperation);
      const sent = entries.flatMap((entry) => (entry.status === "sent" ? [entry] : []));
      const arrived = await findArrived(store, owner, sent, readNotes);
      // older releases left a conflict there when its copy had arrived
      const proofs = [...arrived, ...stored.flatMap((entry) => (isOperation(entry) ? [] : [entry]))];
      const receipts = new Map<string, NoteReceipt>();
      for (const entry of entries) {
        const { operation, draftToken, body } = entry;
        const done = entry.status === "resolved-copy" ? entry.copyOperation : operation;
        const proof = proofs.find((one) => one.operation === done);
        if (!proof) continue;
        const { serverId, status } = proof;
        receipts.set(operation, { operation, draftToken, serverId, status, payloadHash: await hashOf(body) });
      }
      if (receipts.size === 0) return;
      const isDone = (entry: NoteEntry) => isOperation(entry) && receipts.has(entry.operation);
      await list.update(owner, identity.epoch, (all) =>
        all.some(isDone)
          ? withoutOldReceipts(all.map((entry) => (isOperation(entry) && receipts.get(entry.operation)) || entry))
          : undefined,
      );
    },
  };
}

export type NoteQueue = ReturnType<typeof createNoteQueue>;
