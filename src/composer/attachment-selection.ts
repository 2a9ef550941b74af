import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isOutOfRoom, messageOf, statusOf } from "../kit/records";
import { unnamedAttachment } from "../model/attachment-names";
import type { LegacyOutboxSend } from "../outbox/message-outbox";
import type { AttachmentArchive } from "../store/attachment-archive";
import { type ClaimedDevice, claimDeviceOfPage } from "../store/device-claim";
import { type FileRecord, fileChanged, isUnreadable } from "../store/kept-file";
import { focusMessage } from "./composer";
import type { ComposerAttachment, FileStorage } from "./composer-attachment";
import type { ComposerFiles } from "./composer-files";
import type { ThreadDrafts } from "./thread-drafts";

export interface AttachmentSelectionOptions {
  app: App;
  /** The text beside the file gets a new revision with it: what is sent next is another message. */
  drafts: Pick<ThreadDrafts, "change">;
  device: ClaimedDevice;
  files: ComposerFiles;
  archive: AttachmentArchive;
  /** What an earlier version of the app may not have sent, if it stands in this composer. */
  getPendingSend: (thread: OpenThread) => Pick<LegacyOutboxSend, "media" | "file"> | null;
  /** Shows what stands in the composer of the open conversation. */
  draw: () => void;
}

/** What becomes a composer's attachment. */
export interface Candidate {
  file: File;
  /** Too large to go to the server in one piece. */
  isLarge?: boolean;
  archiveId?: string;
  /** Nothing is written before this has ended. */
  after?: Promise<unknown>;
}

/** The one file in the composer of each conversation: from its choice, over the device, to its message. */
export function createAttachmentSelection(options: AttachmentSelectionOptions) {
  const { app, drafts, device, files, archive, getPendingSend, draw } = options;
  /** By conversation. What the device did not take outlives the way through another one. */
  const selected = new Map<string, ComposerAttachment>();
  /** What is leaving a composer: until that is done, the device still has it. */
  const leaving = new Map<string, Promise<unknown>>();
  /** Revisions that have left. A device that could not forget them does not bring them back. */
  const gone = new Set<string>();

  const keyOf = ({ owner, address }: OpenThread) => JSON.stringify([owner, address.target]);
  const get = (thread: OpenThread): ComposerAttachment | null => selected.get(keyOf(thread)) ?? null;

  function set(thread: OpenThread, attachment: ComposerAttachment | null): void {
    if (attachment) selected.set(keyOf(thread), attachment);
    else selected.delete(keyOf(thread));
    draw();
  }

  function hold(thread: OpenThread, { draftRevision }: ComposerAttachment, departure: Promise<unknown>): void {
    const key = keyOf(thread);
    if (draftRevision) gone.add(draftRevision);
    const done = departure.finally(() => {
      if (leaving.get(key) === done) leaving.delete(key);
    });
    leaving.set(key, done);
  }

  /** What the device says when it doesn't take a file. */
  async function storageAfter(
    thread: OpenThread,
    attachment: ComposerAttachment,
    error: unknown,
  ): Promise<FileStorage> {
    const needsRoom = statusOf(error) === 507;
    if (needsRoom || statusOf(error) === 429) return { state: "refused", text: messageOf(error), needsRoom };
    const isChanged = isUnreadable(error);
    const hasEarlier = isChanged && (await files.revision(thread).catch(orElse(null))) !== null;
    if (get(thread) === attachment && app.getOwner() === thread.owner) {
      if (hasEarlier) void giveBack(thread, attachment);
      app.notice(isChanged ? fileChanged : "Вложение пока не сохранено на устройстве. Не закрывайте экран.");
    }
    if (isChanged) return { state: "changed" };
    return isOutOfRoom(error) ? { state: "failed", reason: messageOf(error) } : { state: "failed" };
  }

  /** Writes it to the device under a new revision, also once more. */
  async function save(thread: OpenThread, attachment: ComposerAttachment, after?: Promise<unknown>): Promise<void> {
    const { file, isLarge, archiveId } = attachment;
    const revision = uuid();
    const stopping = new AbortController();
    const stop = () => stopping.abort();
    const show = (storage: FileStorage) => {
      attachment.storage = storage;
      draw();
    };
    async function write(): Promise<FileStorage> {
      await after?.catch(unheard);
      if (!(file instanceof File)) throw new Error("only the server has it");
      const epoch = await claimDeviceOfPage(device, app, thread.owner);
      const storing = {
        signal: stopping.signal,
        onProgress: (bytes: number) => show({ state: "saving", bytes, stop }),
      };
      const isSaved = await files.save(thread, { file, isLarge, revision, archiveId, epoch, ...storing });
      return { state: isSaved ? "saved" : "failed" };
    }
    const written = write().catch((error: unknown) => storageAfter(thread, attachment, error));
    attachment.draftRevision = revision;
    attachment.saved = written.then(({ state }) => state === "saved");
    show({ state: "saving", bytes: 0, stop });
    show(await written);
  }

  /** A large file that nobody wants any more need not be written to its end. */
  function stopSaving({ isLarge, storage }: ComposerAttachment): void {
    if (isLarge && storage.state === "saving") storage.stop();
  }

  const attachmentOf = (
    file: File | FileRecord,
    url: string | null,
    more: Partial<ComposerAttachment>,
  ): ComposerAttachment => ({
    file,
    url,
    isLarge: false,
    uploaded: null,
    storage: { state: "saved" },
    saved: Promise.resolve(true),
    ...more,
  });

  /** Shows what the device keeps for this composer, if there is nothing in it yet. */
  async function restore(thread: OpenThread): Promise<void> {
    await leaving.get(keyOf(thread));
    if (get(thread)) return;
    const stored = await files.read(thread);
    if (get(thread)) return;
    const pending = getPendingSend(thread);
    if (stored) {
      const { file, revision: draftRevision, ...more } = stored;
      const url = file instanceof File ? URL.createObjectURL(file) : null;
      set(thread, attachmentOf(file, url, { draftRevision, ...more }));
    } else if (pending?.media) {
      const { media, file } = pending;
      const unnamed = { name: unnamedAttachment, type: "application/octet-stream", size: 0 };
      set(thread, attachmentOf(file ?? unnamed, `/api/files/${encodeURIComponent(media)}`, { uploaded: media }));
    }
  }

  /** An empty or unreadable file has nothing that could be lost, and large ones have a list of their own. */
  const needsArchive = ({ isLarge, file, uploaded, storage }: ComposerAttachment) =>
    !isLarge && storage.state !== "changed" && (file.size > 0 || uploaded !== null);

  function release(thread: OpenThread, attachment: ComposerAttachment): void {
    if (attachment.url) URL.revokeObjectURL(attachment.url);
    set(thread, null);
  }

  /** The device did not take it, and never will from here: the composer is again as it was. */
  async function giveBack(thread: OpenThread, attachment: ComposerAttachment): Promise<void> {
    if (get(thread) !== attachment) return;
    release(thread, attachment);
    await restore(thread);
  }

  /** Other windows choose and send here, too. What one of them has sent must not go out from here as well. */
  async function follow(thread: OpenThread): Promise<void> {
    await leaving.get(keyOf(thread));
    const attachment = get(thread);
    // what only this page has, no other window can have changed
    if (attachment && (attachment.storage.state !== "saved" || !attachment.draftRevision)) return;
    const revision = (await files.revision(thread)) ?? undefined;
    if (revision === attachment?.draftRevision || (revision && gone.has(revision)) || get(thread) !== attachment)
      return;
    if (attachment) release(thread, attachment);
    await restore(thread);
  }

  return {
    get,
    restore,
    follow,

    /** Once more to the device. */
    async retry(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (attachment) await save(thread, attachment);
    },

    /** Another file that the device keeps for this conversation is about to take the place of this one. */
    async makeRoom(thread: OpenThread): Promise<void> {
      const { owner, address } = thread;
      const attachment = get(thread);
      if (!attachment) return;
      if (needsArchive(attachment)) await archive.save(owner, address.scope, address.target, attachment);
      stopSaving(attachment);
      await attachment.saved;
    },

    /** It has taken it. */
    async takeKept(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (attachment) release(thread, attachment);
      if (attachment?.draftRevision && !attachment.isLarge) await files.clear(thread, attachment.draftRevision);
      await restore(thread);
      drafts.change(thread);
      focusMessage(thread);
    },

    /** A large file was deleted. */
    removed(thread: OpenThread, revision: string): void {
      const attachment = get(thread);
      if (attachment?.draftRevision !== revision) return;
      release(thread, attachment);
      drafts.change(thread);
    },

    /** Somebody may have cleared up. */
    async retryRefused(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      const storage = attachment?.storage;
      const isWaiting = storage?.state === "refused" || (storage?.state === "failed" && storage.reason !== undefined);
      if (attachment && isWaiting) await save(thread, attachment);
    },

    /**
     * Puts a file into the composer. What stood there goes into the archive first; when that fails, it stays. Null: it is
     * not wanted any more.
     */
    async select(
      thread: OpenThread,
      { file, isLarge = false, archiveId, after }: Candidate,
      isWanted: () => boolean,
    ): Promise<ComposerAttachment | null> {
      const { owner, address } = thread;
      // a message that is refused gives its file back
      await leaving.get(keyOf(thread));
      if (!isWanted()) return null;
      const previous = get(thread);
      if (previous && needsArchive(previous)) await archive.save(owner, address.scope, address.target, previous);
      if (!isWanted() || get(thread) !== previous) return null;
      const attachment = attachmentOf(file, URL.createObjectURL(file), { isLarge, archiveId });
      if (previous) stopSaving(previous);
      if (previous?.url) URL.revokeObjectURL(previous.url);
      set(thread, attachment);
      // of two that are written, the later one must stay
      void save(thread, attachment, Promise.all([after, previous?.saved]));
      drafts.change(thread);
      focusMessage(thread);
      return attachment;
    },

    giveBack,

    async remove(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (!attachment) return;
      stopSaving(attachment);
      release(thread, attachment);
      drafts.change(thread);
      focusMessage(thread);
      const { draftRevision, saved } = attachment;
      if (!draftRevision) return;
      const cleared = saved.then(() => files.clear(thread, draftRevision));
      hold(
        thread,
        attachment,
        cleared.catch(() => app.notice("Не удалось убрать выбранное вложение; файл сохранён")),
      );
    },

    /** What the queue takes of it, as soon as the device has it. */
    async outgoing(thread: OpenThread, attachment: ComposerAttachment) {
      const { file, isLarge, uploaded, draftRevision } = attachment;
      if (!(await attachment.saved)) {
        const { storage } = attachment;
        if (storage.state === "changed") throw new Error(fileChanged);
        throw new Error(
          storage.state === "refused" ? storage.text : "Не удалось сохранить вложение. Не закрывайте экран.",
        );
      }
      // the window beside this one was faster
      if (draftRevision && draftRevision !== (await files.revision(thread)))
        throw new Error("Сообщение изменилось. Подготовьте новую отправку.");
      const bytes = !isLarge && file instanceof Blob ? file : null;
      return { media: uploaded, file: bytes, attachmentRevision: draftRevision };
    },

    /** It goes with a message. When the queue refuses that, it stands in the composer again. */
    leave(thread: OpenThread, queued: Promise<unknown>): void {
      const attachment = get(thread);
      if (!attachment) return;
      set(thread, null);
      const refused = queued.catch(() => set(thread, attachment));
      hold(thread, attachment, refused);
      queued.catch(() => follow(thread)).catch(unheard);
    },

    /** The message of an earlier version that had this file has arrived. */
    async arrived(thread: OpenThread, media: string): Promise<void> {
      const attachment = get(thread);
      if (attachment?.uploaded !== media) return;
      const { draftRevision } = attachment;
      if (draftRevision) await files.clear(thread, draftRevision);
      if (get(thread) === attachment) release(thread, attachment);
    },
  };
}

export type AttachmentSelection = ReturnType<typeof createAttachmentSelection>;
