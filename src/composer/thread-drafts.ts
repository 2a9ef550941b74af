import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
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

/** What somebody is writing in a conversation. Each change has a revision of its own. */
export interface ThreadDraft {
  text: string;
  revision: string | null;
  /** False when the device did not take the current revision. */
  saved: Promise<boolean>;
  /** The queue takes what was written before. */
  leaving: Promise<unknown>;
  /** Another window has a newer text: this one lives on as a copy and is not sent to the server. */
  conflict: boolean;
  /** Copies of the text that other windows have left. */
  copies: number;
  /** The message that is being answered. */
  reply: { id: string } | null;
}

/** What leaves the composer with a message. */
export type SentDraft = Pick<ThreadDraft, "text" | "revision" | "reply" | "saved" | "conflict">;

/** The frame round the screens fits the field to its text whenever somebody enters it. */
export const fitField = (field: HTMLElement): boolean => field.dispatchEvent(new Event("focusin", { bubbles: true }));

/** What is being written: on the device with every keystroke, on the server after a pause. */
export function createThreadDrafts({ app, drafts, getRow }: ThreadDraftsOptions) {
  const draftOf = byOpening(
    ({ atOpening }): ThreadDraft => ({
      text: atOpening.draft ?? "",
      revision: null,
      saved: Promise.resolve(true),
      leaving: Promise.resolve(),
      conflict: false,
      copies: 0,
      reply: null,
    }),
  );
  const serverCopy = createDraftServerCopy({ app, getDraft: draftOf });

  function showVersions(thread: OpenThread, hasNewCopy = false): void {
    const strip = thread.pane.querySelector<HTMLElement>(".draft-versions-strip");
    if (strip) strip.hidden = draftOf(thread).copies === 0;
    thread.part("draftVersions").textContent = hasNewCopy
      ? "Версии черновика · есть отдельная копия"
      : "Версии черновика";
  }

  /** The text as it stands in the field and in the chat list. */
  function showText(thread: OpenThread): void {
    const { text } = draftOf(thread);
    const row = getRow(thread);
    if (row) row.draft = text;
    if (!thread.isOpen()) return;
    const field = thread.part<HTMLTextAreaElement>("messageInput");
    field.value = text;
    fitField(field);
  }

  function take(thread: OpenThread, { body, revision, replyTo, conflicts }: TextDraftView): void {
    const draft = draftOf(thread);
    draft.text = body;
    draft.revision = revision;
    draft.reply = replyTo ? { id: replyTo } : null;
    draft.conflict = false;
    draft.copies = conflicts.length;
  }

  async function save(thread: OpenThread): Promise<boolean> {
    const { owner, address } = thread;
    const draft = draftOf(thread);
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
    const draft = draftOf(thread);
    const row = getRow(thread);
    if (row) row.draft = draft.text;
    draft.revision = uuid();
    draft.saved = save(thread);
  }

  function type(thread: OpenThread, text: string): void {
    draftOf(thread).text = text;
    change(thread);
    serverCopy.renew(thread);
  }

  /** Another version goes on from here. */
  function showVersion(thread: OpenThread, version: TextDraftView): void {
    take(thread, version);
    showText(thread);
    showVersions(thread);
  }

  return {
    showVersions,
    change,
    showVersion,
    type,

    /** What is being written now. It changes only through the functions beside this one. */
    get: (thread: OpenThread): Readonly<ThreadDraft> => draftOf(thread),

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
      if (saved.body !== row.draft) serverCopy.assume(thread, false);
      take(thread, saved);
      row.draft = saved.body;
    },

    /**
     * Other windows write here, too. A text that nobody has touched in this one follows theirs: what was sent there must not
     * be written on here. Answers whether anything changed.
     */
    async follow(thread: OpenThread): Promise<boolean> {
      const { owner, address } = thread;
      const draft = draftOf(thread);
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
      showVersion(thread, newer);
      // the other window sees to the server's copy
      serverCopy.assume(thread, newer.body !== "");
      return true;
    },

    /** Another message is answered with it, or none any more. */
    answer(thread: OpenThread, reply: { id: string } | null): void {
      const draft = draftOf(thread);
      draft.reply = reply;
      draft.text = thread.part<HTMLTextAreaElement>("messageInput").value;
      change(thread);
    },

    /** So many copies of the text are left. */
    keepCopies(thread: OpenThread, count: number): void {
      draftOf(thread).copies = count;
      showVersions(thread);
    },

    /** The text as it is being sent, with the revision by which the queue knows it again. */
    toSend(thread: OpenThread, text: string): { revision: string; reply: { id: string } | null } {
      const draft = draftOf(thread);
      const revision = draft.text === text && draft.revision ? draft.revision : uuid();
      draft.revision = revision;
      draft.text = text;
      return { revision, reply: draft.reply };
    },

    /** The text is on its way, and the next one begins. `queued` resolves when the message is safe. */
    clear(thread: OpenThread, queued: Promise<unknown> = Promise.resolve()): SentDraft {
      const draft = draftOf(thread);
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
      const draft = draftOf(thread);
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
