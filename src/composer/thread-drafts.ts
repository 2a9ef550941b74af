import type { App } from "../app/app";
import type { OpenThread, ThreadDraft } from "../chats/open-thread";
import { orElse } from "../kit/faults";
import { uuid } from "../kit/ids";
import { messageOf } from "../kit/records";
import type { InboxRow } from "../model/chat-records";
import type { LegacyOutboxSend } from "../outbox/message-outbox";
import type * as draftStore from "../store/draft-store";
import { DraftConflictError, type TextDraftView } from "../store/draft-store";
import { createDraftServerCopy } from "./draft-server-copy";

export type ThreadDraftStore = Pick<typeof draftStore, "readDraft" | "readNewerDraft" | "saveDraft" | "sentDraft">;

export interface ThreadDraftsOptions {
  app: App;
  drafts: ThreadDraftStore;
  getRow: (thread: OpenThread) => InboxRow | undefined;
}

/** What leaves the composer with a message. */
export type SentDraft = Pick<ThreadDraft, "text" | "revision" | "reply" | "saved" | "conflict">;

/** The frame round the screens fits the field to its text whenever somebody enters it. */
export const fitField = (field: HTMLElement): boolean => field.dispatchEvent(new Event("focusin", { bubbles: true }));

/** What is being written: on the device with every keystroke, on the server after a pause. */
export function createThreadDrafts({ app, drafts, getRow }: ThreadDraftsOptions) {
  const serverCopy = createDraftServerCopy(app);

  function showVersions(thread: OpenThread, hasNewCopy = false): void {
    const { draft, pane } = thread;
    const strip = pane.querySelector<HTMLElement>(".draft-versions-strip");
    if (strip) strip.hidden = draft.copies === 0;
    thread.part("draftVersions").textContent = hasNewCopy
      ? "Версии черновика · есть отдельная копия"
      : "Версии черновика";
  }

  /** The text as it stands in the field and in the chat list. */
  function showText(thread: OpenThread): void {
    const { text } = thread.draft;
    const row = getRow(thread);
    if (row) row.draft = text;
    if (!thread.isOpen()) return;
    const field = thread.part<HTMLTextAreaElement>("messageInput");
    field.value = text;
    fitField(field);
  }

  function take({ draft }: OpenThread, { body, revision, replyTo, conflicts }: TextDraftView): void {
    draft.text = body;
    draft.revision = revision;
    draft.reply = replyTo ? { id: replyTo } : null;
    draft.conflict = false;
    draft.copies = conflicts.length;
  }

  async function save(thread: OpenThread): Promise<boolean> {
    const { owner, address, draft } = thread;
    const { text, revision, reply } = draft;
    // until the queue has a message, the device keeps its text here
    await draft.leaving;
    try {
      const { scope, target } = address;
      const saved = await drafts.saveDraft(owner, scope, target, text, revision ?? "", undefined, reply?.id ?? null);
      if (draft.conflict && draft.revision === revision) {
        draft.conflict = false;
        draft.copies = saved.conflicts.length;
        if (thread.isOpen()) showVersions(thread);
      }
      return true;
    } catch (error) {
      const isCopied = error instanceof DraftConflictError;
      // said once: from now on every keystroke goes into the copy
      const isKnown = isCopied && draft.conflict;
      if (isCopied && draft.revision === revision) {
        draft.conflict = true;
        draft.copies = Math.max(1, draft.copies);
        if (thread.isOpen()) showVersions(thread, true);
      }
      if (!isKnown) app.notice(messageOf(error, "Не удалось сохранить черновик"));
      return isCopied;
    }
  }

  /** The text or the answered message has changed: a new revision, on the device at once. */
  function change(thread: OpenThread): void {
    const { draft } = thread;
    const row = getRow(thread);
    if (row) row.draft = draft.text;
    draft.revision = uuid();
    draft.saved = save(thread);
  }

  function type(thread: OpenThread, text: string): void {
    thread.draft.text = text;
    change(thread);
    serverCopy.renew(thread);
  }

  /** Another version goes on from here. */
  function show(thread: OpenThread, version: TextDraftView): void {
    take(thread, version);
    showText(thread);
    showVersions(thread);
  }

  return {
    showVersions,
    change,
    show,
    type,

    /** The text that the device keeps, else the server's. What was sent already is not shown again. */
    async restore(thread: OpenThread, row: InboxRow, sent: LegacyOutboxSend | null): Promise<void> {
      const { owner, address } = thread;
      const { scope, target } = address;
      let saved = await drafts.readDraft(owner, scope, target);
      if (saved && sent?.status === "acknowledged" && sent.revision === saved.revision) {
        await drafts.sentDraft(owner, scope, target, saved.revision);
        saved = await drafts.readDraft(owner, scope, target);
      }
      if (!saved) return;
      // another text on the server is another device's, and stays there
      if (saved.body !== row.draft) thread.draft.copied = null;
      take(thread, saved);
      row.draft = saved.body;
    },

    /**
     * Other windows write here, too. A text that nobody has touched in this one follows theirs: what was sent there must not
     * be written on here. Answers whether anything changed.
     */
    async follow(thread: OpenThread): Promise<boolean> {
      const { owner, address, draft } = thread;
      // where the other text has gone, this one is the draft again
      if (draft.conflict) draft.saved = save(thread);
      const { revision } = draft;
      const isUntouched = () => thread.isOpen() && draft.revision === revision && !draft.conflict;
      if (!(await draft.saved) || !isUntouched()) return false;
      const newer = await drafts.readNewerDraft(owner, address.scope, address.target, isUntouched);
      if (!newer) return false;
      if (newer.body === draft.text && newer.replyTo === (draft.reply?.id ?? null)) {
        // the same text with another file: sent from both windows, it must be one message
        take(thread, newer);
        showVersions(thread);
        return false;
      }
      serverCopy.stop(thread);
      show(thread, newer);
      // the other window sees to the server's copy
      draft.copied = newer.body ? "" : null;
      return true;
    },

    /** The text is on its way, and the next one begins. `queued` resolves when the message is safe. */
    clear(thread: OpenThread, queued: Promise<unknown> = Promise.resolve()): SentDraft {
      const { draft } = thread;
      const { text, revision, reply, saved, conflict } = draft;
      const isTaken = queued.then(() => true, orElse(false));
      draft.leaving = isTaken;
      draft.saved = isTaken;
      draft.text = "";
      draft.reply = null;
      draft.revision = uuid();
      draft.conflict = false;
      // what the server has is the other window's text
      if (conflict) serverCopy.stop(thread);
      else serverCopy.remove(thread, revision);
      showText(thread);
      return { text, revision, reply, saved, conflict };
    },

    /** The message was refused: it stands in the field again, before what was written since. */
    putBack(thread: OpenThread, sent: SentDraft): void {
      const { draft } = thread;
      const { text } = draft;
      draft.reply ??= sent.reply;
      if (text) type(thread, `${sent.text}\n${text}`);
      else {
        // under its old revision, by which the queue would know it again
        Object.assign(draft, sent);
        serverCopy.renew(thread);
      }
      showText(thread);
    },
  };
}

export type ThreadDrafts = ReturnType<typeof createThreadDrafts>;
