import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { orElse, unheard } from "../kit/faults";
import { isId, uuid } from "../kit/ids";
import { isOutOfRoom, messageOf } from "../kit/records";
import type { InboxRow } from "../model/chat-records";
import { copiedRevision, goesOnFrom, lastChange } from "../model/draft-revision";
import { entrust } from "../outbox/entrusted-texts";
import type { LegacyOutboxSend } from "../outbox/message-outbox";
import type * as draftStore from "../store/draft-store";
import { DraftConflictError, type TextDraftView } from "../store/draft-store";
import { createDraftWriters, type WritersDevice } from "../store/draft-writers";
import { createDraftServerCopy } from "./draft-server-copy";

export type ThreadDraftStore = Pick<typeof draftStore, "readDraft" | "readNewerDraft" | "saveDraft" | "sentDraft">;

export interface ThreadDraftsOptions {
  app: App;
  drafts: ThreadDraftStore;
  device: WritersDevice;
  getRow: (thread: OpenThread) => InboxRow | undefined;
  /** The conversation on the screen. */
  getOpened: () => OpenThread | null;
}

/** The draft of a conversation. Each change gets a new revision. */
export interface ThreadDraft {
  text: string;
  revision: string | null;
  /** The id under which this revision goes out as a message, at every press. */
  id: string;
  /** Whether the current revision could be saved on the device. */
  saved: Promise<boolean>;
  /** The revision of this text that the device was last known to have. */
  stored: string | null;
  /** Newer revisions that are being written to the device. */
  writing: readonly string[];
  /** The texts that were sent before this one, by revision, until the queue has stored or refused them. */
  leaving: Map<string, Promise<unknown>>;
  /** Whether another window has a newer text. This one is then saved as a copy, and not sent to the server. */
  conflict: boolean;
  /** Whether the device had no room for the last change, which the user knows. */
  isFull: boolean;
  /** The number of copies that conflicts between windows have left. */
  copies: number;
  /** The message that is being answered. */
  reply: { id: string } | null;
}

/** The draft of a message that is being sent, to restore it if the queue refuses the message. */
export type SentDraft = Pick<ThreadDraft, "text" | "revision" | "id" | "reply" | "saved" | "conflict">;

/** Adapts the height of the field to its text, which the page does whenever the field gets the focus. */
export const fitField = (field: HTMLElement): boolean => field.dispatchEvent(new Event("focusin", { bubbles: true }));

interface ServerDraft {
  text: string;
  revision: string;
}

/** Null in a list that an earlier release has saved. The row of an open conversation shows what stands in the field. */
function serverDraft(row: InboxRow | undefined): ServerDraft | null {
  const { draft = "", server_draft = draft, draft_revision } = row ?? {};
  return draft_revision === undefined ? null : { text: server_draft, revision: draft_revision };
}

function showInRow(row: InboxRow | undefined, draft: string): void {
  if (row) Object.assign(row, { draft, server_draft: row.server_draft ?? row.draft });
}

/** Whether another device has gone on from this text. */
const isReplaced = ({ text, revision }: Pick<ThreadDraft, "text" | "revision">, there: ServerDraft): boolean =>
  revision !== null &&
  goesOnFrom(there.revision, revision) &&
  (text !== there.text || (text !== "" && !goesOnFrom(revision, there.revision)));

/** Whether the device lacks something of the draft: it had no room, is still writing, or the queue is. */
const isOnlyHere = ({ isFull, writing, leaving }: ThreadDraft): boolean =>
  isFull || writing.length > 0 || leaving.size > 0;

/** Saves drafts: on the device with every keystroke, on the server after a pause. */
export function createThreadDrafts({ app, drafts, device, getRow, getOpened }: ThreadDraftsOptions) {
  const writers = createDraftWriters({ store: device });
  /** The draft of the last opening, by conversation. */
  const last = new Map<string, ThreadDraft>();
  const draftOf = byOpening(({ owner, address, atOpening }): ThreadDraft => {
    const key = JSON.stringify([owner, address.target]);
    const known = last.get(key);
    // a text that fails to leave comes back to where its writer is by then
    if (known && isOnlyHere(known)) return known;
    const draft: ThreadDraft = {
      text: atOpening.draft ?? "",
      revision: null,
      id: uuid(),
      saved: Promise.resolve(true),
      stored: null,
      writing: [],
      leaving: new Map(),
      conflict: false,
      isFull: false,
      copies: 0,
      reply: null,
    };
    last.set(key, draft);
    return draft;
  });
  const serverCopy = createDraftServerCopy({ app, getDraft: draftOf });

  /** Makes the text a new one, or the copy of another device's. */
  function revise(thread: OpenThread, copied?: string): void {
    const draft = draftOf(thread);
    draft.revision = copied || writers.next(thread.owner, draft.revision);
    draft.id = uuid();
  }

  function showVersions(thread: OpenThread, hasNewCopy = false): void {
    const strip = thread.pane.querySelector<HTMLElement>(".draft-versions-strip");
    if (strip) strip.hidden = draftOf(thread).copies === 0;
    thread.part("draftVersions").textContent = hasNewCopy
      ? "Версии черновика · есть отдельная копия"
      : "Версии черновика";
  }

  /** The opening in which the draft is on the screen: its writer may have left the conversation and come back. */
  function shownOpening(thread: OpenThread): OpenThread {
    const opened = getOpened();
    return opened && draftOf(opened) === draftOf(thread) ? opened : thread;
  }

  /** Shows the draft in the message field and in the chat list. */
  function showText(thread: OpenThread): void {
    const { text } = draftOf(thread);
    showInRow(getRow(thread), text);
    const shown = shownOpening(thread);
    if (!shown.isOpen()) return;
    const field = shown.part<HTMLTextAreaElement>("messageInput");
    field.value = text;
    fitField(field);
  }

  function takeVersion(thread: OpenThread, { body, revision, id, replyTo, conflicts }: TextDraftView): void {
    const draft = draftOf(thread);
    draft.text = body;
    draft.revision = revision;
    // a text of an earlier release may have been sent already
    draft.id = [id, lastChange(revision)].find(isId) ?? uuid();
    draft.stored = revision;
    draft.writing = [];
    draft.reply = replyTo ? { id: replyTo } : null;
    draft.conflict = false;
    draft.isFull = false;
    draft.copies = conflicts.length;
  }

  async function save(thread: OpenThread): Promise<boolean> {
    const { owner, address } = thread;
    const draft = draftOf(thread);
    const { text, revision, id, reply } = draft;
    // a text that is being sent stays beside this one: until the queue has it, there is no other copy
    const leaving = new Set(draft.leaving.keys());
    draft.writing = [...draft.writing, revision ?? ""];
    const settle = () => {
      const index = draft.writing.indexOf(revision ?? "");
      // the text may have been sent meanwhile
      if (index < 0) return;
      draft.stored = revision;
      draft.writing = draft.writing.slice(index + 1);
    };
    try {
      const { scope, target } = address;
      const place = [owner, scope, target] as const;
      const saved = await drafts.saveDraft(...place, text, revision ?? "", undefined, reply?.id ?? null, leaving, id);
      settle();
      draft.isFull = false;
      if (draft.conflict && draft.revision === revision) {
        draft.conflict = false;
        draft.copies = saved.conflicts.length;
        if (thread.isOpen()) showVersions(thread);
      }
      return true;
    } catch (error) {
      const isCopied = error instanceof DraftConflictError;
      if (isCopied) settle();
      // told only once, not at every further keystroke
      const isKnown = isCopied ? draft.conflict : isOutOfRoom(error) && draft.isFull;
      draft.isFull = isOutOfRoom(error);
      if (isCopied && draft.revision === revision) {
        draft.conflict = true;
        draft.copies = Math.max(1, draft.copies);
        if (thread.isOpen()) showVersions(thread, true);
      }
      if (!isKnown) app.notice(messageOf(error, "Не удалось сохранить черновик"));
      return isCopied;
    }
  }

  /** Saves the draft, and answers when the texts that are leaving are safe, too. */
  async function saveAll(thread: OpenThread): Promise<boolean> {
    const sent = [...draftOf(thread).leaving.values()];
    const isSaved = await save(thread);
    await Promise.all(sent);
    return isSaved;
  }

  /** The revisions of this text that the device may have as its draft. */
  const revisionsOf = ({ stored, writing }: ThreadDraft): string[] =>
    [stored, ...writing].filter((one) => one !== null);

  /** Gives the changed draft a new revision, and saves it on the device. */
  function change(thread: OpenThread): void {
    const draft = draftOf(thread);
    showInRow(getRow(thread), draft.text);
    revise(thread);
    draft.saved = saveAll(thread);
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

  /** Reads the draft from the device, without a text that was already sent. */
  async function takeStored(thread: OpenThread, sent: LegacyOutboxSend | null): Promise<void> {
    const { owner, address } = thread;
    const { scope, target } = address;
    let saved = await drafts.readDraft(owner, scope, target);
    if (saved && sent?.status === "acknowledged" && sent.revision === saved.revision) {
      await drafts.sentDraft(owner, scope, target, saved.revision);
      saved = await drafts.readDraft(owner, scope, target);
    }
    if (saved) takeVersion(thread, saved);
  }

  /**
   * Continues with what only this page has. The draft of another window replaces a text only if that is empty or saved.
   * Answers false when there is nothing.
   */
  async function takeUnstored(thread: OpenThread): Promise<boolean> {
    const { owner, address } = thread;
    const draft = draftOf(thread);
    if (!isOnlyHere(draft)) return false;
    const isSafe = () => (!draft.text && !draft.reply) || draft.stored === draft.revision;
    const newer = await drafts.readNewerDraft(owner, address.scope, address.target, isSafe);
    if (newer) takeVersion(thread, newer);
    else if (!isSafe()) draft.saved = saveAll(thread);
    return true;
  }

  /** Continues with what another device has made of the text. */
  function takeCopy(thread: OpenThread, { text, revision }: ServerDraft): void {
    const { owner, address } = thread;
    const draft = draftOf(thread);
    const replaced = draft.revision;
    serverCopy.stop(thread);
    draft.text = text;
    revise(thread, copiedRevision(revision));
    if (text) {
      draft.saved = save(thread);
      return;
    }
    draft.reply = null;
    draft.stored = null;
    draft.writing = [];
    if (!replaced) return;
    const cleared = drafts.sentDraft(owner, address.scope, address.target, replaced);
    draft.saved = cleared.then(() => true, orElse(false));
  }

  /** Takes over the draft of another window, unless the text was changed in this one. */
  async function followWindows(thread: OpenThread): Promise<boolean> {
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
    // the other window updates the copy on the server
    serverCopy.stop(thread);
    showVersion(thread, newer);
    return true;
  }

  /** The same with another device. An empty field stays empty until the conversation is opened again. */
  function followDevices(thread: OpenThread): boolean {
    const draft = draftOf(thread);
    const there = serverDraft(getRow(thread));
    if (!there || !thread.isOpen() || !draft.text || draft.conflict || !isReplaced(draft, there)) return false;
    takeCopy(thread, there);
    showText(thread);
    return true;
  }

  return {
    showVersions,
    change,
    showVersion,
    type,

    /** The current draft. Only the functions of this module change it. */
    get: (thread: OpenThread): Readonly<ThreadDraft> => draftOf(thread),

    /** Resolves when this window may write drafts of the account. */
    prepare: (owner: string): Promise<void> => writers.prepare(owner).catch(unheard),

    /** Finds the draft of the conversation. The server's remains when another device has gone on from that of this one. */
    async restore(thread: OpenThread, row: InboxRow, sent: LegacyOutboxSend | null): Promise<void> {
      if (!(await takeUnstored(thread))) await takeStored(thread, sent);
      const draft = draftOf(thread);
      const there = serverDraft(thread.atOpening);
      if (there) {
        const isNewest = draft.revision !== null && goesOnFrom(draft.revision, there.revision);
        // the revisions of earlier releases don't say what a text goes on from
        const isLonger = there.text !== "" && draft.text.startsWith(there.text);
        const isEmpty = draft.revision === null || (!draft.text && !draft.reply);
        const isFree = isEmpty && there.text !== "" && !isNewest;
        if (isFree || isReplaced(draft, there)) takeCopy(thread, there);
        // the server hasn't heard of the last change
        else if ((isNewest || isLonger) && draft.text !== there.text) serverCopy.renew(thread);
      }
      showInRow(row, draft.text);
    },

    /**
     * Takes over what was done to the text in another window or on another device, unless it was changed here.
     * Otherwise a text that was sent there would remain here. Returns whether anything changed.
     */
    async follow(thread: OpenThread): Promise<boolean> {
      serverCopy.repeat();
      return (await followWindows(thread)) || followDevices(thread);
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
    toSend(thread: OpenThread, text: string) {
      const draft = draftOf(thread);
      if (draft.text !== text || !draft.revision) revise(thread);
      draft.text = text;
      const { revision, id, reply } = draft;
      return { revision: revision ?? "", id, earlier: revisionsOf(draft).filter((one) => one !== revision), reply };
    },

    /**
     * Begins an empty draft, because the text is being sent. `queued` resolves when the queue has stored the message.
     */
    clear(thread: OpenThread, queued: Promise<unknown> = Promise.resolve()): SentDraft {
      const draft = draftOf(thread);
      const { text, revision, id, reply, saved, conflict } = draft;
      const isTaken = queued.then(() => true, orElse(false));
      if (revision) {
        draft.leaving.set(revision, isTaken);
        isTaken.finally(() => draft.leaving.delete(revision)).catch(unheard);
      }
      draft.saved = isTaken;
      draft.stored = null;
      draft.writing = [];
      draft.text = "";
      draft.reply = null;
      revise(thread);
      draft.conflict = false;
      // the message removes the copy on the server
      serverCopy.stop(thread);
      showText(thread);
      return { text, revision, id, reply, saved, conflict };
    },

    /** Gives the worker what the device doesn't have yet, because the page is going. */
    entrust(thread: OpenThread): void {
      const { owner, address } = thread;
      const draft = draftOf(thread);
      const { text: body, revision, id, reply, saved } = draft;
      if (draft.writing.length === 0 || !revision) return;
      const text = { owner, ...address, body, revision, id, replyTo: reply?.id ?? null };
      entrust({ ...text, isDraft: true, earlier: revisionsOf(draft) }, saved);
    },

    /**
     * Puts the text of a refused message back into the field, before the text that was written since. Returns the opening
     * in which it stands now.
     */
    putBack(left: OpenThread, sent: SentDraft): OpenThread {
      const thread = shownOpening(left);
      const draft = draftOf(thread);
      const { owner, address } = thread;
      const { text } = draft;
      draft.reply ??= sent.reply;
      if (text) {
        type(thread, `${sent.text}\n${text}`);
        // the version that waited beside the newer text is part of it now
        const forget = () => drafts.sentDraft(owner, address.scope, address.target, sent.revision ?? "");
        draft.saved.then((isSaved) => (isSaved ? forget() : null)).catch(unheard);
      } else {
        // keeps the old revision, by which the queue recognises a repeat
        Object.assign(draft, sent);
        draft.saved = saveAll(thread);
        serverCopy.renew(thread);
      }
      showText(thread);
      return thread;
    },
  };
}

export type ThreadDrafts = ReturnType<typeof createThreadDrafts>;
