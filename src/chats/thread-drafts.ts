import { uuid } from "../kit/ids";
import { messageOf } from "../kit/records";
import type { LegacyOutboxSend } from "../outbox/message-outbox";
import type { App } from "../shell/app";
import type * as draftStore from "../store/draft-store";
import { DraftConflictError, type TextDraftView } from "../store/draft-store";
import type { InboxRow } from "./chat-records";
import type { OpenThread } from "./open-thread";

export type ThreadDraftStore = Pick<typeof draftStore, "readDraft" | "readNewerDraft" | "saveDraft" | "sentDraft">;

export interface ThreadDraftsOptions {
  app: App;
  drafts: ThreadDraftStore;
  getRow: (thread: OpenThread) => InboxRow | undefined;
  serverCopyMs?: number;
}

/** The frame round the screens fits the field to its text whenever somebody enters it. */
export const fitField = (field: HTMLElement): boolean => field.dispatchEvent(new Event("focusin", { bubbles: true }));

/** What is being written: on the device with every keystroke, on the server after a pause. */
export function createThreadDrafts({ app, drafts, getRow, serverCopyMs = 600 }: ThreadDraftsOptions) {
  function showVersions(thread: OpenThread, hasNewCopy = false): void {
    const { draft, pane } = thread;
    const strip = pane.querySelector<HTMLElement>(".draft-versions-strip");
    if (strip) strip.hidden = draft.copies === 0;
    thread.part("draftVersions").textContent = hasNewCopy
      ? "Версии черновика · есть отдельная копия"
      : "Версии черновика";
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

  async function copyToServer(thread: OpenThread, revision: string): Promise<void> {
    const { owner, address, draft } = thread;
    const isCurrent = () => draft.revision === revision && app.getOwner() === owner;
    if (!(await draft.saved) || draft.conflict || !isCurrent()) return;
    const { text } = draft;
    draft.copied = revision;
    try {
      await app.api("chat-options", { ...address, action: "draft", value: text, revision }, owner);
      if (!text && isCurrent()) draft.copied = null;
    } catch {
      if (text && isCurrent()) app.notice("Черновик сохранён на устройстве. Синхронизация после подключения.");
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
    const { draft } = thread;
    draft.text = text;
    change(thread);
    const revision = draft.revision ?? "";
    clearTimeout(draft.serverCopy);
    draft.serverCopy = setTimeout(copyToServer, serverCopyMs, thread, revision);
  }

  /** Another version goes on from here. */
  function show(thread: OpenThread, version: TextDraftView): void {
    const row = getRow(thread);
    if (row) row.draft = version.body;
    take(thread, version);
    const field = thread.part<HTMLTextAreaElement>("messageInput");
    field.value = version.body;
    fitField(field);
    showVersions(thread);
  }

  return {
    showVersions,
    change,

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
      const { revision } = draft;
      const isUntouched = () => thread.isOpen() && draft.revision === revision && !draft.conflict;
      if (!(await draft.saved) || !isUntouched()) return false;
      const newer = await drafts.readNewerDraft(owner, address.scope, address.target, isUntouched);
      if (!newer || (newer.body === draft.text && newer.replyTo === (draft.reply?.id ?? null))) return false;
      clearTimeout(draft.serverCopy);
      show(thread, newer);
      // the other window sees to the server's copy
      draft.copied = newer.body ? "" : null;
      return true;
    },

    show,
    type,

    /** A text was sent while somebody wrote on behind it: what he has added begins the next one. */
    goOn(thread: OpenThread, sent: string): void {
      const { text } = thread.draft;
      if (!thread.isOpen() || !text.startsWith(sent)) return;
      const field = thread.part<HTMLTextAreaElement>("messageInput");
      // the caret stays where it is in the words
      field.setRangeText("", 0, sent.length, "preserve");
      fitField(field);
      type(thread, text.slice(sent.length));
    },

    /** The text is on its way: the next one begins. */
    clear(thread: OpenThread): void {
      const { draft } = thread;
      clearTimeout(draft.serverCopy);
      const isServerBehind = draft.copied !== null && draft.copied !== draft.revision;
      draft.text = "";
      draft.revision = uuid();
      // a message takes only its own text off the server: the beginning of it would come back as a draft
      if (isServerBehind) copyToServer(thread, draft.revision);
      const row = getRow(thread);
      if (row) row.draft = "";
      if (!thread.isOpen()) return;
      const field = thread.part<HTMLTextAreaElement>("messageInput");
      field.value = "";
      fitField(field);
    },
  };
}

export type ThreadDrafts = ReturnType<typeof createThreadDrafts>;
