/*
 * Runs the history session against a small simulated server and a real scrolling element, so that
 * paging, scroll places and the stored reading place are tested together. The tests change the
 * module variables between calls: `ids` and the sets decide what `fetchPage` answers, `outage`
 * makes it fail, and `saved` is what a later session finds. The session draws into `list`, and
 * `view` reads the place back from there. A second `startSession` stands for a reload and needs a
 * `save` before it if the place is to survive.
 */
import { beforeEach, expect, test } from "vitest";
import { elementOf, fill, html } from "../kit/html";
import { ApiError, unconfirmedAccess } from "../kit/request-json";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import { captureChatViewport, restoreChatViewport } from "./chat-viewport";
import { readPosition, type ThreadPageRequest } from "./reading-position";
import { createThreadHistorySession } from "./thread-history-session";
import type { ThreadViewState, ThreadViewStore } from "./thread-view-store";

/** A conversation of numbered messages behind the paging rules of the server, shown in a real scrolling element. */

const pageSize = 20;
const target = { scope: "chat", id: "c" } as const;
const failure = (status: number) => Object.assign(new Error(`status ${status}`), { status });

let ids: number[];
/**
 * Messages in `hidden` drop out of the pages, but a page around one is still answered. Those in
 * `unknown` stay in the pages, while a request around one fails with 404.
 */
let hidden: Set<string>;
let unknown: Set<string>;
/** Messages that got reactions, a quote, more text. */
let grown: Set<string>;
let outage: Error | null;
let requests: ThreadPageRequest[];
let saved: ThreadViewState;
let errors: string[];
let list: HTMLElement;

const message = (created: number): ChatMessage => ({
  id: `m${created}`,
  sender: "peer",
  name: "",
  body: grown.has(`m${created}`) ? "much more text" : "text",
  created,
  favorite: 0,
  media: null,
  reply_to: null,
});

async function fetchPage(request: ThreadPageRequest): Promise<ThreadPage> {
  // Recorded before the outage is thrown, so failed requests count too.
  requests.push(request);
  if (outage) throw outage;
  if (request.mode === "around" && unknown.has(request.value)) throw failure(404);
  const visible = ids.filter((id) => !hidden.has(`m${id}`));
  const at = request.mode === "around" ? Number(request.value.slice(1)) : 0;
  const cursor = request.mode === "before" || request.mode === "after" ? JSON.parse(request.value)[0] : 0;
  let start = visible.length - pageSize;
  // Ten older messages come before the requested one: for m40, 39 are older, so the page starts at
  // index 29 and holds m30 to m49. A hidden id still works, because only its number is compared.
  if (request.mode === "around") start = visible.filter((id) => id < at).length - pageSize / 2;
  if (request.mode === "before") start = visible.filter((id) => id < cursor).length - pageSize;
  if (request.mode === "after") start = visible.filter((id) => id <= cursor).length;
  const from = Math.max(0, start);
  // The end is counted from the unclipped start, so a page near the oldest message is short
  // instead of overlapping its neighbour: around m3 the start is -8, which leaves indexes 0 to 11.
  const page = visible.slice(from, Math.max(from, start + pageSize));
  const atOldest = from === 0;
  const atNewest = page.at(-1) === visible.at(-1);
  return {
    messages: page.map(message),
    capabilities: { windowedHistory: 1 },
    window: {
      beforeCursor: atOldest ? null : JSON.stringify([page[0], `m${page[0]}`]),
      afterCursor: atNewest ? null : JSON.stringify([page.at(-1), `m${page.at(-1)}`]),
      atOldest,
      atNewest,
    },
  };
}

const bookmarks: ThreadViewStore = {
  // A clone, so that the session can't alter the stored place except through `save`.
  read: async () => structuredClone(saved),
  async save(_owner, _target, position, token, epoch) {
    // A writer must present the token of the last write. The token is null until the first save,
    // which matches a session that found nothing stored.
    if (token !== saved.token)
      throw Object.assign(new Error("Позиция изменена в другом окне"), { code: "THREAD_VIEW_CONFLICT" });
    // The position passes the same check as a stored record, so an extra key such as `toEnd` would
    // make the save fail. Each write creates a new object, which lets a test detect a write by
    // identity.
    saved = { epoch, token: crypto.randomUUID(), value: readPosition(position) };
    return saved;
  },
};

/** What a reload of the page gives: nothing remains but the stored place. */
function startSession(isListed?: () => boolean) {
  // The callbacks below read the shared `list`, so after another start an earlier session would
  // draw into the new element.
  list?.remove();
  list = elementOf(html`<div style="height:200px;overflow:auto"></div>`);
  // Without a place in the document the element has no layout, and heights and scrolling would
  // mean nothing.
  document.body.append(list);
  return createThreadHistorySession({
    owner: "me",
    target,
    bookmarks,
    fetchPage: (_owner, _target, request) => fetchPage(request),
    current: () => true,
    isListed,
    render(page) {
      const rows = page?.messages ?? [];
      fill(
        list,
        html`${rows.map(
          ({ id }) =>
            html`<article data-message-id="${id}" style="height:${grown.has(id) ? 90 : 50}px">${id}</article>`,
        )}`,
      );
    },
    capture: () => captureChatViewport(list),
    restore: (position) => restoreChatViewport(list, position),
    onError: (error) => errors.push(String(error)),
    onBusy: () => undefined,
  });
}

/**
 * Describes the place by the first message in view and its offset, because `scrollTop` changes its
 * meaning as soon as the page holds other rows.
 */
const view = () => {
  const { anchors, atBottom } = captureChatViewport(list, 1);
  return { first: anchors[0]?.id, offset: anchors[0]?.offset, atBottom };
};

beforeEach(() => {
  ids = Array.from({ length: 100 }, (_, index) => index + 1);
  hidden = new Set();
  unknown = new Set();
  grown = new Set();
  outage = null;
  requests = [];
  errors = [];
  saved = { epoch: 1, token: null, value: null };
});

test("a new conversation opens at its end and follows new messages there", async () => {
  const session = startSession();
  expect(await session.open()).toBe(true);
  expect(view()).toMatchObject({ atBottom: true });
  ids.push(101);
  await session.refresh();
  expect(list.lastElementChild?.textContent).toBe("m101");
  expect(view().atBottom).toBe(true);
});

test("a reader at the end stays there while messages in view grow, and sees the next one", async () => {
  const session = startSession();
  await session.open();
  // Every growth adds 40px above the lower edge, so an unchanged `scrollTop` would no longer be
  // the end.
  for (const id of ["m97", "m98", "m100"]) {
    grown.add(id);
    await session.refresh();
    expect(view().atBottom).toBe(true);
  }
  ids.push(101);
  await session.refresh();
  expect(view().atBottom).toBe(true);
});

test("a reader further up keeps his place, however many messages arrive", async () => {
  const session = startSession();
  await session.open();
  // Rows are 50px high and the page starts at m81, so m87 is the first in view, with 30px of it
  // cut off.
  list.scrollTop = 330;
  const before = view();
  for (let id = 101; id <= 140; id += 4) {
    ids.push(id, id + 1, id + 2, id + 3);
    await session.refresh();
    expect(view()).toEqual(before);
  }
  // With 140 messages the newest page starts at m121 and lacks m87, so the session must have
  // stayed with a page around the reader.
  expect(session.snapshot()?.window.atNewest).toBe(false);
});

test("a reload finds the same message at the same height", async () => {
  const session = startSession();
  await session.open();
  list.scrollTop = 330;
  const before = view();
  expect(await session.save()).toBe(true);
  // The newest page now starts at m84, so restoring the old `scrollTop` there would show another
  // message.
  ids.push(101, 102, 103);
  await startSession().open();
  expect(view()).toEqual(before);
});

test("who opens a conversation at a message sees it at once, and reads on from there the next time", async () => {
  const session = startSession();
  expect(await session.open("m40")).toBe(true);
  expect(requests).toHaveLength(1);
  expect(view()).toMatchObject({ first: "m40", atBottom: false });
  expect(await session.save()).toBe(true);
  await startSession().open();
  expect(view().first).toBe("m40");
});

test("the end of an older page is a place of its own, not the end of the conversation", async () => {
  const session = startSession();
  await session.open();
  await session.move("before");
  expect(view()).toMatchObject({ atBottom: true });
  const before = view();
  await session.save();
  await startSession().open();
  // The older page is m61 to m80, and four rows fit into the view. Taking the stored `atBottom`
  // for the end of the conversation would show m97 instead.
  expect(view().first).toBe(before.first);
  expect(before.first).toBe("m77");
});

for (const [fate, ruin] of [
  ["hidden or expired", () => hidden.add("m87")],
  ["unknown to the server", () => unknown.add("m87")],
] as const) {
  test(`a conversation whose anchor is ${fate} meanwhile still gets new messages`, async () => {
    const session = startSession();
    await session.goAround("m87");
    ruin();
    ids.push(101);
    expect(await session.refresh()).toBe(true);
    expect(session.canAcknowledge()).toBe(true);
    expect(errors).toEqual([]);
    await session.goLatest();
    expect(list.lastElementChild?.textContent).toBe("m101");
  });
}

test("an unknown place is final at the opening, and nothing is saved over it", async () => {
  const session = startSession();
  await session.open();
  list.scrollTop = 330;
  await session.save();
  const before = saved;
  // Every message becomes unknown, so no other anchor can rescue the opening. Only the newest page
  // can still be loaded.
  for (const id of ids) unknown.add(`m${id}`);
  const next = startSession();
  expect(await next.open()).toBe(false);
  expect(errors).toEqual(["Error: status 404"]);
  expect(await next.save()).toBe(false);
  expect(saved).toBe(before);
  expect(await next.goLatest()).toBe(true);
});

test("who has read down to the end goes on with the newest page", async () => {
  const session = startSession();
  // This page already reaches m100, so its lower edge is the real end and the reader has to follow
  // what arrives.
  await session.goAround("m95");
  list.scrollTop = list.scrollHeight;
  for (let id = 101; id <= 140; id += 1) {
    ids.push(id);
    await session.refresh();
  }
  expect(list.lastElementChild?.textContent).toBe("m140");
  expect(view().atBottom).toBe(true);
});

test("an opening without a network succeeds by itself when the network returns", async () => {
  outage = new Error("offline");
  const session = startSession();
  expect(await session.open()).toBe(false);
  expect(await session.refresh()).toBe(false);
  outage = null;
  expect(await session.refresh()).toBe(true);
  expect(view().atBottom).toBe(true);
});

for (const [status, rowsLeft] of [
  [500, pageSize],
  [403, 0],
] as const) {
  test(`a refresh that fails with ${status} leaves ${rowsLeft} messages on the screen`, async () => {
    const session = startSession();
    await session.open();
    // A server error keeps what was loaded, while a refusal clears the screen and stops messages
    // from counting as read.
    outage = failure(status);
    expect(await session.refresh()).toBe(false);
    expect(list.childElementCount).toBe(rowsLeft);
    expect(session.canAcknowledge()).toBe(rowsLeft > 0);
  });
}

test("a group that the device can't vouch for opens as soon as the server answers; what the server has closed doesn't", async () => {
  for (const [code, isOpen] of [
    [unconfirmedAccess, true],
    ["", false],
  ] as const) {
    // Status and text are the same in both rounds; only the code tells a missing confirmation from
    // a real refusal.
    outage = new ApiError("Доступ к переписке закрыт.", 403, code);
    const session = startSession();
    expect(await session.open()).toBe(false);
    outage = null;
    expect(await session.refresh()).toBe(isOpen);
  }
});

test("what the server has closed opens again once it lists the conversation, and isn't asked for before", async () => {
  let isListed = false;
  const session = startSession(() => isListed);
  await session.open();
  outage = failure(403);
  await session.refresh();
  outage = null;
  // The server would answer again by now, but the refusal holds until `isListed` returns true.
  expect(await session.refresh()).toBe(false);
  isListed = true;
  expect(await session.refresh()).toBe(true);
  expect(list.childElementCount).toBe(pageSize);
});

test("an empty neighbour is the end of the history", async () => {
  const session = startSession();
  await session.open();
  // The session still holds a cursor before m81, but nothing older is left: the start is 0 - 20,
  // so the page is empty. The rows must stay, and only the window changes.
  ids = ids.slice(-pageSize);
  expect(await session.move("before")).toBe(true);
  expect(list.childElementCount).toBe(pageSize);
  expect(session.snapshot()?.window).toMatchObject({ beforeCursor: null, atOldest: true });
});

test("another window's newer place is not overwritten by an older capture", async () => {
  const session = startSession();
  await session.open();
  list.scrollTop = 100;
  saved = { ...saved, token: "other" };
  // Both saves overlap with an outdated token, yet the conflict is reported once. The later save
  // succeeds only with the token "other", so the session must have taken it over.
  const writes = await Promise.all([session.save(), session.save()]);
  expect(writes).toEqual([false, false]);
  expect(errors).toEqual(["Error: Позиция изменена в другом окне"]);
  expect(saved.token).toBe("other");
  expect(await session.save()).toBe(true);
});

test("a waiting message of this device is no place to come back to", async () => {
  const session = startSession();
  await session.open();
  list.scrollTop = 330;
  // The seventh row, m87, gets an id that no loaded message has. Capturing reads ids from the
  // rows, so this one must be dropped before saving, which leaves m88 as the first anchor.
  list.children[6]?.setAttribute("data-message-id", "queued");
  await session.save();
  expect(saved.value?.anchors[0]?.id).toBe("m88");
});
