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
import { type ComposerAttachment, type FileStorage, fieldsOf } from "./composer-attachment";
import type { ComposerFiles } from "./composer-files";
import type { ThreadDrafts } from "./thread-drafts";

export interface AttachmentSelectionOptions {
  app: App;
  /** The text beside the file gets a new revision with it: what is sent next is another message. */
  drafts: Pick<ThreadDrafts, "change">;
  device: ClaimedDevice;
  files: ComposerFiles;
  archive: AttachmentArchive;
  /**
   * The message of an earlier version of the app that may not have been sent, if its text is still in this composer.
   */
  getPendingSend: (thread: OpenThread) => Pick<LegacyOutboxSend, "media" | "file"> | null;
  /** Draws the attachment of the open conversation. */
  draw: () => void;
}

/** A file that is about to be attached. */
export interface Candidate {
  file: File;
  /** Too large to go to the server in one piece. */
  isLarge?: boolean;
  archiveId?: string;
  /** The id of the recording that this file comes from. */
  recording?: string;
  /** The file is saved only after this has settled. */
  after?: Promise<unknown>;
}

const sendNow = "На устройстве закончилось место. Файл можно отправить сразу, пока есть связь; не закрывайте экран.";

/** Keeps the one attached file of each conversation, from its selection until the queue has it. */
export function createAttachmentSelection(options: AttachmentSelectionOptions) {
  const { app, drafts, device, files, archive, getPendingSend, draw } = options;
  /** The attachments by conversation. A file that could not be saved is still here when the user comes back. */
  const selected = new Map<string, ComposerAttachment>();
  /** Files that are being sent or removed, by conversation. Until that is done, the device still has them. */
  const leaving = new Map<string, Promise<unknown>>();
  /** Revisions that were sent or removed. They are not restored, even if the device could not delete them. */
  const gone = new Set<string>();

  const keyOf = ({ owner, address }: OpenThread) => JSON.stringify([owner, address.target]);
  const get = (thread: OpenThread): ComposerAttachment | null => selected.get(keyOf(thread)) ?? null;

  function setAttachment(thread: OpenThread, attachment: ComposerAttachment | null): void {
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

  /** Returns the state of a file that could not be saved, and tells the user. */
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
    if (!isOutOfRoom(error)) return { state: "failed" };
    return { state: "failed", reason: attachment.isLarge ? messageOf(error) : sendNow };
  }

  /** Saves the file on the device under a new revision, for the first time or again. */
  async function save(thread: OpenThread, attachment: ComposerAttachment, after?: Promise<unknown>): Promise<void> {
    const { file, isLarge, archiveId, recording } = attachment;
    // by its id the copy of the recording is found, and leaves the device when this file is saved
    const revision = [recording, uuid()].filter(Boolean).join(":");
    const stopping = new AbortController();
    const stop = () => stopping.abort();
    const showStorage = (storage: FileStorage) => {
      attachment.storage = storage;
      draw();
    };
    async function writeFile(): Promise<FileStorage> {
      await after?.catch(unheard);
      if (!(file instanceof File)) throw new Error("only the server has it");
      const epoch = await claimDeviceOfPage(device, app, thread.owner);
      const storing = {
        signal: stopping.signal,
        onProgress: (bytes: number) => showStorage({ state: "saving", bytes, stop }),
      };
      const isSaved = await files.save(thread, { file, isLarge, revision, archiveId, epoch, ...storing });
      return { state: isSaved ? "saved" : "failed" };
    }
    const written = writeFile().catch((error: unknown) => storageAfter(thread, attachment, error));
    attachment.draftRevision = revision;
    attachment.saved = written.then(({ state }) => state === "saved");
    showStorage({ state: "saving", bytes: 0, stop });
    showStorage(await written);
  }

  /** Stops saving a large file that is no longer needed. */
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

  /** Puts the saved file back into an empty composer. */
  async function restore(thread: OpenThread): Promise<void> {
    await leaving.get(keyOf(thread));
    if (get(thread)) return;
    const stored = await files.read(thread);
    if (get(thread)) return;
    const pending = getPendingSend(thread);
    if (stored) {
      const { file, revision: draftRevision, ...more } = stored;
      const url = file instanceof File ? URL.createObjectURL(file) : null;
      setAttachment(thread, attachmentOf(file, url, { draftRevision, ...more }));
    } else if (pending?.media) {
      const { media, file } = pending;
      const unnamed = { name: unnamedAttachment, type: "application/octet-stream", size: 0 };
      setAttachment(
        thread,
        attachmentOf(file ?? unnamed, `/api/files/${encodeURIComponent(media)}`, { uploaded: media }),
      );
    }
  }

  /** Whether the file must be archived before it is replaced. Large files are in a list of their own already. */
  const needsArchive = ({ isLarge, file, uploaded, storage }: ComposerAttachment) =>
    !isLarge && storage.state !== "changed" && (file.size > 0 || uploaded !== null);

  const archiveFile = ({ owner, address }: OpenThread, attachment: ComposerAttachment) =>
    archive.save(owner, address.scope, address.target, attachment);

  function release(thread: OpenThread, attachment: ComposerAttachment): void {
    if (attachment.url) URL.revokeObjectURL(attachment.url);
    setAttachment(thread, null);
  }

  /** Takes out a file that could not be saved, and restores the one before it. */
  async function giveBack(thread: OpenThread, attachment: ComposerAttachment): Promise<void> {
    if (get(thread) !== attachment) return;
    release(thread, attachment);
    await restore(thread);
  }

  /** Takes over changes from other windows, so that a file that was sent there isn't sent again from here. */
  async function follow(thread: OpenThread): Promise<void> {
    await leaving.get(keyOf(thread));
    const attachment = get(thread);
    // other windows can't have changed a file that only this page has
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

    /** Tries to save the file again. */
    async retry(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (attachment) await save(thread, attachment);
    },

    /** Archives the attached file before a large file of this conversation replaces it. */
    async makeRoom(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (!attachment) return;
      if (needsArchive(attachment)) await archiveFile(thread, attachment);
      stopSaving(attachment);
      await attachment.saved;
    },

    /** Shows the large file that has been selected in place of the attached one. */
    async takeKept(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (attachment) release(thread, attachment);
      if (attachment?.draftRevision && !attachment.isLarge) {
        // another window may have chosen it after `makeRoom`
        if (needsArchive(attachment)) await archiveFile(thread, attachment);
        await files.clear(thread, attachment.draftRevision);
      }
      await restore(thread);
      drafts.change(thread);
      focusMessage(thread);
    },

    /** Removes a large file that was deleted from the device. */
    removed(thread: OpenThread, revision: string): void {
      const attachment = get(thread);
      if (attachment?.draftRevision !== revision) return;
      release(thread, attachment);
      drafts.change(thread);
    },

    /** Tries again to save a file for which there was no room; the user may have freed space. */
    async retryRefused(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      const storage = attachment?.storage;
      const isWaiting = storage?.state === "refused" || (storage?.state === "failed" && storage.reason !== undefined);
      if (attachment && isWaiting) await save(thread, attachment);
    },

    /**
     * Attaches a file. The one before it is archived first, and stays if that fails. Returns null if the file isn't
     * wanted any more.
     */
    async select(
      thread: OpenThread,
      { file, isLarge = false, after, ...more }: Candidate,
      isWanted: () => boolean,
    ): Promise<ComposerAttachment | null> {
      // if the queue refuses the message that is being sent, its file returns to the composer
      await leaving.get(keyOf(thread));
      if (!isWanted()) return null;
      let previous = get(thread);
      while (previous && needsArchive(previous)) {
        await archiveFile(thread, previous);
        if (!isWanted()) return null;
        const now = get(thread);
        if (now === previous) break;
        // another window has chosen a file meanwhile, which makes room just like the one before
        previous = now;
      }
      const attachment = attachmentOf(file, URL.createObjectURL(file), { isLarge, ...more });
      if (previous) stopSaving(previous);
      if (previous?.url) URL.revokeObjectURL(previous.url);
      setAttachment(thread, attachment);
      // saved in this order, so that the newer file is the one that remains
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

    /** Returns the fields for the queue, once the file is saved. */
    async outgoing(thread: OpenThread, attachment: ComposerAttachment) {
      const { draftRevision } = attachment;
      if (!(await attachment.saved)) {
        const { storage, isLarge, file } = attachment;
        // the page has the bytes, and a message that finds no room is sent at once
        if (storage.state === "failed" && storage.reason && !isLarge && file instanceof File)
          return fieldsOf(attachment);
        if (storage.state === "changed") throw new Error(fileChanged);
        if (storage.state === "refused") throw new Error(storage.text);
        const reason = storage.state === "failed" && storage.reason;
        throw new Error(reason || "Не удалось сохранить вложение. Не закрывайте экран.");
      }
      // another window has changed or sent the file
      if (draftRevision && draftRevision !== (await files.revision(thread)))
        throw new Error("Сообщение изменилось. Подготовьте новую отправку.");
      return fieldsOf(attachment);
    },

    /** Takes the file out of the composer because it is being sent. It returns if the queue refuses the message. */
    leave(thread: OpenThread, queued: Promise<unknown>): void {
      const attachment = get(thread);
      if (!attachment) return;
      setAttachment(thread, null);
      const refused = queued.catch(() => setAttachment(thread, attachment));
      hold(thread, attachment, refused);
      queued.catch(() => follow(thread)).catch(unheard);
    },

    /** Removes the file of a message that was sent without the queue, once it has arrived. `media`: see `uploaded`. */
    async arrived(thread: OpenThread, media: string | null): Promise<void> {
      const attachment = get(thread);
      if (attachment?.uploaded !== media) return;
      const { draftRevision } = attachment;
      if (draftRevision) await files.clear(thread, draftRevision);
      if (get(thread) === attachment) release(thread, attachment);
    },
  };
}

export type AttachmentSelection = ReturnType<typeof createAttachmentSelection>;
