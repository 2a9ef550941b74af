/*
 * Runs the chat list in a browser page against a fake server. `createList` builds it from the
 * variables that `beforeEach` resets: `inbox` and `replies` answer its requests, `waiting` is the
 * queue of outgoing messages, `time` its clock, and `copy` and `savedCalls` are what the device
 * has kept. A test changes these, calls `chats` to draw the list or `pollInbox` to ask again, and
 * reads the rows back through `names` and `find`. What goes on in the background after such a call
 * is waited for by polling.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import type { State } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { bindButtonActions } from "../app/button-actions";
import { createLastCalls } from "../calls/last-calls";
import { ownRow } from "../chats/own-row";
import type { InboxRow } from "../model/chat-records";
import { queuedMessage } from "../outbox/outbox-testing";
import type { QueuedMessage } from "../outbox/queued-message";
import { createChatList } from "./chat-list";
import { createUnreadBadge } from "./unread-badge";

const now = new Date(2025, 11, 18, 14, 40).getTime(); // a Thursday
const day = 86_400_000;

/**
 * The default time lies one second before `now`, so such a row shows 14:39, and rows with equal
 * times leave the order to the server.
 */
const row = (id: string, more: Partial<InboxRow> = {}): InboxRow => ({
  id,
  scope: "chat",
  peer: `peer-${id}`,
  name: id,
  unread: 0,
  updated: now - 1000,
  ...more,
});

let main: HTMLElement;
let inbox: InboxRow[];
let state: State;
let badges: number[];
let waiting: QueuedMessage[];
/** The copy of the list that the device answers with on a slow line. */
let copy: InboxRow[] | null;
/** The device's copy of the last calls. */
let savedCalls: { items: { peer: string; created: number }[] } | null;
let time: number;
let replies: Record<string, (body: unknown) => unknown>;
const openChat = vi.fn(async () => undefined);
const refreshMessages = vi.fn(async () => undefined);

function createList() {
  const app = testApp({
    state,
    // On a slow line the device's copy answers an inbox request, unless the caller insists on the
    // server with `serverFirst`. A path without an entry in `replies` gives undefined.
    api: async (path, body, _, options) =>
      path === "inbox" && copy && !options?.serverFirst ? copy : replies[path]?.(body),
    modal(_title, body) {
      const dialog = document.createElement("dialog");
      dialog.innerHTML = body.text;
      main.append(dialog);
      dialog.show();
      return dialog;
    },
  });
  // a number that comes late belongs to the test that drew the list
  const shown = badges;
  const updateUnreadBadge = createUnreadBadge({
    getOwner: app.getOwner,
    getMissedCalls: () => ({ owner: "me", unread: 1 }),
    show: async (count) => {
      shown.push(count);
    },
  });
  const { api, getOwner } = app;
  const store = { loadSnapshot: async () => savedCalls && { value: savedCalls, saved: now, etag: null, epoch: 1 } };
  // The calls and the list need each other. `onChange` reads `list` only when it is called, which
  // must not happen before the next statement has run; hence `follow` comes after both.
  const lastCalls = createLastCalls({ api, getOwner, onChange: () => list.renderChatList(), store });
  const list = createChatList({
    app,
    main,
    openChat,
    needProfile: () => true,
    refreshMessages,
    hasScreen: () => false,
    readQueue: async () => waiting,
    lastCalls,
    updateUnreadBadge,
    now: () => time,
  });
  lastCalls.follow();
  // No action in these tests may report a failure: its text would go to `expect.unreachable`,
  // which throws.
  bindButtonActions(main, list.actions, (text) => expect.unreachable(text));
  return list;
}

const names = () => [...main.querySelectorAll(".chat-row strong")].map((name) => name.textContent);
const find = (selector: string) => main.querySelector<HTMLElement>(selector) as HTMLElement;

beforeEach(() => {
  main?.remove();
  main = document.createElement("main");
  document.body.append(main);
  badges = [];
  waiting = [];
  copy = null;
  savedCalls = null;
  time = now;
  inbox = [row("one"), row("two")];
  // Each answer is a fresh copy, like a reply from the network, so that what the list writes into
  // its rows can't reach `inbox`.
  replies = { inbox: () => structuredClone(inbox), "group-invite": () => [] };
  state = testState("me");
  vi.clearAllMocks();
});

test("filters choose, pinned rows lead, the latest follow, and equal ones keep the server's order", async () => {
  inbox = [
    row("old", { updated: now - 9 * day, unread: 3 }),
    row("same 1"),
    row("same 2"),
    row("forum", { scope: "group", format: "Форум", updated: now - 2 * day }),
    row("channel", { scope: "group", format: "Канал", updated: now - 3 * day, unread: 1 }),
    row("pinned", { pinned: 1, updated: now - 5 * day }),
    row("first", { pinned: 2, updated: now - 6 * day }),
    row("archived", { archived: true, unread: 5 }),
  ];
  await createList().chats();
  // `first` leads with `pinned` 2 over 1 although it is older. The archived row appears only in
  // its own filter, despite its 5 unread messages, and a channel isn't shown among the groups
  // though its scope is `group`.
  for (const [filter, expected] of [
    ["all", ["first", "pinned", "same 1", "same 2", "forum", "channel", "old"]],
    ["unread", ["channel", "old"]],
    ["group", ["forum"]],
    ["channel", ["channel"]],
    ["archive", ["archived"]],
  ] as const) {
    find(`[data-inbox-filter="${filter}"]`).click();
    expect(names()).toEqual(expected);
    expect(find(".active").dataset.inboxFilter).toBe(filter);
  }
});

test("a call with somebody puts his conversation up", async () => {
  inbox = [row("group", { scope: "group" }), row("one"), row("called", { updated: now - 9 * day })];
  const list = createList();
  await list.chats();
  expect(names()).toEqual(["group", "one", "called"]);
  const call = (peer: string, created: number) => ({ peer, created });
  // Only the first call moves a row. If the group took its call into account, it would tie with
  // `called` at `now` and stay ahead by the server's order. The call with `one` is older than the
  // last change of that conversation.
  const items = [call("peer-called", now), call("peer-group", now), call("peer-one", now - day)];
  replies["calls/history"] = () => ({ items });
  window.dispatchEvent(new Event("quilba-call-over"));
  await expect.poll(names).toEqual(["called", "group", "one"]);
  expect(find(".chat-row time").textContent).toBe("чт14:40");
});

test("the first drawing already has the order that the calls give, and their answer moves nothing", async () => {
  inbox = [row("one"), row("called", { updated: now - 9 * day })];
  const calls = { items: [{ peer: "peer-called", created: now }] };
  savedCalls = calls;
  let answer: (calls: unknown) => void = () => undefined;
  // The server's answer is held back, so the order asserted first can come only from `savedCalls`.
  replies["calls/history"] = () => new Promise((resolve) => (answer = resolve));
  await createList().chats();
  expect(names()).toEqual(["called", "one"]);
  const moves = new MutationObserver(() => undefined);
  moves.observe(find("#inboxList"), { childList: true });
  answer(structuredClone(calls));
  await new Promise((done) => setTimeout(done, 50));
  expect([names(), moves.takeRecords()]).toEqual([["called", "one"], []]);
});

test("a row tells what matters", async () => {
  // `mute_until` -1 counts as muted, while `now - 1` has just run out, so one bell is left. Of the
  // unread counts, 12,000 is cut to 9999+ and -2 shows nothing. `updated` 0 gives no time.
  inbox = [
    row("Мама", { unread: 12_000, mute_until: -1, preview: "<b>Пирог</b>" }),
    row("Илья", { draft: "Договор", preview: "Привет", mute_until: now - 1, unread: -2, updated: now - 8 * day }),
    row("Новый", { context: "Велосипед", updated: 0 }),
  ];
  await createList().chats();
  const text = (selector: string) =>
    [...main.querySelectorAll(`.chat-row ${selector}`)].map((part) => part.textContent);
  expect(text("small")).toEqual(["<b>Пирог</b>", "Черновик: Договор", "Велосипед"]);
  expect(text(".unread")).toEqual(["9999+"]);
  expect(text("time")).toEqual(["чт14:39", "10.12.202514:40"]);
  expect(main.querySelectorAll('[aria-label="Звук отключён"]')).toHaveLength(1);
  const heard = page.elementLocator(find(".chat-row"));
  // Read aloud, the count isn't cut: the name says 12000 where the screen shows 9999+.
  await expect.element(heard).toHaveAccessibleName(/^Мама ?Звук отключён ?Непрочитанных сообщений: 12000$/);
  await expect.element(heard).toHaveAccessibleDescription(/^<b>Пирог<.b> чт ?14:39$/);
});

test("what has left this device is no draft any more, also when a slow answer still tells of it", async () => {
  // The queue has sent revision `phone_4`, so the draft of `phone_3` is outdated though its words
  // differ from the sent ones, and the preview is shown instead.
  inbox = [row("one", { draft: "Буду в семь", draft_revision: "phone_3", preview: "Ты где?" })];
  waiting = [queuedMessage({ target: "one", body: "Буду в восемь", revision: "phone_4", status: "sent" })];
  const list = createList();
  await list.chats();
  expect(find("small").textContent).toBe("Ты где?");
  // the same words once more
  inbox = [row("one", { draft: "Буду в восемь", draft_revision: "phone_5_phone_4" })];
  // The draft now has the very words of the sent message but another revision, so it is shown: the
  // revision decides, not the text.
  await list.pollInbox();
  expect(find("small").textContent).toBe("Черновик: Буду в восемь");
});

test("a poll touches only what changed, and what is being written stays", async () => {
  const list = createList();
  await list.chats();
  state.chat = "two";
  const open = ownRow(state.chats, "two") as InboxRow;
  open.draft = "ещё пишу";
  const elements = [...main.querySelectorAll(".chat-row")];
  const changes = new MutationObserver(() => undefined);

  await list.pollInbox();
  changes.observe(find("#inboxList"), { childList: true, subtree: true, attributes: true, characterData: true });
  await list.pollInbox();
  expect(changes.takeRecords()).toEqual([]);
  expect(refreshMessages).toHaveBeenCalledTimes(2);

  // The server's row brings a new time and an old draft. The time moves `two` up, but the row
  // object in the state stays the same and keeps the local draft, since the conversation is open.
  inbox = [row("one"), row("two", { draft: "старое", unread: 4, updated: now })];
  await list.pollInbox();
  expect(state.chats[1]).toBe(open);
  expect(names()).toEqual(["two", "one"]);
  expect([...main.querySelectorAll(".chat-row")]).toEqual(elements.reverse());
  expect(find("small").textContent).toBe("Черновик: ещё пишу");
});

test("news from far below touch no other row of a long list, and it doesn't grow for ever", async () => {
  inbox = Array.from({ length: 200 }, (_, place) => row(`${place}`, { updated: now - 1000 - place }));
  const list = createList();
  await list.chats();
  const first = names();
  const seen: MutationRecord[] = [];
  const changes = new MutationObserver((records) => seen.push(...records));
  changes.observe(find("#inboxList"), { childList: true, subtree: true, attributes: true, characterData: true });
  const write = async (place: number) => {
    // A lower place gets a later time: 199 is written at `now + 1`, 198 at `now + 2`, so each one
    // written goes to the very top.
    const news = row(`${place}`, { updated: now + 200 - place });
    inbox = [news, ...inbox.filter(({ id }) => id !== news.id)];
    await list.pollInbox();
  };
  await write(199);
  // A single record with one added element and no removed one: row 199 wasn't drawn before,
  // because only the top of the list is, and the other rows are left alone.
  expect(seen.map(({ addedNodes, removedNodes }) => [addedNodes.length, removedNodes.length])).toEqual([[1, 0]]);
  expect(names()).toEqual(["199", ...first]);
  // These 68 further rows would pile up on the drawn ones if nothing were taken away below. The
  // drawn part must stay under twice its first length and still match the top of the list.
  for (let place = 198; place > 130; place -= 1) await write(place);
  expect(names().length).toBeLessThan(2 * first.length);
  expect(names()).toEqual(inbox.slice(0, names().length).map(({ id }) => id));
});

test("an answer that is the same object is not looked at, but the clock goes on", async () => {
  const answer = [row("one", { mute_until: now + 10_000 })];
  replies.inbox = () => answer;
  const list = createList();
  await list.chats();
  const rows = state.chats;
  (ownRow(rows, "one") as InboxRow).unread = 1; // noted by the conversation, which does not own the answer
  await list.pollInbox();
  expect(state.chats).toBe(rows);
  expect(answer[0]?.unread).toBe(0);
  expect(find(".row-meta").textContent).toContain("🔕");
  // The mute ends 10 seconds after `now`, so 31 seconds later the bell must go, though the
  // server's answer is still the same object.
  time += 31_000;
  await list.pollInbox();
  expect(find(".row-meta").textContent).not.toContain("🔕");
});

test("a poll that comes back for another account is dropped; a failed one keeps the list", async () => {
  const list = createList();
  await list.chats();
  replies.inbox = () => {
    state.me = { id: "other", profile: null };
    return [row("foreign")];
  };
  await list.pollInbox();
  expect(names()).toEqual(["one", "two"]);
  replies.inbox = () => {
    throw new Error("offline");
  };
  await list.pollInbox();
  expect(names()).toEqual(["one", "two"]);
  expect(state.busy).toBe(false);
});

test("what changed is told as the server has it, whatever was read here meanwhile", async () => {
  const told: string[] = [];
  const note = ({ detail: { before, after } }: WindowEventMap["quilba-inbox-changed"]) =>
    told.push(
      `${before.map(({ id, unread }) => `${id} ${unread}`)} → ${after.map(({ id, unread }) => `${id} ${unread}`)}`,
    );
  window.addEventListener("quilba-inbox-changed", note);
  const list = createList();
  await list.chats();
  state.chat = "two";
  inbox = [row("one"), row("two", { unread: 1 })];
  await list.pollInbox();
  await expect.poll(() => told).toEqual(["two 0 → two 1"]);
  // where nothing has happened there is nothing to tell
  inbox = [row("one"), row("two", { unread: 1, favorite: 1 })];
  await list.pollInbox();
  // The message was read here, but the server still says 1. Compared with the local row, `two`
  // would be told again as 0 → 1; compared with the server's last answer, only `one` has changed.
  (ownRow(state.chats, "two") as InboxRow).unread = 0;
  inbox = [row("one", { unread: 1 }), row("two", { unread: 1 })];
  await list.pollInbox();
  await expect.poll(() => told).toEqual(["two 0 → two 1", "one 0 → one 1"]);
  window.removeEventListener("quilba-inbox-changed", note);
});

test("the badge counts each conversation once, and the missed calls", async () => {
  inbox = [row("one", { unread: 2 }), row("one", { unread: 2 }), row("two", { unread: 3, archived: 1 })];
  await createList().chats();
  // 2 for `one`, though it is listed twice, 3 for the archived `two`, and 1 missed call from
  // `getMissedCalls`.
  await vi.waitFor(() => expect(badges).toEqual([6]));
});

test("coming back finds the list at its height, and the open conversation is closed", async () => {
  const list = createList();
  await list.chats();
  const first = find(".chat-row");
  state.chat = "one";
  await list.chats();
  expect(openChat).toHaveBeenCalledWith("one");
  find(".messenger").classList.add("open");
  find("#chatSpace").textContent = "переписка";
  state.chat = null;
  await list.chats();
  expect(find(".chat-row")).toBe(first);
  expect(find(".messenger").className).toBe("messenger");
  expect(find("#chatSpace").textContent).toContain("Ближе друг к другу");
});

test("a conversation that was just begun is waited for, though the device has a copy of the list without it", async () => {
  const list = createList();
  await list.chats();
  // The copy is taken before `new` is added, so that row can only come from a request with
  // `serverFirst`.
  copy = structuredClone(inbox);
  inbox = [row("new"), ...inbox];
  state.chat = "new";
  await list.chats();
  expect(names()).toContain("new");
  expect(openChat).toHaveBeenCalledWith("new");
});

test("a poll that was slower than a newer one takes nothing back", async () => {
  const list = createList();
  await list.chats();
  let answerLate = () => {};
  // The promise and `answerLate` are made when the request is. The poll therefore has to ask
  // before `replies.inbox` is replaced below, that is, before `pollInbox` first waits.
  replies.inbox = () => new Promise((resolve) => (answerLate = () => resolve([row("one")])));
  const slow = list.pollInbox();
  replies.inbox = () => [row("new"), row("one")];
  state.chat = "new";
  await list.chats();
  answerLate();
  await slow;
  expect(names()).toEqual(["new", "one"]);
});

test("what was changed here is not taken back by an answer from before", async () => {
  const list = createList();
  await list.chats();
  const before = structuredClone(inbox);
  let answerLate = () => {};
  replies.inbox = () => new Promise((resolve) => (answerLate = () => resolve(before)));
  const slow = list.pollInbox();
  // The answer under way doesn't know of this pin. Taken over, it would put `one` back on top.
  list.changeRow("two", { pinned: true });
  expect(names()).toEqual(["two", "one"]);
  answerLate();
  await slow;
  expect(names()).toEqual(["two", "one"]);
  // from another device
  replies.inbox = () => [row("one", { pinned: 1 }), row("two")];
  // This request starts after the change, so its answer counts, though it takes the pin away from
  // `two`.
  await list.pollInbox();
  expect(names()).toEqual(["one", "two"]);
});

test("an accepted invitation brings the group into the list", async () => {
  let invites = [{ id: "g", title: "Поход", name: "Тимур" }];
  replies["group-invite"] = (body) => {
    // Without a body the path reads the invitations, with one it answers them. Accepting also puts
    // the group into `inbox`, so it shows up only once the list has been read again.
    if (!body) return invites;
    expect(body).toEqual({ group: "g", action: "accept" });
    invites = [];
    inbox = [row("g", { scope: "group" }), ...inbox];
    return { ok: true };
  };
  await createList().chats();
  await vi.waitFor(() => expect(find(".invite-row").textContent).toBe("＋ Приглашение: Поход"));
  find(".invite-row").click();
  expect(find("dialog").textContent).toContain("Тимур приглашает в «Поход».");
  find('[data-invite-answer="accept"]').click();
  await vi.waitFor(() => expect(names()).toContain("g"));
  expect(main.querySelector(".invite-row")).toBeNull();
  expect(main.querySelector("dialog[open]")).toBeNull();
});

test("an invitation reaches somebody who has the list open, and without news nothing is asked for", async () => {
  let invites: object[] = [];
  const read = vi.fn(() => invites);
  replies["group-invite"] = read;
  const list = createList();
  await list.chats();
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  // Reading follows a change of the argument: null at first asks nothing, `one` asks, `one` again
  // doesn't, and the return to null asks once more.
  list.followInvitations(null);
  expect(read).toHaveBeenCalledTimes(1);
  invites = [{ id: "g", title: "Поход", name: "Тимур" }];
  list.followInvitations("one");
  await vi.waitFor(() => expect(find(".invite-row").textContent).toBe("＋ Приглашение: Поход"));
  list.followInvitations("one");
  expect(read).toHaveBeenCalledTimes(2);
  // answered on another device
  invites = [];
  list.followInvitations(null);
  await vi.waitFor(() => expect(main.querySelector(".invite-row")).toBeNull());
});

test("whoever asks to be let into one's own group is told of above the list", async () => {
  inbox = [row("g", { scope: "group", name: "Поход" }), ...inbox];
  const list = createList();
  await list.chats();
  expect(main.querySelector(".invite-row")).toBeNull();
  inbox = inbox.map((one) => (one.id === "g" ? { ...one, requests: 2 } : one));
  await list.pollInbox();
  await expect.poll(() => main.querySelector(".invite-row")?.textContent).toBe("＋ Заявки на вступление: Поход · 2");
  expect(find(".invite-row").dataset.groupRequests).toBe("g");
});

test("a conversation that the server lists no longer keeps a row while something waits for it here", async () => {
  const entry = queuedMessage({ target: "gone", chatName: "Борис", body: "Ты дома?" });
  // Only `gone` gets a row: `one` is in the server's list, and the message to `left` has been
  // sent. The two entries for `gone` share that row, which tells of the first.
  waiting = [
    queuedMessage({ id: "m0", target: "one" }),
    entry,
    { ...entry, id: "m2", body: "Ау", status: "cancel_requested" },
    queuedMessage({ id: "m3", target: "left", status: "sent" }),
  ];
  const list = createList();
  await list.chats();
  const rows = () => [...main.querySelectorAll("[data-waiting-chat]")].map(({ textContent }) => textContent);
  await vi.waitFor(() => expect(rows()).toEqual(["ББорисНе отправлено: Ты дома?Отменить отправку"]));
  waiting = waiting.filter(({ status }) => status !== "pending");
  await list.showWaitingChats();
  expect(rows()).toEqual(["ББорисОтмена ожидает связи: Ау"]);
  // Once the server lists `gone`, the waiting row goes, although `m2` is still in the queue.
  inbox = [row("gone"), ...inbox];
  await list.pollInbox();
  await vi.waitFor(() => expect(rows()).toEqual([]));
});
