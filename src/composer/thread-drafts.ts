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

/** The draft of a conversation. Each change gets a new revision. */
export interface ThreadDraft {
  text: string;
  revision: string | null;
  /** Whether the current revision could be saved on the device. */
  saved: Promise<boolean>;
  /** Settles when the queue has stored the text that was sent before this one, or has refused it. */
  leaving: Promise<unknown>;
  /** Whether another window has a newer text. This one is then saved as a copy, and not sent to the server. */
  conflict: boolean;
  /** The number of copies that conflicts between windows have left. */
  copies: number;
  /** The message that is being answered. */
  reply: { id: string } | null;
}

/** The draft of a message that is being sent, to restore it if the queue refuses the message. */
export type SentDraft = Pick<ThreadDraft, "text" | "revision" | "reply" | "saved" | "conflict">;

/** Adapts the height of the field to its text, which the page does whenever the field gets the focus. */
export const fitField = (field: HTMLElement): boolean => field.dispatchEvent(new Event("focusin", { bubbles: true }));

/** Saves drafts: on the device with every keystroke, on the server after a pause. */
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

  /** Shows the draft in the message field and in the chat list. */
  function showText(thread: OpenThread): void {
    const { text } = draftOf(thread);
    const row = getRow(thread);
    if (row) row.draft = text;
    if (!thread.isOpen()) return;
    const field = thread.part<HTMLTextAreaElement>("messageInput");
    field.value = text;
    fitField(field);
  }

  function takeVersion(thread: OpenThread, { body, revision, replyTo, conflicts }: TextDraftView): void {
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
    // the saved draft is the only copy of a message that is being sent, until the queue has stored it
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
      // told only once, since every further keystroke goes into the copy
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

  /** Gives the changed draft a new revision, and saves it on the device. */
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

  /** Continues with another version of the draft. */
  function showVersion(thread: OpenThread, version: TextDraftView): void {
    takeVersion(thread, version);
    showText(thread);
    showVersions(thread);
  }

  return {
    showVersions,
    change,
    showVersion,
    type,

    /** The current draft. Only the functions of this module change it. */
    get: (thread: OpenThread): Readonly<ThreadDraft> => draftOf(thread),

    /**
     * Reads the draft from the device; without one, the server's remains. A text that was already sent is not restored.
     */
    async restore(thread: OpenThread, row: InboxRow, sent: LegacyOutboxSend | null): Promise<void> {
      const { owner, address } = thread;
      const { scope, target } = address;
      let saved = await drafts.readDraft(owner, scope, target);
      if (saved && sent?.status === "acknowledged" && sent.revision === saved.revision) {
        await drafts.sentDraft(owner, scope, target, saved.revision);
        saved = await drafts.readDraft(owner, scope, target);
      }
      if (!saved) return;
      // a different text on the server belongs to another device, and is not removed when this one is sent
      if (saved.body !== row.draft) serverCopy.assume(thread, false);
      takeVersion(thread, saved);
      row.draft = saved.body;
    },

    /**
     * Takes over the draft of another window, unless the text was changed in this one. Otherwise a text that was sent
     * there would remain here. Returns whether anything changed.
     */
    async follow(thread: OpenThread): Promise<boolean> {
      const { owner, address } = thread;
      const draft = draftOf(thread);
      // saving again ends the conflict if the other text is gone
      if (draft.conflict) draft.saved = save(thread);
      const { revision } = draft;
      const isUntouched = () => thread.isOpen() && draft.revision === revision && !draft.conflict;
      if (!(await draft.saved) || !isUntouched()) return false;
      const newer = await drafts.readNewerDraft(owner, address.scope, address.target, isUntouched);
      if (!newer) return false;
      if (newer.body === draft.text && newer.replyTo === (draft.reply?.id ?? null)) {
        // only the file has changed; with the same revision in both windows, the message can't be sent twice
        takeVersion(thread, newer);
        showVersions(thread);
        return false;
      }
      serverCopy.stop(thread);
      showVersion(thread, newer);
      // the other window updates the copy on the server
      serverCopy.assume(thread, newer.body !== "");
      return true;
    },

    /** Sets the message that is being answered; null for none. */
    answer(thread: OpenThread, reply: { id: string } | null): void {
      const draft = draftOf(thread);
      draft.reply = reply;
      draft.text = thread.part<HTMLTextAreaElement>("messageInput").value;
      change(thread);
    },

    /** Updates the number of copies. */
    keepCopies(thread: OpenThread, count: number): void {
      draftOf(thread).copies = count;
      showVersions(thread);
    },

    /** Prepares the text for sending. An unchanged text keeps its revision, by which the queue recognises a repeat. */
    toSend(thread: OpenThread, text: string): { revision: string; reply: { id: string } | null } {
      const draft = draftOf(thread);
      const revision = draft.text === text && draft.revision ? draft.revision : uuid();
      draft.revision = revision;
      draft.text = text;
      return { revision, reply: draft.reply };
    },

    /**
     * Begins an empty draft, because the text is being sent. `queued` resolves when the queue has stored the message.
     */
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
      // the copy on the server is the text of the other window, and stays
      if (conflict) serverCopy.stop(thread);
      else serverCopy.remove(thread, revision);
      showText(thread);
      return { text, revision, reply, saved, conflict };
    },

    /** Puts the text of a refused message back into the field, before the text that was written since. */
    putBack(thread: OpenThread, sent: SentDraft): void {
      const draft = draftOf(thread);
      const { text } = draft;
      draft.reply ??= sent.reply;
      if (text) type(thread, `${sent.text}\n${text}`);
      else {
        // keeps the old revision, by which the queue recognises a repeat
        Object.assign(draft, sent);
        serverCopy.renew(thread);
      }
      showText(thread);
    },
  };
}

export type ThreadDrafts = ReturnType<typeof createThreadDrafts>;
