import type { ApiCallOptions, App } from "../app/app";
import { type DemoFavoriteChats, demoFavoriteChats } from "../chats/demo-favorite-chats";
import { ownRow } from "../chats/own-row";
import { announce } from "../kit/announce";
import { changesSince } from "../kit/answer-difference";
import { orElse, unheard } from "../kit/faults";
import { type InboxRow, isInboxRow } from "../model/chat-records";
import { goesOnFrom } from "../model/draft-revision";
import { isWaiting, type QueuedMessage } from "../outbox/queued-message";

/**
 * The server keeps a draft until its message arrives, and a slow answer may tell of it even later. A text that has left
 * this device is none any more.
 */
function withoutSentDrafts(rows: readonly InboxRow[], queue: readonly QueuedMessage[]): InboxRow[] {
  const isSent = ({ id, draft = "", draft_revision }: InboxRow) =>
    queue.some((message) => {
      const isLater = draft_revision && goesOnFrom(message.revision, draft_revision);
      return message.target === id && (isLater || (isWaiting(message) && message.body.trim() === draft.trim()));
    });
  return rows.map((row) => (row.draft && isSent(row) ? { ...row, draft: "" } : row));
}

export interface InboxRowsOptions {
  /** The messages that this device hasn't seen in their conversation yet. */
  readQueue: (owner: string) => Promise<QueuedMessage[]>;
  favorites?: DemoFavoriteChats;
}

/** The rows of the chat list in `state`, as the server last gave them to this account. */
export function createInboxRows(
  { api, state, getOwner }: App,
  { readQueue, favorites = demoFavoriteChats }: InboxRowsOptions,
) {
  let loadedFor: string | null = null;
  let asked = 0;
  let shown = 0;
  /** The last reply. The same object again means that nothing has changed. */
  let latest: unknown;
  /** The rows of the last reply as the server sent them. Those on the screen are changed in place. */
  let answered: readonly InboxRow[] = [];
  let hasDrafts = false;

  /** Tells what has changed: listeners play sounds for it, or take notifications back. */
  async function tellNews(owner: string, before: readonly InboxRow[], fresh: readonly InboxRow[]): Promise<void> {
    const { findChangedRows } = await import("./changed-rows");
    const news = findChangedRows(before, fresh);
    if (owner === getOwner() && news.after.length > 0) announce(window, "quilba-inbox-changed", news);
  }

  return {
    /** The rows on the screen are this account's own. */
    isLoaded: () => loadedFor !== null && loadedFor === getOwner(),

    /** The server has changed these fields of a row. */
    change(id: string, fields: Partial<InboxRow>): void {
      const row = ownRow(state.chats, id);
      if (row) Object.assign(row, fields);
      // an answer that is still on its way may not know the change yet: it won't be shown
      shown = ++asked;
    },

    /** Makes the next answer show what was marked in another window. */
    followMarks(): void {
      favorites.expire();
      latest = undefined;
    },

    /** Answers false when the account changed meanwhile. While nothing is new, `state.chats` stays the same list. */
    async load(options?: ApiCallOptions): Promise<boolean> {
      const owner = getOwner();
      const number = ++asked;
      const [reply] = await Promise.all([api("inbox", undefined, owner, options), owner && favorites.prepare(owner)]);
      if (!owner || owner !== getOwner()) return false;
      // a later request was answered already: this reply may not know the conversation that was just begun
      if (number < shown && loadedFor === owner) return true;
      if (!Array.isArray(reply)) throw new Error("Не удалось загрузить данные");
      shown = number;
      if (reply === latest && loadedFor === owner) return true;
      // of a list that has grown from the last one only the new rows need a look
      const news = changesSince(answered, reply);
      const fresh = news.fresh.filter(isInboxRow);
      const after: readonly InboxRow[] = fresh.length === news.fresh.length ? reply : reply.filter(isInboxRow);
      const mayHaveDrafts = (hasDrafts && news.fresh !== reply) || fresh.some((row) => row.draft);
      const queue = mayHaveDrafts ? await readQueue(owner).catch(orElse([])) : [];
      if (owner !== getOwner()) return false;
      // a newer answer was faster
      if (number < shown) return true;
      latest = reply;
      // the list is drawn first
      if (loadedFor === owner) setTimeout(() => tellNews(owner, news.stale, fresh).catch(unheard));
      answered = after;
      hasDrafts = mayHaveDrafts;
      const rows = favorites.apply(owner, queue.length > 0 ? withoutSentDrafts(after, queue) : [...after]);
      // the open conversation keeps its row, and what is being written in it is newer than the server's copy
      const open = loadedFor === owner ? ownRow(state.chats, state.chat) : undefined;
      const place = open ? rows.findIndex((row) => row.id === open.id) : -1;
      if (open && place >= 0) {
        const { draft } = open;
        rows[place] = Object.assign(open, rows[place], { draft, server_draft: rows[place]?.draft });
      }
      state.chats = rows;
      if (loadedFor !== owner) announce(window, "quilba-inbox-loaded");
      loadedFor = owner;
      return true;
    },
  };
}
