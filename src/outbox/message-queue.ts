import { unheard } from "../kit/faults";
import { isId } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import { isCurrentIdentity, needIdentity } from "../store/device-record";
import { leaveComposer } from "../store/file-departure";
import { insistGuarded } from "../store/guarded-write";
import * as offlineStore from "../store/offline-store";
import { fileIndexPath, jobPath, largeFileKey } from "./large-file-binding";
import { type LegacyOutboxSend, olderSendPath } from "./message-outbox";
import {
  type CheckedMessage,
  checkOutgoing,
  existingEntry,
  messageChanged,
  newEntry,
  type OutgoingMessage,
  sourceChanged,
} from "./outgoing-message";
import { createQueueDeparture, type LargeFileHooks } from "./queue-departure";
import { createQueueDrain } from "./queue-drain";
import {
  blobPathOf,
  isSameChat,
  type MessageReceiptProof,
  type QueuedMessage,
  queueLimit,
  queuePath,
  readEntry,
  readProof,
  receiptPath,
} from "./queued-message";
import { changeEach, createStoredList, type DeviceStore } from "./stored-list";
import { createUploadPauses } from "./upload-pauses";
import { createWaitingFiles } from "./waiting-files";

/**
 * Keeps the outgoing messages of an account on the device until the server has confirmed them. Each gets its id here,
 * once, so that the server recognises a repeat. Page and service worker share the list.
 */

export interface MessageQueueOptions extends LargeFileHooks {
  store?: DeviceStore;
  /** Prevents two windows from sending at once. Without locks only the ids prevent doubles. */
  locks?: Pick<LockManager, "request">;
  /** The time in ms. */
  now?: () => number;
}

export interface LegacyAdoption {
  owner: string;
  scope: QueuedMessage["scope"];
  target: string;
  legacy: LegacyOutboxSend;
  epoch?: number;
  attachmentRevision?: string | null;
}

export type MessageQueue = ReturnType<typeof createMessageQueue>;

type Guards = readonly offlineStore.SnapshotGuard[];

const longestWriteMs = 3_600_000;

const queueFull = () => new Error("Очередь заполнена. Дождитесь синхронизации.");

/**
 * Checks that a large file belongs to this message. Answers the guards under which it is still whole; undefined without
 * such a file.
 */
async function checkLargeFile(message: OutgoingMessage, { attachmentRevision, revision }: CheckedMessage) {
  const { owner, scope, target, externalFile, commitGuards } = message;
  if (!externalFile) return undefined;
  if (externalFile.id !== (await largeFileKey(owner, scope, target, attachmentRevision ?? revision)))
    throw new Error("Вложение относится к другой отправке");
  const paths = [fileIndexPath, jobPath(externalFile.id)];
  return async () => {
    const guards = (await commitGuards?.()) ?? [];
    const isGuarded = guards.length === 2 && paths.every((path, index) => guards[index]?.path === path);
    if (!isGuarded) throw new Error("Не подтверждена сохранность большого вложения");
    return guards;
  };
}

export function createMessageQueue(options: MessageQueueOptions = {}) {
  const { store = offlineStore, locks = navigator.locks } = options;
  const list = createStoredList({ store, path: queuePath, readEntry, now: options.now });
  const departure = createQueueDeparture(store, list, options);

  const readReceipt = async (owner: string, message: Parameters<typeof receiptPath>[1]) =>
    readProof((await store.loadSnapshot(owner, await receiptPath(owner, message)))?.value);

  /**
   * Writes the file and then the message, each in one transaction, and answers the entry; undefined when a guard doesn't
   * hold or the account has changed. Guards that can be taken anew are, as others may be faster. With the message its
   * file leaves the composer.
   */
  async function write(
    message: OutgoingMessage,
    checked: CheckedMessage,
    epoch: number,
    guards?: Guards | (() => Promise<Guards>),
  ): Promise<QueuedMessage | undefined> {
    const { owner, file } = message;
    const entry = newEntry(message, checked);
    const { id, blobPath } = entry;
    if (file && blobPath && !(await store.saveBlobSnapshot(owner, blobPath, file, epoch, "strict")))
      throw new Error("Не удалось сохранить вложение на устройстве");
    const add = (all: readonly QueuedMessage[]) => {
      if (existingEntry(all, checked)) return undefined;
      if (all.length >= queueLimit) throw queueFull();
      if (all.some((other) => other.id === id)) throw new Error("Номер отправки уже используется");
      return [...all, entry];
    };
    const departure = checked.attachmentRevision ? leaveComposer(checked, checked.attachmentRevision) : undefined;
    let stored: QueuedMessage | undefined;
    try {
      const update = async (now?: Guards) => list.update(owner, epoch, add, now, departure);
      const entries = await (typeof guards === "function"
        ? insistGuarded(async () => update(await guards()))
        : update(guards));
      stored = existingEntry(entries ?? [], checked);
      if (stored) await departure?.drop(store, owner);
      return stored;
    } finally {
      // another window was faster, or the message was refused: no entry needs these bytes
      if (blobPath && stored?.blobPath !== blobPath) await store.removeSnapshot(owner, blobPath, epoch).catch(unheard);
    }
  }

  /**
   * Stores a message that nobody has tried to send before, as nearly all are: its own transaction proves that nothing of
   * an earlier try is there. Null when something is, which `enqueue` looks into. The device must have been claimed under
   * the message's epoch.
   */
  async function enqueueNew(message: OutgoingMessage): Promise<QueuedMessage | null> {
    const { owner, scope, target, epoch } = message;
    if (epoch === undefined || message.externalFile) return null;
    const checked = checkOutgoing(message);
    const paths = [await receiptPath(owner, checked), olderSendPath(scope, target)];
    const guards = paths.map((path) => ({ path, etag: null }));
    return (await write(message, checked, epoch, guards)) ?? null;
  }

  /**
   * Stores the message, and resolves when it is safe. For a revision that is known already it answers the existing
   * entry.
   */
  async function enqueue(message: OutgoingMessage): Promise<QueuedMessage | MessageReceiptProof> {
    const checked = checkOutgoing(message);
    const { owner } = message;
    const epoch = message.epoch ?? (await store.offlineEpoch());
    const takeGuards = await checkLargeFile(message, checked);
    await needIdentity(store, { owner, epoch });
    const proof = await readReceipt(owner, checked);
    if (proof && (proof.replyTo ?? null) !== checked.replyTo) throw sourceChanged();
    const { status, bodyDigest } = proof ?? {};
    if (status === "sent" && bodyDigest && bodyDigest !== (await textDigest(checked.body))) throw messageChanged();
    if (proof) return proof;
    const known = existingEntry(await list.read(owner), checked);
    if (known) return known;
    const stored = await write(message, checked, epoch, takeGuards);
    if (!stored) throw new Error("Не удалось сохранить отправку на устройстве");
    return stored;
  }

  /** Takes over a send of an earlier version under its old id, since it may have arrived. */
  async function adoptLegacy({ owner, scope, target, legacy, ...more }: LegacyAdoption) {
    if (legacy.status !== "pending") return null;
    const { id, body, revision, media = null } = legacy;
    const { attachmentRevision } = more;
    const checked = checkOutgoing({ owner, scope, target, body, revision, media, attachmentRevision });
    const proof = await readReceipt(owner, checked);
    if (proof?.status === "cancelled") {
      if (proof.id === id) return proof;
      throw new Error("Номер прежней отправки изменился");
    }
    if (!isId(id)) throw new Error("Не удалось перенести прежнюю отправку");
    if (legacy.file && !media) throw new Error("Прежнее вложение ещё не загружено. Оно сохранено в черновике.");
    const epoch = more.epoch ?? (await store.offlineEpoch());
    await needIdentity(store, { owner, epoch });
    const entry: QueuedMessage = {
      id,
      ...checked,
      file: legacy.file,
      legacy: true,
      originalMedia: media,
      deliveredMedia: null,
      blobPath: null,
      status: "pending",
      created: Number.isFinite(legacy.created) ? legacy.created : Date.now(),
    };
    const entries = await list.update(owner, epoch, (all) => {
      const isSameSend = (other: QueuedMessage) => isSameChat(other, entry) && other.revision === revision;
      const known = all.find((other) => other.id === id || isSameSend(other));
      if (known) {
        const isSameContent = known.status === "sent" || (known.body === entry.body && known.media === media);
        if (known.id === id && isSameSend(known) && isSameContent) return undefined;
        throw new Error("Прежняя отправка отличается от очереди. Данные сохранены.");
      }
      if (all.length >= queueLimit) throw queueFull();
      return [...all, entry].sort((a, b) => a.created - b.created);
    });
    const stored = entries?.find((other) => other.id === id);
    if (!stored) throw new Error("Прежняя отправка пока не перенесена");
    return stored;
  }

  /**
   * Deletes attachments without a message, which a killed page has left. Young ones stay: another window may be just
   * writing their message.
   */
  async function removeLostFiles(owner: string): Promise<void> {
    const epoch = await store.offlineEpoch();
    const paths = await store.listSnapshots(owner, blobPathOf(""));
    const record = paths.length > 0 && (await store.loadSnapshot(owner, queuePath));
    // without the list nobody can tell which files are needed
    if (!record) return;
    // the list is searched as text, because it may hold entries of another release that this one can't read
    const list = JSON.stringify(record.value);
    for (const path of paths.filter((one) => !list.includes(one))) {
      const file = await store.loadSnapshot(owner, path);
      if (file && Date.now() - file.saved > longestWriteMs) await store.removeSnapshot(owner, path, epoch);
    }
  }

  const pauses = createUploadPauses(options.now);
  const files = createWaitingFiles({ store, list, locks, pauses });
  const { drain, canSend } = createQueueDrain({ store, list, locks, files });

  return {
    read: list.read,
    enqueueNew,
    enqueue,
    adoptLegacy,
    drain,
    canSend,
    nextFile: files.next,
    bringUpFile: files.bringUp,
    removeLostFiles,
    /** Called when the user wants everything tried now. */
    endUploadPauses: pauses.end,
    historyReady: departure.historyReady,
    forget: departure.forget,

    /**
     * Notes that a message is to be cancelled. One that has arrived is then deleted for everybody. `seen` is the
     * message as the user saw it: it may have been sent, and have left the queue, while they were deciding.
     */
    async requestCancel(owner: string, id: string, epoch: number, seen?: QueuedMessage): Promise<QueuedMessage> {
      await needIdentity(store, { owner, epoch });
      const status: QueuedMessage["status"] = "cancel_requested";
      const entries = await list.update(owner, epoch, (all) => {
        if (!all.some((entry) => entry.id === id)) return seen && [...all, { ...seen, blobPath: null, status }];
        const isMeant = (entry: QueuedMessage) => entry.id === id && entry.status !== "cancelled";
        return changeEach(isMeant, (entry) => ({ ...entry, status }))(all);
      });
      const entry = entries?.find((other) => other.id === id);
      if (!entry) throw new Error("Отправка не найдена");
      return entry;
    },

    async confirmCancellation(owner: string, id: string, epoch: number): Promise<boolean> {
      const isMeant = (entry: QueuedMessage) => entry.id === id && entry.status !== "cancelled";
      const entries = await list.update(
        owner,
        epoch,
        changeEach(isMeant, (entry) => ({ ...entry, status: "cancelled" })),
      );
      return entries?.some((entry) => entry.id === id && entry.status === "cancelled") ?? false;
    },

    /** Whether the server has confirmed the cancellation of this message. */
    async cancellationConfirmed(owner: string, entry: QueuedMessage, epoch: number): Promise<boolean> {
      if (!(await isCurrentIdentity(store, { owner, epoch }))) return false;
      const entries = await list.read(owner);
      const known = entries.find(({ id }) => id === entry.id) ?? (await readReceipt(owner, entry));
      const isCancelled =
        known?.status === "cancelled" &&
        known.id === entry.id &&
        known.revision === entry.revision &&
        isSameChat(known, entry);
      return isCancelled && isCurrentIdentity(store, { owner, epoch });
    },
  };
}
