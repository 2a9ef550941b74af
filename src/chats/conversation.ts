import { fill } from "../kit/html";
import { during } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import { createTickets } from "../kit/ticket";
import { createMessageOutbox, type MessageOutbox } from "../outbox/message-outbox";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { App } from "../shell/app";
import type { ChatAddress } from "../store/chat-address";
import * as draftStore from "../store/draft-store";
import * as offlineStore from "../store/offline-store";
import type { ChatMessage, InboxRow } from "./chat-records";
import { chatScreen } from "./chat-screen";
import { createComposer } from "./composer";
import { savePositionBeforeLeave } from "./demo-position-departure";
import { createDraftVersionsChoice } from "./draft-versions-choice";
import type { MessageChange } from "./message-changes";
import { createMessageJump } from "./message-jump";
import { createMessageReplies } from "./message-replies";
import { createMessageSending, type MessageSendingOptions, type ThreadDevice } from "./message-sending";
import { createOpenThread, type OpenThread } from "./open-thread";
import { createPageFollowUp, type PageFollowUpOptions } from "./page-follow-up";
import { createPendingSends } from "./pending-send";
import { createThreadChanges } from "./thread-changes";
import { createThreadDrafts, type ThreadDraftStore } from "./thread-drafts";
import { createThreadDrawing, type ThreadDrawingOptions } from "./thread-drawing";
import { createThreadRefresh } from "./thread-refresh";
import { watchScrolling } from "./thread-scrolling";
import { createThreadSearch } from "./thread-search";
import { createThreadViewStore, type ThreadViewStore } from "./thread-view-store";
import { createThreadWindow } from "./thread-window";

export interface ConversationOptions
  extends Pick<MessageSendingOptions, "enqueue" | "syncQueue">,
    Pick<PageFollowUpOptions, "receipts" | "reconcile" | "renderChatList">,
    Pick<ThreadDrawingOptions, "queuedControls" | "queuedMedia"> {
  app: App;
  /** Of overlapping departures only the newest goes on; each saves the reading place first. */
  depart: () => Promise<boolean>;
  saveScreen: () => void;
  rememberNavigationHistory: () => void;
  /** False sends the user to his profile first. */
  needProfile: () => boolean;
  /** The messages of this conversation that wait on the device. */
  readQueued: (thread: OpenThread, messages: readonly ChatMessage[]) => Promise<QueuedMessageRow[]>;
  /** Takes out of the composer what is on its way already. */
  clearQueuedDrafts: (owner: string, address: ChatAddress) => Promise<void>;
  outbox?: MessageOutbox;
  bookmarks?: ThreadViewStore;
  device?: ThreadDevice;
  drafts?: ThreadDraftStore;
}

/** The open conversation: opened, read, written in and left. One for the page. */
export function createConversation(options: ConversationOptions) {
  const { app, depart, saveScreen, rememberNavigationHistory, needProfile, readQueued, renderChatList } = options;
  const {
    outbox = createMessageOutbox(),
    bookmarks = createThreadViewStore(),
    device = offlineStore,
    drafts: stored = draftStore,
  } = options;
  const { state } = app;
  const starts = createTickets(() => JSON.stringify([app.getOwner(), state.route, state.chat]));
  let opened: OpenThread | null = null;

  const currentChat = (): InboxRow | undefined => state.chats.find((row) => row.id === state.chat);
  const getRow = ({ address }: OpenThread) => state.chats.find((row) => row.id === address.target);

  const drafts = createThreadDrafts({ app, drafts: stored, getRow });
  const replies = createMessageReplies({ app, drafts });
  const draw = createThreadDrawing({ ...options, drawReply: replies.draw });
  const pendingSends = createPendingSends({ app, outbox, device, drafts, sentDraft: stored.sentDraft });
  const threadWindow = createThreadWindow({ app, bookmarks, draw });
  const follow = createPageFollowUp({
    ...options,
    getRow,
    refreshQueued,
    followDraft,
    reconcilePendingSend: pendingSends.reconcile,
  });
  const history = createThreadRefresh({
    app,
    window: threadWindow,
    draw,
    follow,
    onOlderPage: async ({ owner }, page) => {
      await options.reconcile(owner, page.localHistoryPath).catch(() => undefined);
    },
  });
  const makeChange = createThreadChanges({ draw, refresh: history.refresh });
  const search = createThreadSearch({ app, draw, history, flushThreadPosition });
  const jump = createMessageJump({ app, search, history });
  const send = createMessageSending({
    ...options,
    device,
    drafts,
    draw,
    showPendingSend: pendingSends.show,
    refreshQueued,
    async showNewest(thread) {
      await search.leave(thread);
      if (thread.isOpen()) threadWindow.showNewest(thread);
    },
  });

  const bindComposer = createComposer({ app, drafts, send });
  const chooseVersion = createDraftVersionsChoice(app, drafts, replies.draw);

  async function refreshQueued(thread: OpenThread): Promise<void> {
    const number = ++thread.queuedReads;
    // without the device store the conversation can still be read
    const rows = await readQueued(thread, state.messages).catch(() => thread.queued);
    if (!thread.isOpen() || number !== thread.queuedReads || sameData(rows, thread.queued)) return;
    thread.queued = rows;
    draw(thread);
  }

  /** Stores the place where somebody reads; nobody waits long for it. */
  async function flushThreadPosition(): Promise<true> {
    const session = opened?.session ?? null;
    await savePositionBeforeLeave(session, {
      onFailure() {
        if (document.visibilityState === "visible" && session === opened?.session)
          app.notice("Не удалось сохранить место чтения. Возврат доступен; переписка и черновики не удаляются.");
      },
    });
    return true;
  }

  function closeConversation(): void {
    opened?.session?.stop();
    opened?.life.end();
    opened = null;
    state.messages = [];
  }

  async function leaveConversation(): Promise<void> {
    if (!(await depart())) return;
    closeConversation();
    document.querySelector(".messenger")?.classList.remove("open");
    await app.route("chats", { openList: true });
  }

  async function followDraft(thread: OpenThread): Promise<void> {
    // without the device store there is nothing to follow
    if (await drafts.follow(thread).catch(() => false)) replies.draw(thread);
  }

  function bind(thread: OpenThread): void {
    thread.part("chatBack").onclick = leaveConversation;
    thread.part("draftVersions").onclick = () => chooseVersion(thread);
    thread.part("loadOlder").onclick = () => history.loadOlder(thread);
    thread.part("loadNewer").onclick = () => threadWindow.move(thread, "after");
    thread.part("latestMessages").onclick = () => threadWindow.showNewest(thread);
    search.bind(thread);
    watchScrolling(thread, () => threadWindow.showButtons(thread));
    bindComposer(thread);
    thread.life.listen(window, "focus", () => followDraft(thread));
  }

  async function openChat(id: string): Promise<void> {
    if (!(await depart())) return;
    closeConversation();
    state.chat = id;
    saveScreen();
    if (state.route !== "chats") return app.route("chats");
    rememberNavigationHistory();
    const pane = document.querySelector<HTMLElement>("#chatSpace");
    // the chat list is still on its way and opens the conversation itself
    if (!pane) return;
    const row = currentChat();
    const owner = app.getOwner();
    if (!row || !owner) {
      state.chat = null;
      saveScreen();
      // the conversation that stood here is closed: nobody shall write into it
      return pane.querySelector("#sendForm") ? app.route("chats", { openList: true }) : undefined;
    }
    const thread = createOpenThread(app, owner, row, pane);
    opened = thread;
    // what is typed into the old conversation now would be lost
    pane.inert = true;
    try {
      await options.clearQueuedDrafts(owner, thread.address).catch(() => undefined);
      await drafts.restore(thread, row, await pendingSends.read(thread));
    } catch {
      if (thread.isOpen()) app.notice("Локальное сохранение временно недоступно");
    }
    if (!thread.isOpen()) return;
    pane.closest(".messenger")?.classList.add("open");
    pane.dataset.theme = row.theme || "mint";
    fill(pane, chatScreen(row, owner, thread.draft.text));
    pane.inert = false;
    drafts.showVersions(thread);
    replies.draw(thread);
    bind(thread);
    renderChatList();
    const isShown = () => Promise.all([pendingSends.show(thread), refreshQueued(thread), loadFirst(thread)]);
    await during(thread.life, isShown);
    options.syncQueue();
  }

  async function loadFirst(thread: OpenThread): Promise<void> {
    try {
      await history.refresh(thread);
    } catch {
      if (thread.isOpen()) thread.part("syncStatus").textContent = "Без связи · сообщения сохранены на устройстве";
    }
  }

  return {
    currentChat,
    openChat,
    closeConversation,
    flushThreadPosition,

    /** True when the text in the composer is safe on this device. */
    draftSaved: async () => (await opened?.draft.saved) ?? true,

    /** Where the open conversation is; null when none is on the screen. */
    openAddress: (): ChatAddress | null => (opened?.isOpen() ? opened.address : null),

    /** What is on the screen says nothing of how far somebody has read. */
    isSearching: (): boolean => opened !== null && (opened.search !== "" || opened.session?.canAcknowledge() === false),

    async refreshMessages(): Promise<void> {
      if (opened) await history.refresh(opened);
    },
    /** Shows what is being done to a message. Fails as `save` fails; then the message is again as it was. */
    async changeMessage(id: string, change: MessageChange, save: () => Promise<unknown>): Promise<void> {
      if (opened) await makeChange(opened, id, change, save);
    },
    async refreshQueuedMessages(): Promise<void> {
      if (opened?.isOpen()) await refreshQueued(opened);
    },
    drawMessages(): void {
      if (opened?.isOpen()) draw(opened);
    },
    beginMessageReply(message: ChatMessage | undefined): void {
      if (opened) replies.begin(opened, message);
    },
    async jumpToReplyOriginal(id: string): Promise<void> {
      if (opened) await jump(opened, id);
    },

    /** Opens the personal chat with somebody; makes it when there is none. */
    async startChat(peer: string, context = "", listing: string | null = null): Promise<void> {
      if (!needProfile()) return;
      const ticket = starts.take();
      const reply = await app.api("chats", { peer, context, listing });
      if (!isRecord(reply) || typeof reply.id !== "string") throw new Error("Не удалось загрузить данные");
      // somebody who did not wait for it is reading something else
      if (!ticket.isCurrent()) return;
      state.chat = reply.id;
      await app.route("chats");
    },
  };
}

export type Conversation = ReturnType<typeof createConversation>;
