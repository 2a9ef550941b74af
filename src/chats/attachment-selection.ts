import { uuid } from "../kit/ids";
import type { App } from "../shell/app";
import type { AttachmentArchive } from "../store/attachment-archive";
import type { AttachmentDraftStore } from "../store/attachment-draft";
import type { FileRecord } from "../store/kept-file";
import { focusMessage } from "./composer";
import type { ComposerAttachment } from "./composer-attachment";
import type { OpenThread } from "./open-thread";
import { claimDevice, type ThreadDevice } from "./thread-device";
import type { ThreadDrafts } from "./thread-drafts";

export interface AttachmentSelectionOptions {
  app: App;
  /** The text beside the file gets a new revision with it: what is sent next is another message. */
  drafts: Pick<ThreadDrafts, "change">;
  device: ThreadDevice;
  files: AttachmentDraftStore;
  archive: AttachmentArchive;
  /** Shows what stands in the composer of the open conversation. */
  draw: () => void;
}

/** What becomes a composer's attachment. */
export interface Candidate {
  file: File;
  archiveId?: string;
  /** Nothing is written before this has ended. */
  after?: Promise<unknown>;
}

/** The one file in the composer of each conversation: from its choice, over the device, to its message. */
export function createAttachmentSelection(options: AttachmentSelectionOptions) {
  const { app, drafts, device, files, archive, draw } = options;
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

  /** Writes it to the device under a new revision, also once more. */
  async function save(thread: OpenThread, attachment: ComposerAttachment, after?: Promise<unknown>): Promise<void> {
    const { owner, address } = thread;
    const { file, archiveId } = attachment;
    const revision = uuid();
    async function write(): Promise<boolean> {
      await after?.catch(() => undefined);
      if (!(file instanceof Blob)) throw new Error("only the server has it");
      const epoch = await claimDevice(device, app, owner);
      return (await files.save(owner, address.scope, address.target, file, revision, epoch, archiveId)) !== null;
    }
    attachment.draftRevision = revision;
    attachment.storage = "saving";
    attachment.saved = write().catch(() => {
      app.notice("Вложение пока не сохранено на устройстве. Не закрывайте экран.");
      return false;
    });
    draw();
    attachment.storage = (await attachment.saved) ? "saved" : "failed";
    draw();
  }

  const attachmentOf = (
    file: File | FileRecord,
    url: string,
    more: Partial<ComposerAttachment>,
  ): ComposerAttachment => ({
    file,
    url,
    uploaded: null,
    storage: "saved",
    saved: Promise.resolve(true),
    ...more,
  });

  /** Shows what the device keeps for this composer, if there is nothing in it yet. */
  async function restore(thread: OpenThread): Promise<void> {
    const { owner, address, draft, pendingSend } = thread;
    await leaving.get(keyOf(thread));
    if (get(thread)) return;
    const stored = await files.read(owner, address.scope, address.target);
    if (get(thread)) return;
    if (stored) {
      const { file, uploaded, archiveId, revision: draftRevision } = stored;
      set(thread, attachmentOf(file, URL.createObjectURL(file), { uploaded, archiveId, draftRevision }));
    } else if (pendingSend?.status === "pending" && pendingSend.media && pendingSend.revision === draft.revision) {
      const { media, file } = pendingSend;
      const unnamed = { name: "Вложение", type: "application/octet-stream", size: 0 };
      set(thread, attachmentOf(file ?? unnamed, `/api/files/${encodeURIComponent(media)}`, { uploaded: media }));
    }
  }

  function release(thread: OpenThread, attachment: ComposerAttachment): void {
    URL.revokeObjectURL(attachment.url);
    set(thread, null);
  }

  /** Other windows choose and send here, too. What one of them has sent must not go out from here as well. */
  async function follow(thread: OpenThread): Promise<void> {
    const { owner, address } = thread;
    await leaving.get(keyOf(thread));
    const attachment = get(thread);
    // what only this page has, no other window can have changed
    if (attachment && (attachment.storage !== "saved" || !attachment.draftRevision)) return;
    const revision = (await files.revision(owner, address.scope, address.target)) ?? undefined;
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

    /**
     * Puts a file into the composer. What stood there goes into the archive first; when that fails, it stays. Null: it is
     * not wanted any more.
     */
    async select(
      thread: OpenThread,
      { file, archiveId, after }: Candidate,
      isWanted: () => boolean,
    ): Promise<ComposerAttachment | null> {
      const { owner, address } = thread;
      // a message that is refused gives its file back
      await leaving.get(keyOf(thread));
      if (!isWanted()) return null;
      const previous = get(thread);
      // an empty file has nothing that could be lost
      if (previous?.file.size || previous?.uploaded) await archive.save(owner, address.scope, address.target, previous);
      if (!isWanted() || get(thread) !== previous) return null;
      const attachment = attachmentOf(file, URL.createObjectURL(file), { archiveId });
      if (previous) URL.revokeObjectURL(previous.url);
      set(thread, attachment);
      void save(thread, attachment, after);
      drafts.change(thread);
      focusMessage(thread);
      return attachment;
    },

    /** The device did not take it, and something else keeps it: the composer is again as it was. */
    async giveBack(thread: OpenThread, attachment: ComposerAttachment): Promise<void> {
      if (get(thread) !== attachment) return;
      release(thread, attachment);
      await restore(thread);
    },

    async remove(thread: OpenThread): Promise<void> {
      const attachment = get(thread);
      if (!attachment) return;
      const { owner, address } = thread;
      release(thread, attachment);
      drafts.change(thread);
      focusMessage(thread);
      const { draftRevision, saved } = attachment;
      if (!draftRevision) return;
      const cleared = saved.then(() => files.clear(owner, address.scope, address.target, draftRevision));
      hold(
        thread,
        attachment,
        cleared.catch(() => app.notice("Не удалось убрать выбранное вложение; файл сохранён")),
      );
    },

    /** What the queue takes of it, as soon as the device has it. */
    async outgoing({ owner, address }: OpenThread, { file, uploaded, draftRevision, saved }: ComposerAttachment) {
      if (!(await saved)) throw new Error("Не удалось сохранить вложение. Не закрывайте экран.");
      // the window beside this one was faster
      if (draftRevision && draftRevision !== (await files.revision(owner, address.scope, address.target)))
        throw new Error("Сообщение изменилось. Подготовьте новую отправку.");
      return { media: uploaded, file: file instanceof Blob ? file : null, attachmentRevision: draftRevision };
    },

    /** It goes with a message. When the queue refuses that, it stands in the composer again. */
    leave(thread: OpenThread, queued: Promise<unknown>): void {
      const attachment = get(thread);
      if (!attachment) return;
      set(thread, null);
      const refused = queued.catch(() => set(thread, attachment));
      hold(thread, attachment, refused);
      queued.catch(() => follow(thread)).catch(() => undefined);
    },

    /** The message of an earlier version that had this file has arrived. */
    async arrived(thread: OpenThread, media: string): Promise<void> {
      const attachment = get(thread);
      if (attachment?.uploaded !== media) return;
      const { owner, address } = thread;
      const { draftRevision } = attachment;
      if (draftRevision) await files.clear(owner, address.scope, address.target, draftRevision);
      if (get(thread) === attachment) release(thread, attachment);
    },
  };
}

export type AttachmentSelection = ReturnType<typeof createAttachmentSelection>;
