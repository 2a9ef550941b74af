import type { App } from "../app/app";
import type { ButtonActions } from "../app/button-actions";
import { chatRowView, isSameChatRow, renderInboxRow } from "../chats/chat-row";
import { type InboxFilter, inboxFilters, orderInbox } from "../chats/inbox-order";
import { startOfWeek } from "../chats/inbox-when";
import { unheard } from "../kit/faults";
import { elementOf, fill } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { messageOf, statusOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { InboxRow } from "../model/chat-records";
import type { GroupInvitations } from "./group-invitations";
import { createInboxMenu } from "./inbox-menu";
import { createInboxRows } from "./inbox-rows";
import { emptyList, emptyPane, inboxFoot, inboxScreen } from "./inbox-screen";
import { createInboxSearchField } from "./inbox-search-field";
import { createUnreadBadge, type UnreadBadgeOptions } from "./unread-badge";
import type { WaitingChatsOptions } from "./waiting-chats";

export interface ChatListOptions {
  app: App;
  main: HTMLElement;
  /** Brings the conversation of `state` back to the screen. */
  openChat: (id: string) => Promise<void>;
  /** False sends the user to his profile first. */
  needProfile: (wish: () => Promise<void>) => boolean;
  /** Brings the open conversation up to date with each poll. */
  refreshMessages: () => Promise<void>;
  hasScreen: (route: string) => boolean;
  readQueue: WaitingChatsOptions["readQueue"];
  getMissedCalls?: UnreadBadgeOptions["getMissedCalls"];
  lastCalls: {
    /** Reads what the device knows of them. */
    prepare: () => Promise<void>;
    /** Gives the rows the time of the last call, where that was later. */
    withCalls: (rows: InboxRow[]) => InboxRow[];
  };
  updateUnreadBadge?: (rows: readonly InboxRow[]) => Promise<void>;
  now?: () => number;
}

/** Rows drawn at first, and with every approach to the end of them: a long list costs what somebody has seen of it. */
const rowsAtOnce = 60;
const nearEndPx = 2500;
/** The list is drawn anew this often even without news, because days and mutes end. */
const redrawMs = 30_000;

/** The screen "chats": the list, which a poll keeps fresh, and beside it the open conversation. One for the page. */
export function createChatList(options: ChatListOptions) {
  const { app, main, openChat, refreshMessages, hasScreen, getMissedCalls, lastCalls, now = serverNow } = options;
  const { state } = app;
  const updateUnreadBadge = options.updateUnreadBadge ?? createUnreadBadge({ getOwner: app.getOwner, getMissedCalls });
  const openRow = (id: string) => app.press({ chat: id });
  const rows = createInboxRows(app, options);
  /** Their code comes behind the list. */
  let invitations: GroupInvitations | undefined;
  let waitingChats: (() => Promise<void>) | undefined;
  const menu = createInboxMenu({ app, openChat: openRow, changeRow });
  const search = createInboxSearchField({ ...options, openChat: openRow, drawRows });
  let inboxFilter: InboxFilter = "all";
  let rowLimit = rowsAtOnce;
  let rowCount = 0;
  let drawnAt = 0;

  async function showWaitingChats(): Promise<void> {
    const { createWaitingChats } = await import("./waiting-chats");
    waitingChats ??= createWaitingChats(options);
    await waitingChats();
  }

  function renderChatList(): void {
    drawnAt = now();
    // the app's icon can wait until the list is drawn, and so can a look into the queue
    setTimeout(() => {
      void updateUnreadBadge(state.chats);
      showWaitingChats().catch(unheard);
      invitations?.draw();
    });
    drawRows();
  }

  /** Draws the rows that the filter or the search chooses. */
  function drawRows(): void {
    const list = main.querySelector("#inboxList");
    if (!list) return;
    const moment = { now: now(), weekStart: startOfWeek(now()), selected: state.chat };
    const rows = orderInbox(lastCalls.withCalls(state.chats), inboxFilter);
    const found = search.draw(list, { rows, filter: inboxFilter, moment, limit: rowLimit });
    rowCount = found ?? rows.length;
    if (found !== null) return;
    // the list ends where it ended: for each new row above, to take one away below would cost as much again
    const last = list.lastElementChild?.getAttribute("data-chat");
    const end = rows.findIndex(({ id }) => id === last) + 1;
    const count = end > rowLimit + rowsAtOnce ? rowLimit : Math.max(end, rowLimit);
    const views = rows.slice(0, count).map((row) => chatRowView(row, moment));
    if (views.length > 0) patchList(list, views, "data-chat", (view) => view.id, renderInboxRow, isSameChatRow);
    else if (!list.querySelector(".empty")) fill(list, emptyList(state.chats.length === 0 && hasScreen("people")));
  }

  function drawFurther({ currentTarget: inbox }: Event): void {
    const list = main.querySelector("#inboxList");
    if (!(inbox instanceof HTMLElement) || !list || rowLimit >= rowCount) return;
    if (list.getBoundingClientRect().bottom - inbox.getBoundingClientRect().bottom > nearEndPx) return;
    rowLimit += rowsAtOnce;
    drawRows();
  }

  function markFilter(): void {
    for (const button of main.querySelectorAll<HTMLElement>("[data-inbox-filter]")) {
      const isActive = button.dataset.inboxFilter === inboxFilter;
      button.classList.toggle("active", isActive);
      button.setAttribute("aria-pressed", String(isActive));
    }
  }

  /** Shows the list as it was left: the same rows at the same height. */
  function showScreen(): void {
    const messenger = main.querySelector(".messenger");
    const canFindPeople = hasScreen("people");
    if (!messenger) {
      rowLimit = rowsAtOnce;
      fill(main, inboxScreen(state.me?.profile ?? null, canFindPeople));
      main.querySelector(".inbox")?.addEventListener("scroll", drawFurther, { passive: true });
    } else if (!state.chat) {
      messenger.classList.remove("open");
      messenger.querySelector("#chatSpace")?.replaceWith(elementOf(emptyPane(canFindPeople)));
    }
    const foot = main.querySelector(".inbox-foot");
    if (foot) foot.textContent = inboxFoot(state.me?.profile ?? null);
    markFilter();
    invitations?.draw();
    renderChatList();
    search.enter();
  }

  async function reloadRows(): Promise<void> {
    if ((await rows.load()) && state.route === "chats") renderChatList();
  }

  /** Shows a change of a conversation that the server has made for this account. */
  function changeRow(id: string, fields: Partial<InboxRow>): void {
    rows.change(id, fields);
    // browsers allow sounds only after a press, and somebody has just pressed to hear this conversation again
    if (fields.mute_until === 0) void window.quilbaSounds?.unlock();
    renderChatList();
  }

  async function loadInvitations(): Promise<void> {
    const { createGroupInvitations } = await import("./group-invitations");
    invitations ??= createGroupInvitations(app, reloadRows);
    invitations.draw();
    await invitations.load();
  }

  async function chats(): Promise<void> {
    const ticket = app.takeTicket();
    const isKnown = rows.isLoaded() && (!state.chat || state.chats.some((row) => row.id === state.chat));
    if (!rows.isLoaded()) invitations?.forget();
    // a conversation that was begun a moment ago is in no copy of this device
    await Promise.all([isKnown || rows.load({ serverFirst: rows.isLoaded() }), lastCalls.prepare()]);
    if (!ticket.isCurrent()) return;
    showScreen();
    loadInvitations().catch(unheard);
    // a new account begins with its profile
    if (state.me?.profile) import("../media/permission-offer").then((code) => code.offerMediaPermissions(), unheard);
    // the list is there already: a failure of its refresh is the next poll's business
    if (isKnown) reloadRows().catch(unheard);
    if (state.chat) await openChat(state.chat);
  }

  /** One step of the poll. */
  async function pollInbox(): Promise<void> {
    if (document.hidden || state.busy || !app.getOwner()) return;
    state.busy = true;
    const before = state.chats;
    const isFirst = !rows.isLoaded();
    try {
      if (!(await rows.load())) return;
      // the screen stands there without rows and offers another try
      if (isFirst && state.route === "chats") main.querySelector<HTMLElement>("#retry")?.click();
      if (state.chats !== before || Math.abs(now() - drawnAt) >= redrawMs) renderChatList();
      if (state.route === "chats" && state.chat) await refreshMessages();
    } catch (error) {
      const status = document.querySelector("#syncStatus");
      // 409: another window has changed the account, and the connection itself works
      const text = statusOf(error) === 409 ? messageOf(error) : "Связь прервана. Повторим подключение.";
      if (status) status.textContent = text;
    } finally {
      state.busy = false;
    }
  }

  const actions: ButtonActions = {
    inboxFilter(value) {
      inboxFilter = inboxFilters.find((filter) => filter === value) ?? "all";
      rowLimit = rowsAtOnce;
      main.querySelector(".inbox")?.scrollTo(0, 0);
      markFilter();
      renderChatList();
    },
    starredList: menu.showFavorites,
    ...search.actions,
    inviteId: (id) => invitations?.ask(id),
    inviteAnswer: (answer, button) => invitations?.answer(answer, button),
  };

  return {
    ...menu,
    chats,
    renderChatList,
    changeRow,
    followMarks: rows.followMarks,
    loadRows: rows.load,
    /** To be called with each answer of the server: somebody may have invited this person to a group. */
    followInvitations: (mark: string | null) => void invitations?.follow(mark),
    showWaitingChats,
    pollInbox,
    updateUnreadBadge,
    actions,
  };
}

export type ChatList = ReturnType<typeof createChatList>;
