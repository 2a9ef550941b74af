import type { App } from "../app/app";
import type { RecordingCopies } from "../composer/recovered-recordings";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage, InboxRow, ThreadPage } from "../model/chat-records";
import type { LegacyOutboxSend } from "../outbox/message-outbox";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import { createPlainHistory, type PlainHistory } from "../thread/plain-history";
import type { PendingChange } from "../thread/thread-changes";
import type { ThreadHistorySession } from "../thread/thread-history-session";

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
  serverCopy?: ReturnType<typeof setTimeout>;
  /** The revision of this text that the server has; "" when that is not known, null when it has none of it. */
  copied: string | null;
}

/** One opening of one conversation. What it started ends with it, and nothing of it reaches the next one. */
export interface OpenThread {
  readonly owner: string;
  readonly address: ChatAddress;
  /** The other member of a personal chat. */
  readonly peer: string | null;
  /** As the chat list names it. */
  readonly chatName: string;
  /** Its composer belongs to somebody else. */
  isReadOnly: boolean;
  readonly life: Lifetime;
  /** The element that the conversation is drawn into. */
  readonly pane: HTMLElement;
  readonly draft: ThreadDraft;
  /** Files sent from here, by message: they are shown from where they are, and not fetched back. */
  readonly files: Map<string, string>;
  readonly recovered: RecordingCopies;
  /** Still the conversation on the screen, for the same account. */
  isOpen(): boolean;
  /** A part of the history is shown, whatever lies between: words, a day, the starred messages. */
  isSearching(): boolean;
  /** An element of the screen by its id. */
  part<Kind extends HTMLElement = HTMLElement>(id: string): Kind;
  search: string;
  starredOnly: boolean;
  /** Holds the page around the reading place; none during a search and with plain pages. */
  session: ThreadHistorySession | null;
  /** The message to begin with when the next session opens; null: where reading stopped. */
  wanted: string | null;
  /** The session looks for news. */
  polling: Promise<unknown> | null;
  /** The server gives no pages around a place: plain ones until the next opening. */
  plainOnly: boolean;
  plain: PlainHistory;
  page: ThreadPage | null;
  /** What the history has given. `messages` of the page's state are these, with the changes made here. */
  loaded: ChatMessage[];
  changes: readonly PendingChange[];
  /** When the newest message was written that has been in view, here or on another device. */
  seenUntil: number;
  /** What an earlier version of the app may not have sent; nothing writes new ones. */
  pendingSend: LegacyOutboxSend | null;
  /** Messages that wait on this device. */
  queued: QueuedMessageRow[];
  /** Messages that the queue is just taking. */
  leaving: readonly QueuedMessageRow[];
  queuedReads: number;
  /** The messages that the last refresh has left, and how many refreshes have found them so. */
  followed: { messages: readonly ChatMessage[] | null; quietly: number };
  /** Refreshes overlap: one that finishes after a newer one was shown is dropped. */
  refreshes: { started: number; applied: number };
}

export function createOpenThread(app: App, owner: string, row: InboxRow, pane: HTMLElement): OpenThread {
  const address = { scope: row.scope, target: row.id };
  const life = createLifetime();
  const thread: OpenThread = {
    owner,
    address,
    peer: (row.scope === "chat" && row.peer) || null,
    chatName: row.name,
    isReadOnly: false,
    life,
    pane,
    draft: {
      text: row.draft ?? "",
      revision: null,
      saved: Promise.resolve(true),
      leaving: Promise.resolve(),
      conflict: false,
      copies: 0,
      reply: null,
      copied: row.draft ? "" : null,
    },
    files: new Map(),
    recovered: { voice: null, video: null },
    isOpen: () =>
      !life.ended &&
      pane.isConnected &&
      app.getOwner() === owner &&
      app.state.route === "chats" &&
      app.state.chat === address.target,
    isSearching: () => thread.search !== "" || thread.starredOnly,
    part<Kind extends HTMLElement>(id: string) {
      const element = pane.querySelector<Kind>(`#${id}`);
      if (!element) throw new Error(`no ${id} in the conversation`);
      return element;
    },
    search: "",
    starredOnly: false,
    session: null,
    wanted: null,
    polling: null,
    plainOnly: false,
    plain: createPlainHistory({ search: "", starredOnly: false }),
    page: null,
    loaded: [],
    changes: [],
    seenUntil: row.read_at ?? 0,
    pendingSend: null,
    queued: [],
    leaving: [],
    queuedReads: 0,
    followed: { messages: null, quietly: 0 },
    refreshes: { started: 0, applied: 0 },
  };
  return thread;
}
