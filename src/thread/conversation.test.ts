/*
 * Runs whole conversations in a browser page, against a server made of plain objects and an
 * offline store in a database. A test calls setUp, opens a chat, types and clicks as a person
 * would, and then looks at the page, the notices, the stored drafts or the posts of the server. A
 * fresh server, state and page body are made before each test, and setUp gives each database a
 * name of its own. The helpers read the shared server variable at the time of a request, so a test
 * can change its threads or replace its api midway. Saving and sending go on in the background, so
 * tests wait for their results.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import type { ApiCallOptions, State } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { chatMessage } from "../chats/chat-testing";
import { attachmentStoresOf } from "../composer/composer-testing";
import { elementOf, fill, html } from "../kit/html";
import { isRecord } from "../kit/records";
import { ApiError } from "../kit/request-json";
import type { LargeAttachmentService } from "../large-files/large-files";
import { hidden, withText } from "../messages/message-changes";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import { goesOnFrom } from "../model/draft-revision";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import { queuedMediaHtml } from "../outbox/queued-message-markup";
import { createTextDraftStore } from "../store/draft-store";
import { createOfflineStore } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import { type ConversationOptions, createConversation } from "./conversation";
import { createThreadViewStore } from "./thread-view-store";

const me = "anna";
/**
 * Date.UTC counts months from zero, so 11 is December. The dates that the search through a whole
 * history expects are reckoned from this day.
 */
const start = Date.UTC(2025, 11, 18);

/**
 * The number sets id, text and time together: message 3 is m3 and was created three minutes after
 * the start. A higher number is therefore a later message, and the second argument overrides any
 * of the fields.
 */
const message = (number: number, more: Partial<ChatMessage> = {}) =>
  chatMessage({ id: `m${number}`, body: `сообщение ${number}`, created: start + number * 60_000, ...more });
/**
 * Counts from 1 and goes from the oldest to the newest, the order in which the threads of the
 * server are kept.
 */
const several = (count: number) => Array.from({ length: count }, (_, index) => message(index + 1));

/** A message as long as it waits on the device. */
const queuedRow = ({ id, body, created }: ChatMessage, more: Partial<QueuedMessageRow> = {}): QueuedMessageRow => ({
  id,
  body,
  created,
  sender: me,
  replyTo: null,
  media: null,
  media_mime: "",
  media_name: "",
  queued: true,
  queueStatus: "pending",
  localUrl: null,
  ...more,
});

/** A server with whole conversations; `isWindowed` false is an older one. */
function createServer() {
  const threads: Record<string, ChatMessage[]> = { c1: several(3), c2: [message(9, { body: "другая переписка" })] };
  const server = {
    threads,
    isWindowed: true,
    /** The device answers, with what it has. */
    isCopy: false,
    /** The line is slow: whoever doesn't insist gets these messages, which the device has. */
    old: null as ChatMessage[] | null,
    posts: [] as { path: string; body: unknown }[],
    // A request with a body is recorded and confirmed without changing any thread. A request
    // without one is read as a question for a thread, so tests that ask for other paths put their
    // own function here.
    async api(path: string, body?: unknown, { serverFirst }: ApiCallOptions = {}): Promise<unknown> {
      if (body !== undefined) {
        server.posts.push({ path, body });
        return { ok: true };
      }
      const fields = new URLSearchParams(path.slice("thread?".length));
      // The copy keeps page and server apart: a message that a test pushes later reaches the page
      // only through a new request, and nothing the page does to its messages alters the thread.
      const all = structuredClone((!serverFirst && server.old) || threads[fields.get("target") ?? ""] || []);
      // A window holds the whole thread at once, so both ends are reached and there are no
      // cursors. Requests without the window field, and all requests to an older server, go on to
      // the small pages below.
      if (server.isWindowed && fields.has("window"))
        return {
          messages: all,
          window: { beforeCursor: null, afterCursor: null, atOldest: true, atNewest: true },
          capabilities: { windowedHistory: 1 },
          ...(server.isCopy && { offlineCache: true }),
        };
      const found = all.filter(({ body: text }) => text.includes(fields.get("q") ?? ""));
      // Pages hold two messages and go backwards. Of five messages the first page is m4 and m5
      // with the cursor m4; before m4 come m2 and m3 with the cursor m2; before m2 comes m1, and
      // the cursor is null.
      const end = fields.has("before") ? found.findIndex(({ id }) => id === fields.get("before")) : found.length;
      const page = found.slice(Math.max(0, end - 2), end);
      return { messages: page, nextCursor: end > 2 ? page[0]?.id : null };
    },
  };
  return server;
}

/**
 * Throws with the selector in the message, so a test stops at the element that isn't there instead
 * of failing later on null.
 */
const find = <Kind extends HTMLElement>(selector: string) => {
  const element = document.querySelector<Kind>(selector);
  if (!element) throw new Error(`no ${selector}`);
  return element;
};
/**
 * Looks at the page anew with each call, as do the two helpers below, because opening a
 * conversation draws a new screen and an element kept from before would be a dead one.
 */
const texts = () => [...document.querySelectorAll("#messages .message-text")].map((element) => element.textContent);
const field = () => find<HTMLTextAreaElement>("#messageInput");
const statusLine = () => find("#syncStatus").textContent;

/**
 * Replaces the whole value, it doesn't append. A value set by a script fires no event, so the
 * input event is sent by hand; without it the conversation wouldn't learn of the text.
 */
function type(selector: string, text: string): void {
  const input = find<HTMLInputElement>(selector);
  input.value = text;
  input.dispatchEvent(new InputEvent("input", { bubbles: true }));
}

/** Doesn't wait for the rest of the opening, which takes as long as a message is leaving. */
const untilOpen = (id: string) =>
  vi.waitFor(() => expect([find("#sendForm").dataset.target, find("#chatSpace").inert]).toEqual([id, false]));

let server: ReturnType<typeof createServer>;
let state: State;
let notices: string[];
let databases: string[] = [];

async function setUp(more: Partial<ConversationOptions> = {}) {
  // A random name keeps the drafts of one test out of the next, even while an earlier conversation
  // is still finishing its work.
  const name = `conversation-${crypto.randomUUID()}`;
  databases.push(name);
  const device = createOfflineStore({ name, ownerStorageKey: name });
  await device.activateOfflineOwner(me, await device.offlineEpoch());
  const stored = createTextDraftStore(device);
  const drafts = {
    readDraft: stored.read,
    readNewerDraft: stored.readNewer,
    saveDraft: stored.save,
    sentDraft: stored.sent,
  };
  // what an earlier test has left running tells nothing here
  const told = notices;
  const app = testApp({
    state,
    // Looks up the api of the server at each call, which is why a test can exchange that function
    // after the conversation was made.
    api: (path, body, _, options) => server.api(path, body, options),
    notice: (text) => told.push(text),
  });
  const conversation = createConversation({
    app,
    access: { denied: async () => false, unlock: async () => true },
    depart: async () => true,
    saveScreen: () => undefined,
    rememberNavigationHistory: () => undefined,
    needProfile: () => true,
    renderChatList: () => undefined,
    // Changes the row in place. For an id that isn't in the list the fields go into an object that
    // nobody keeps.
    changeRow: (id, fields) => Object.assign(state.chats.find((row) => row.id === id) ?? {}, fields),
    receipts: { observe: async () => 0 },
    enqueue: async () => undefined,
    // Fails the test if a conversation asks for the large files though none was chosen. The cards
    // below are guarded in the same way.
    getLargeFiles: async () => expect.fail("nobody has chosen a large file"),
    loadCards: () => expect.fail("no message has a card"),
    reconcile: async () => undefined,
    syncQueue: () => undefined,
    readQueued: async () => [],
    clearQueuedDrafts: async () => undefined,
    queuedControls: () => html``,
    queuedMedia: () => html``,
    outbox: { read: async () => null, acknowledge: async () => undefined },
    bookmarks: createThreadViewStore(device),
    device,
    attachmentStores: attachmentStoresOf(device),
    drafts,
    ...more,
  });
  // The other window is a second draft store on the same device, without a page. What it saves or
  // marks as sent reaches the conversation through the shared database alone.
  return { ...conversation, device, drafts, otherWindow: createTextDraftStore(device) };
}

beforeEach(() => {
  server = createServer();
  notices = [];
  const row = (id: string): InboxRow => ({
    id,
    scope: "chat",
    peer: "boris",
    name: "Борис",
    unread: 0,
    updated: start,
  });
  // Both rows have the same peer, so the tests tell the conversations apart by their ids and
  // messages.
  state = testState(me, { chats: [row("c1"), row("c2")] });
  fill(document.body, html`<div class="messenger"><section id="chatSpace"></section></div>`);
});

afterEach(async () => {
  // Signs the person out before the databases go, so work that is still running finds no owner in
  // the state.
  state.me = null;
  for (const name of databases) await deleteDB(name, { blocked: () => undefined });
  databases = [];
});

test("a message is in the conversation at once; the device keeps its text until the queue has it", async () => {
  const sent: OutgoingMessage[] = [];
  // Holds the queue back until the test lets it go on, which makes the time between the click and
  // the acceptance visible.
  let finish = () => {};
  const enqueue = (outgoing: OutgoingMessage) => {
    sent.push(outgoing);
    return new Promise<void>((resolve) => {
      finish = resolve;
    });
  };
  const { openChat, drafts, draftSaved } = await setUp({ enqueue });
  await openChat("c1");
  type("#messageInput", "первое\nв две строки");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  // There is no waiting here on purpose: the field is empty and the bubble is drawn within the
  // click itself, before anything was stored.
  expect(field().value).toBe("");
  expect(texts().at(-1)).toBe("первое\nв две строки");
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  type("#messageInput", "второе");
  // the newer text doesn't wait, and the first one stays beside it
  await vi.waitFor(async () => {
    // The newer text is the draft, and the one that is leaving is kept as a conflict beside it.
    // Were the page closed now, neither would be lost.
    const stored = await drafts.readDraft(me, "chat", "c1");
    expect([stored?.body, ...(stored?.conflicts ?? []).map(({ body }) => body)]).toEqual([
      "второе",
      "первое\nв две строки",
    ]);
  });
  finish();
  await vi.waitFor(() => expect(statusLine()).toBe("Сохранено на устройстве · ожидает отправки"));

  expect(sent[0]).toMatchObject({
    owner: me,
    scope: "chat",
    target: "c1",
    body: "первое\nв две строки",
    replyTo: null,
  });
  expect(field().value).toBe("второе");
  await draftSaved();
  const draft = await drafts.readDraft(me, "chat", "c1");
  expect(draft?.body).toBe("второе");
  // The text typed after the click has a revision of its own. With that of the first message,
  // confirming the first would take the second away as well.
  expect(draft?.revision).not.toBe(sent[0]?.revision);

  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  finish();
  await vi.waitFor(() => expect(field().value).toBe(""));
  expect(state.chats[0]?.draft).toBe("");
});

test("an own message stays where it is on its whole way, whoever reads the queue meanwhile", async () => {
  let waiting: QueuedMessageRow[] = [];
  const page = await setUp({
    async enqueue({ id, body }: OutgoingMessage) {
      // The queue has the message at once, but the page is told to read it 20 ms later, and each
      // read answers 40 ms after it looked. Reads therefore overlap with the sending and may bring
      // a list that is already out of date.
      waiting = [queuedRow(message(9, { id, body }))];
      setTimeout(page.refreshQueuedMessages, 20);
    },
    async readQueued() {
      const rows = waiting;
      await new Promise((resolve) => setTimeout(resolve, 40));
      return rows;
    },
  });
  await page.openChat("c1");
  // Collects every node that leaves the list. That it stays empty shows that the bubble was
  // changed in place and not drawn a second time.
  const gone: Node[] = [];
  const observer = new MutationObserver((changes) => gone.push(...changes.flatMap((one) => [...one.removedNodes])));
  observer.observe(find("#messages"), { childList: true });
  type("#messageInput", "Привет");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(statusLine()).toBe("Сохранено на устройстве · ожидает отправки"));
  expect(texts().at(-1)).toBe("Привет");

  // the saved history has it before this page does
  const [{ id } = { id: "" }] = waiting;
  server.threads.c1?.push(message(9, { id, sender: me, body: "Привет" }));
  waiting = [];
  await page.refreshQueuedMessages();
  // The queued bubble gets its message menu once the saved message with the same id has taken it
  // over, so the menu tells that the change has happened.
  await vi.waitFor(() => expect(find(`[data-message-id="${id}"]`).querySelector("[data-message-menu]")).not.toBeNull());
  expect(gone).toHaveLength(0);
  observer.disconnect();

  // one that has disappeared on the server meanwhile doesn't stay
  waiting = [queuedRow(message(10))];
  await page.refreshQueuedMessages();
  expect(texts().at(-1)).toBe("сообщение 10");
  // Message 10 is now neither in the queue nor in the thread, so its bubble has to go, and the
  // last text is the sent one again.
  waiting = [];
  await page.refreshQueuedMessages();
  await vi.waitFor(() => expect(texts().at(-1)).toBe("Привет"));
});

test("a large file goes when the device has it, unless somebody writes on meanwhile", async () => {
  const sent: string[] = [];
  let finish: (() => void) | undefined;
  const file = { kind: "resumable-v1", id: `large-${"a".repeat(64)}`, size: 1, sha256: "a".repeat(64) };
  const files = {
    draft: {
      async save(_scope: string, _target: string, { name, type }: File, revision: string) {
        // Saving stands still until the test calls finish, so both presses below happen while the
        // device doesn't have the file yet.
        await new Promise<void>((resolve) => {
          finish = resolve;
        });
        const items = [{ revision, file: { ...file, name, type } }];
        // Written only after the pause, in the form in which the selected file is read back from
        // the device.
        await page.device.saveSnapshot(me, "large-attachment-draft/chat/c1", { version: 1, selected: revision, items });
      },
    },
    enqueueCached: async ({ body }: OutgoingMessage) => sent.push(body),
  } as unknown as LargeAttachmentService;
  const page = await setUp({ getLargeFiles: async () => files });
  await page.openChat("c1");
  // Hands the file over without a file dialog. If the input lacked this function, the result would
  // be undefined, and the check for true would fail.
  const isStored = find<HTMLInputElement>("#chatUpload").quilbaAttachFile?.(
    new File([new Uint8Array(16 * 1024 * 1024)], "Поход.zip"),
  );
  await vi.waitFor(() => expect(finish).toBeDefined());
  const press = () => find<HTMLButtonElement>("#sendForm [type=submit]").click();
  type("#messageInput", "Всё");
  press();
  type("#messageInput", "Всё лето");
  press();
  // Each press is answered with a notice, and neither sends. Writing on has ended the first wait,
  // which was meant for the shorter text.
  expect([field().value, notices.length]).toEqual(["Всё лето", 2]);
  finish?.();
  expect(await isStored).toBe(true);
  // One message leaves, with the text of the second press. Had the first press stayed valid, there
  // would be two, or one with the old text.
  await vi.waitFor(() => expect([sent, field().value]).toEqual([["Всё лето"], ""]));
  expect(document.querySelector("#attachmentPreview b")).toBeNull();
});

test("whoever presses before the file of his draft is back sends both", async () => {
  const sent: unknown[] = [];
  const enqueue = async ({ body, attachmentRevision }: OutgoingMessage) => sent.push([body, attachmentRevision]);
  const files = { enqueueCached: enqueue } as unknown as LargeAttachmentService;
  const page = await setUp({ enqueue, getLargeFiles: async () => files });
  const file = { kind: "resumable-v1", id: `large-${"a".repeat(64)}`, size: 1, sha256: "a".repeat(64) };
  const items = [{ revision: "r1", file: { ...file, name: "Поход.zip", type: "" } }];
  const record = { version: 1, selected: "r1", items };
  // The stored record selects r1 before the conversation opens, so the file belongs to the draft
  // although the page hasn't read it yet.
  await page.device.saveSnapshot(me, "large-attachment-draft/chat/c1", record);
  // Resolves with the first change in the pane, when the screen has just been drawn. Typing right
  // then hits the gap before the file is restored.
  const appears = new Promise<void>((resolve) => {
    const observer = new MutationObserver(() => {
      observer.disconnect();
      resolve();
    });
    observer.observe(find("#chatSpace"), { childList: true });
  });
  // The opening isn't awaited, because by its end the file might be back and the gap would be
  // gone.
  void page.openChat("c1");
  await appears;
  type("#messageInput", "Всё лето");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  // The message carries r1, so the press has waited for the file. A text without it would have
  // left the file behind for some later message.
  await vi.waitFor(() => expect([sent, field().value]).toEqual([[["Всё лето", "r1"]], ""]));
});

test("whoever presses while the chosen photo is on its way sends both, and nothing when it was refused", async () => {
  const sent: unknown[] = [];
  const { openChat } = await setUp({
    enqueue: async ({ body, file }) => sent.push([body, file?.type]),
  });
  await openChat("c1");
  const choose = async (photo: File) => find<HTMLInputElement>("#chatUpload").quilbaAttachFile?.(photo);
  const press = () => find<HTMLButtonElement>("#sendForm [type=submit]").click();
  type("#messageInput", "Вот она");
  // The first file is refused after the press. That press sends nothing, not even the text alone,
  // which stays in the field for the second one.
  const refused = choose(new File(["?"], "Поход.mp4", { type: "video/mp4" }));
  press();
  expect(await refused).toBe(false);
  void choose(new File(["!"], "Поход.jpg", { type: "image/jpeg" }));
  press();
  // One entry proves both halves: the refused press left no message, and the second one sent text
  // and photo together.
  await vi.waitFor(() => expect([sent, field().value]).toEqual([[["Вот она", "image/jpeg"]], ""]));
});

test("Enter sends each line once, and Shift+Enter breaks it", async () => {
  const sent: string[] = [];
  const { openChat } = await setUp({
    async enqueue({ body }) {
      // The delay lets the second line be typed while the first one is still leaving, so a lock
      // that swallowed keys or sent a line twice would show.
      await new Promise((resolve) => setTimeout(resolve, 50));
      sent.push(body);
    },
  });
  await openChat("c1");
  await userEvent.type(field(), "раз{Shift>}{Enter}{/Shift}два{Enter}три{Enter}");
  // The line break of Shift+Enter is inside the first message, and the order of the lines is kept.
  await vi.waitFor(() => expect(sent).toEqual(["раз\nдва", "три"]));
  // an input method takes its own Enter
  field().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", isComposing: true, cancelable: true }));
  // Gives a send that the last key has wrongly started the time to show itself in a notice.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(notices).toEqual([]);
});

test("a text that the field cuts is told of, one that fits is not", async () => {
  const { openChat } = await setUp();
  await openChat("c1");
  const source = document.createElement("textarea");
  document.body.append(source);
  source.value = "ж".repeat(2500);
  // The same 2500 letters are pasted twice. The first paste fits and tells nothing; the second
  // would make 5000, the field cuts it at 4000, and one notice appears.
  for (const expected of [[], ["В сообщение помещается 4000 знаков. Конец вставленного текста не вошёл."]]) {
    source.select();
    await userEvent.copy();
    field().focus();
    await userEvent.paste();
    expect(notices).toEqual(expected);
  }
  expect(field().value).toHaveLength(4000);
  // a phone's keyboard has a clipboard of its own
  for (const data of ["ж", "ж".repeat(10)])
    field().dispatchEvent(new InputEvent("beforeinput", { inputType: "insertText", data }));
  // The field is full by now. Of the two insertions, one letter and ten at once, just one adds a
  // notice, so ordinary typing at the limit stays quiet.
  expect(notices).toHaveLength(2);
});

test("a text that was sent in another window leaves this one, unless somebody has written on here", async () => {
  const { openChat, refreshMessages, otherWindow } = await setUp();
  await otherWindow.save(me, "chat", "c1", "Буду в семь", "r1");
  await openChat("c1");
  expect(field().value).toBe("Буду в семь");
  // Marks r1 as sent, the same revision this window shows. The field may be emptied because
  // nothing was typed here since.
  await otherWindow.sent(me, "chat", "c1", "r1");
  server.threads.c1?.push(message(4, { sender: me, body: "Буду в семь" }));
  await refreshMessages();
  expect(field().value).toBe("");

  await otherWindow.save(me, "chat", "c1", "Нет,", "r2");
  // Coming back to a window makes it look at the stored draft, so the text arrives without a poll.
  window.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(field().value).toBe("Нет,"));
  // The text has gone on from r2 here. When r2 is sent elsewhere, that concerns the beginning, and
  // the longer text has to stay.
  type("#messageInput", "Нет, в восемь");
  await otherWindow.sent(me, "chat", "c1", "r2");
  window.dispatchEvent(new Event("focus"));
  await refreshMessages();
  expect(field().value).toBe("Нет, в восемь");
});

// The stored text is phone_1. The revision desk_4_phone_1 names it as its origin, so that copy
// replaces the text, even with an empty one. desk_4 names no such origin and phone_0 is another
// revision, so in those two cases the text stays.
test.each([
  ["sent on another device leaves the open field", { draft: "", draft_revision: "desk_4_phone_1" }, ""],
  ["changed there comes from there", { draft: "Буду в восемь", draft_revision: "desk_4_phone_1" }, "Буду в восемь"],
  ["beside another one stays", { draft: "Где ты?", draft_revision: "desk_4" }, "Буду в семь"],
  ["that the server has an older copy of stays", { draft: "Буду", draft_revision: "phone_0" }, "Буду в семь"],
])("a text %s", async (_, { draft, draft_revision }, expected) => {
  const { openChat, refreshMessages, otherWindow } = await setUp();
  await otherWindow.save(me, "chat", "c1", "Буду в семь", "phone_1");
  const [row] = state.chats as [InboxRow];
  Object.assign(row, { draft: "Буду в семь", draft_revision: "phone_1" });
  await openChat("c1");
  expect(field().value).toBe("Буду в семь");
  // The copy of the server comes with the row in the chat list, so the open field has to follow
  // the row and not the thread.
  Object.assign(state.chats[0] as InboxRow, { server_draft: draft, draft_revision });
  await refreshMessages();
  expect(field().value).toBe(expected);
  // the same for whoever opens the conversation only now
  await openChat("c2");
  // The other window reads before it saves, like one that knows the present draft. So the old text
  // is the stored draft again, and opening has to decide anew.
  await otherWindow.read(me, "chat", "c1");
  await otherWindow.save(me, "chat", "c1", "Буду в семь", "phone_1");
  await openChat("c1");
  expect(field().value).toBe(expected);
});

test("whoever has sent his own version goes on with the other window's text", async () => {
  // Marks the draft as sent in the store, as an accepted message does. The function may name
  // otherWindow, which is declared below, because it runs only after the setup is complete.
  const enqueue = vi.fn(async ({ revision }: OutgoingMessage) => otherWindow.sent(me, "chat", "c1", revision));
  const { openChat, refreshMessages, otherWindow } = await setUp({ enqueue });
  await openChat("c1");
  await otherWindow.save(me, "chat", "c1", "Из другого окна", "r1");
  type("#messageInput", "Отсюда");
  const strip = find(".draft-versions-strip");
  // The strip is the sign that the store holds two versions. Sending before that would test an
  // ordinary draft.
  await vi.waitFor(() => expect(strip.hidden).toBe(false));
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(enqueue).toHaveBeenCalled());
  await refreshMessages();
  // The own version is gone, so the text of the other window is the one draft left. It moves into
  // the field, and the strip has nothing to offer any more.
  expect([field().value, strip.hidden]).toEqual(["Из другого окна", true]);
});

test("a text that became a version of its own is the draft again when the other one was sent", async () => {
  const { openChat, refreshMessages, otherWindow } = await setUp();
  await openChat("c1");
  await otherWindow.save(me, "chat", "c1", "Из другого окна", "r1");
  type("#messageInput", "Отсюда");
  const strip = find(".draft-versions-strip");
  await vi.waitFor(() => expect(strip.hidden).toBe(false));
  await otherWindow.sent(me, "chat", "c1", "r1");
  await refreshMessages();
  // With the draft of the other window sent, the version from here takes its place in the store
  // too, not merely in the field.
  expect([strip.hidden, (await otherWindow.read(me, "chat", "c1"))?.body]).toEqual([true, "Отсюда"]);
});

test("a text that stands in two windows is one message, whichever sends it", async () => {
  const sent: OutgoingMessage[] = [];
  const { openChat, refreshMessages, otherWindow } = await setUp({ enqueue: async (one) => sent.push(one) });
  await otherWindow.save(me, "chat", "c1", "Смотри", "r1");
  await openChat("c1");
  // a photo was chosen there
  await otherWindow.save(me, "chat", "c1", "Смотри", "r2");
  await refreshMessages();
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  // The message leaves with r2, the revision that the other window has now. A send from there
  // would name the same one, which lets both be recognised as one message.
  await vi.waitFor(() => expect(sent.map(({ body, revision }) => [body, revision])).toEqual([["Смотри", "r2"]]));
});

test("a theme that was chosen on another device comes into the open conversation", async () => {
  const { openChat, refreshMessages } = await setUp();
  await openChat("c1");
  expect(find("#chatSpace").dataset.theme).toBe("mint");
  // Makes new row objects instead of changing the old ones, so a conversation that held on to its
  // first row would miss the theme.
  state.chats = state.chats.map((row) => ({ ...row, theme: "night" }));
  await refreshMessages();
  expect(find("#chatSpace").dataset.theme).toBe("night");
});

test("what arrives below the view is offered until somebody has seen it", async () => {
  server.threads.c1 = several(20);
  const { openChat, refreshMessages } = await setUp();
  await openChat("c1");
  const list = find("#messages");
  // Without a fixed height the list would grow with its messages, and there would be no place
  // below the view.
  list.style.cssText = "height:100px;overflow:auto";
  const latest = find("#latestMessages");
  const arrive = async (more?: Partial<ChatMessage>) => {
    server.threads.c1?.push(message((server.threads.c1?.length ?? 0) + 1, more));
    await refreshMessages();
  };
  list.scrollTop = list.scrollHeight;
  await arrive();
  // The reader stood at the lower end, so the new message came into view by itself.
  expect(latest.hidden).toBe(true);
  list.scrollTop = 0;
  await arrive({ sender: me });
  // The reader is at the top now, yet a message of his own is no news to him.
  expect(latest.hidden).toBe(true);
  await arrive();
  expect(latest.hidden).toBe(false);
  latest.click();
  await vi.waitFor(() => expect(latest.hidden).toBe(true));
  list.scrollTop = 0;
  await refreshMessages();
  // Scrolling up again doesn't bring the offer back, because the click has shown the newest
  // message already.
  expect(latest.hidden).toBe(true);
});

test("a refused send leaves text and answer where they are", async () => {
  const { openChat, beginMessageReply, draftSaved, drafts } = await setUp({
    enqueue: async () => Promise.reject(new Error("Очередь заполнена. Дождитесь синхронизации.")),
  });
  await openChat("c1");
  type("#messageInput", "важное");
  beginMessageReply(state.messages[1]);
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(notices).toEqual(["Очередь заполнена. Дождитесь синхронизации."]));
  expect(field().value).toBe("важное");
  expect(find("#replyComposer").textContent).toContain("сообщение 2");
  // Three bubbles are left, so the one that was drawn with the click has been taken back.
  expect(texts()).toHaveLength(3);
  expect(find<HTMLButtonElement>("#sendForm [type=submit]").disabled).toBe(false);

  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  // Typed while the refused message was still on its way. The text that comes back is put before
  // it on a line of its own, so neither replaces the other.
  type("#messageInput", "и ещё");
  await vi.waitFor(() => expect(field().value).toBe("важное\nи ещё"));
  await draftSaved();
  expect((await drafts.readDraft(me, "chat", "c1"))?.body).toBe("важное\nи ещё");
});

test("a text that a full device could only send at once is a message like any other, also when the answer is lost", async () => {
  let answer: "lost" | Promise<void> = Promise.resolve();
  const page = await setUp({
    async enqueue({ id = "", body }: OutgoingMessage) {
      // The server gets the message before the answer is decided. In the lost case the sender
      // hears of an error though his message is in the thread.
      server.threads.c1?.push(message(server.threads.c1.length + 1, { id, sender: me, body }));
      if (answer === "lost") throw new Error("сервер его пока не подтвердил");
      await answer;
      return { entry: { status: "sent" } };
    },
  });
  await page.openChat("c1");
  const clearUp = fillDevice();
  onTestFinished(clearUp);
  const gone: Node[] = [];
  const observer = new MutationObserver((changes) => gone.push(...changes.flatMap((one) => [...one.removedNodes])));
  observer.observe(find("#messages"), { childList: true });
  const press = () => find<HTMLButtonElement>("#sendForm [type=submit]").click();
  for (const text of ["П", "Привет"]) type("#messageInput", text);
  // Ordinary requests now get the three old messages, as on a slow line. Only a request that
  // insists on the server can find the new one.
  server.old = several(3);
  press();
  await vi.waitFor(() => expect(find("#messages > :last-child [data-message-menu]")).toBeTruthy());
  // The empty list of removed nodes shows that the bubble drawn with the click became the saved
  // message in place.
  expect([texts().at(-1), statusLine(), field().value, gone]).toEqual(["Привет", "", "", []]);
  server.old = null;
  // each letter finds the device full, and one sentence is enough
  const full = "На устройстве закончилось место. Освободите память и повторите.";
  await vi.waitFor(() => expect(notices).toEqual([full]));

  answer = "lost";
  type("#messageInput", "Пока");
  press();
  await vi.waitFor(() => expect(notices.at(-1)).toBe("сервер его пока не подтвердил"));
  // Nobody knows yet whether the message arrived, so the text is back in the field.
  expect(field().value).toBe("Пока");
  await page.refreshMessages();
  // The refresh finds the message in the thread, so the text in the field was the same one and is
  // cleared. Left there, it would be sent twice.
  expect([texts().slice(-2), field().value]).toEqual([["Привет", "Пока"], ""]);

  // a photo that is chosen meanwhile belongs to another message, and stays
  let fail = () => {};
  // The third send fails only when the test says so, which leaves time to choose a photo in
  // between.
  answer = new Promise<void>((_, reject) => {
    fail = () => reject(new Error("сервер его пока не подтвердил"));
  });
  type("#messageInput", "Пока!");
  press();
  await find<HTMLInputElement>("#chatUpload").quilbaAttachFile?.(new File(["!"], "Поход.jpg", { type: "image/jpeg" }));
  fail();
  await vi.waitFor(() => expect(field().value).toBe("Пока!"));
  await page.refreshMessages();
  // The message turns out to have arrived, but the photo was chosen after it had left. Clearing up
  // may remove the text and must not touch the photo.
  expect(find("#attachmentPreview b").textContent).toBe("Поход.jpg");
});

test("whoever has read further up on a slow line sees his own message before the server answers", async () => {
  const { api } = server;
  server.api = async (path, body, options) => {
    // A request that insists on the server never gets an answer, so whatever appears has to come
    // from the other requests and from the page itself.
    if (options?.serverFirst) return new Promise(() => undefined);
    const page = await api(path, body, options);
    if (!path.includes("around") || !isRecord(page)) return page;
    // The page around m1 says that it doesn't reach the newest message. An own message can't be
    // joined to it without a gap, so the newest page has to be loaded first.
    return {
      ...page,
      messages: several(1),
      window: { beforeCursor: null, afterCursor: "m1", atOldest: true, atNewest: false },
    };
  };
  // The queue never confirms either, so the bubble can't depend on it.
  const page = await setUp({ enqueue: () => new Promise(() => undefined) });
  await page.openChat("c1", "m1");
  expect(texts()).toEqual(["сообщение 1"]);
  type("#messageInput", "Привет");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(texts()).toEqual([...several(3).map(({ body }) => body), "Привет"]));
});

test("a text that a full device could keep only in part is whole when its conversation opens again", async () => {
  const page = await setUp({ enqueue: async () => ({ entry: { status: "sent" } }) });
  // Checks on the way that the text of c1 doesn't show in c2.
  const comeBack = async () => {
    await page.openChat("c2");
    expect(field().value).toBe("");
    await page.openChat("c1");
  };
  await page.openChat("c1");
  // This beginning still finds room. From here on the store holds a text that is older than the
  // field, and opening must not prefer it.
  type("#messageInput", "При");
  await page.draftSaved();
  const clearUp = fillDevice();
  onTestFinished(clearUp);
  type("#messageInput", "Привет, как дела");
  page.beginMessageReply(state.messages[1]);
  await page.draftSaved();
  await comeBack();
  expect(field().value).toBe("Привет, как дела");
  expect(find("#replyComposer").textContent).toContain("сообщение 2");
  expect(notices).toHaveLength(1);

  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(field().value).toBe(""));
  await comeBack();
  // The store may still hold the beginning of the sent text, as the device is full. It must not
  // come back as a draft.
  expect(field().value).toBe("");

  type("#messageInput", "Отсюда");
  await page.draftSaved();
  await page.openChat("c2");
  // There is room again, but the text from here was never stored, while the other window now saves
  // its own.
  clearUp();
  // somebody has written in another window meanwhile
  await page.otherWindow.read(me, "chat", "c1");
  await page.otherWindow.save(me, "chat", "c1", "Из другого окна", "r1");
  await page.openChat("c1");
  await page.draftSaved();
  // The field shows what the writer had typed here, the store keeps the text of the other window
  // as the draft, and the strip offers both.
  expect([field().value, (await page.otherWindow.read(me, "chat", "c1"))?.body]).toEqual(["Отсюда", "Из другого окна"]);
  expect(find(".draft-versions-strip").hidden).toBe(false);
});

test.each(["sent", "erased"])("another window's text stays, though what was %s here found no room", async (way) => {
  const page = await setUp({ enqueue: async () => ({ entry: { status: "sent" } }) });
  await page.openChat("c1");
  const clearUp = fillDevice();
  onTestFinished(clearUp);
  type("#messageInput", "Привет");
  // The text is held by the page alone, since the device had no room. Whichever way it ends, that
  // copy has to end as well, or it would cover the next draft.
  await page.draftSaved();
  if (way === "sent") find<HTMLButtonElement>("#sendForm [type=submit]").click();
  else type("#messageInput", "");
  await vi.waitFor(() => expect(field().value).toBe(""));
  await page.openChat("c2");
  clearUp();
  // Saves two texts in turn under different revisions, desk_10 and desk_15. The second round shows
  // that opening the conversation once hasn't made the page hold on to the first text.
  for (const text of ["Из другого", "Из другого окна"]) {
    await page.otherWindow.save(me, "chat", "c1", text, `desk_${text.length}`);
    await page.openChat("c1");
    expect(field().value).toBe(text);
    await page.openChat("c2");
  }
});

test.each([
  ["grown", ["Буду в семь"]],
  ["gone out", []],
])("a text that found no room doesn't come back as it was, once it has %s beside another", async (way, copies) => {
  // Marks exactly the sent revision in the store, so the text of the other window isn't affected
  // by it.
  const enqueue = async ({ revision }: OutgoingMessage) => page.otherWindow.sent(me, "chat", "c1", revision);
  const page = await setUp({ enqueue });
  await page.openChat("c1");
  const clearUp = fillDevice();
  onTestFinished(clearUp);
  type("#messageInput", "Буду");
  await page.draftSaved();
  await page.openChat("c2");
  clearUp();
  await page.otherWindow.save(me, "chat", "c1", "Из другого окна", "r1");
  await page.openChat("c1");
  // Now that there is room, the held text is stored beside that of the other window. Only then can
  // it grow or go out as a version.
  await page.draftSaved();
  if (way === "grown") type("#messageInput", "Буду в семь");
  else find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await page.draftSaved();
  await page.openChat("c2");
  await page.openChat("c1");
  await page.draftSaved();
  const { body, conflicts = [] } = (await page.otherWindow.read(me, "chat", "c1")) ?? {};
  // The list of versions tells the cases apart. A grown text is there once, in its longer form and
  // without the old beginning, and a sent one isn't there at all.
  expect([field().value, body, conflicts.map((copy) => copy.body)]).toEqual([
    "Из другого окна",
    "Из другого окна",
    copies,
  ]);
});

test.each(["c1", "c2"])("a text whose sending fails late finds its writer, who is in %s by then", async (chat) => {
  let fail: (() => void) | undefined;
  const enqueue = () =>
    new Promise((_, reject) => {
      // Keeps the way to fail, so the test can let the error come when the writer has moved on.
      fail = () => reject(new Error("сервер его пока не подтвердил"));
    });
  const page = await setUp({ enqueue });
  const open = async (id: string) => {
    void page.openChat(id);
    await untilOpen(id);
  };
  await page.openChat("c1");
  // The device is full from here on, so the failed text and its answer can come back only from the
  // memory of the page.
  onTestFinished(fillDevice());
  type("#messageInput", "Буду в семь");
  page.beginMessageReply(state.messages[1]);
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(fail).toBeDefined());
  await open("c2");
  await open("c1");
  // While a message is leaving, its text isn't offered again, even when its conversation is opened
  // anew.
  expect(field().value).toBe("");
  type("#messageInput", "И Вера");
  if (chat === "c2") await open("c2");
  // The failure comes while c1 is open in one case and c2 in the other. With c2 open, the text
  // must not land in the field of the wrong conversation.
  fail?.();
  await vi.waitFor(() => expect(notices.at(-1)).toBe("сервер его пока не подтвердил"));
  if (chat === "c2") await open("c1");
  // The failed text stands first and the newer one follows on its own line, so the order in which
  // they were written is kept.
  expect(field().value).toBe("Буду в семь\nИ Вера");
  expect(find("#replyComposer").textContent).toContain("Ответ");
  type("#messageInput", "Буду в семь\nИ Вера!");
  await open("c2");
  await open("c1");
  // The joined text is an ordinary draft now: a change to it survives leaving and coming back, and
  // the failed text isn't added a second time.
  expect(field().value).toBe("Буду в семь\nИ Вера!");
});

test("another window's text stays, though what was sent here before it is still leaving", async () => {
  const page = await setUp({ enqueue: () => new Promise(() => undefined) });
  await page.openChat("c1");
  type("#messageInput", "Вот фото");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  type("#messageInput", "Буду");
  // Waits until the second text is stored. The other window then replaces a draft that really
  // stood there, and not one on its way.
  await vi.waitFor(async () => expect((await page.otherWindow.read(me, "chat", "c1"))?.body).toBe("Буду"));
  await page.openChat("c2");
  await page.otherWindow.save(me, "chat", "c1", "Буду в семь", "desk_1");
  void page.openChat("c1");
  await untilOpen("c1");
  // The message that is still leaving has its own text, older than this draft, so it must not hold
  // back what the other window wrote later.
  expect(field().value).toBe("Буду в семь");
});

test("a text that an earlier release may have sent from a full device goes out as the same message", async () => {
  const sent: OutgoingMessage[] = [];
  const { openChat, otherWindow } = await setUp({ enqueue: async (one) => sent.push(one) });
  await otherWindow.save(me, "chat", "c1", "Уже еду", "phone_7_desk_2");
  await openChat("c1");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // The revision phone_7_desk_2 goes on from something, and its first part, phone_7, becomes the
  // id. If the server already has a message with this id, the two can be matched.
  expect(sent[0]?.id).toBe("phone_7");
});

test("a photo that a killed page has left beside the draft of a sent message stays", async () => {
  const page = await setUp();
  await page.otherWindow.save(me, "chat", "c1", "", "r1");
  // The file carries r2 while the draft is r1. It was chosen for a later message than the one that
  // was sent.
  await attachmentStoresOf(page.device).files.save(me, "chat", "c1", new File(["!"], "Поход.jpg"), "r2");
  await page.openChat("c1");
  await vi.waitFor(() => expect(find("#attachmentPreview b").textContent).toBe("Поход.jpg"));
  // The arrival of r1 in the history clears what belongs to r1. The file has another revision and
  // stays.
  server.threads.c1?.push(message(4, { id: "r1", sender: me, body: "" }));
  await page.refreshMessages();
  expect(find("#attachmentPreview b").textContent).toBe("Поход.jpg");
});

test("text and answer come back with the conversation", async () => {
  const first = await setUp();
  await first.openChat("c1");
  // The text looks like markup. It has to come back letter by letter, although the screen is built
  // as HTML around it.
  type("#messageInput", "<b>не конец</b>");
  first.beginMessageReply(state.messages[0]);
  await first.draftSaved();
  await first.openChat("c2");
  expect(field().value).toBe("");
  await first.openChat("c1");
  expect(field().value).toBe("<b>не конец</b>");
  expect(find("#replyComposer").textContent).toContain("сообщение 1");
});

/** The device takes its time to find the draft of this conversation. */
async function setUpSlow(slow: string) {
  let release = () => {};
  // Each read of the slow draft waits for this one promise, so after the release later reads go
  // through at once.
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  const conversation = await setUp();
  const { readDraft } = conversation.drafts;
  // Replaced on the object that the conversation was given, so this works only as long as the
  // conversation looks up readDraft when it needs it.
  conversation.drafts.readDraft = async (owner, scope, target) => {
    if (target === slow) await held;
    return readDraft(owner, scope, target);
  };
  return { ...conversation, release };
}

test("a poll that comes while the next conversation restores its draft leaves it nothing undrawn", async () => {
  const { openChat, refreshMessages, release } = await setUpSlow("c2");
  await openChat("c1");
  const opening = openChat("c2");
  // The pane is inert from the start of an opening until the draft is restored, so this waits for
  // the middle of it.
  await vi.waitFor(() => expect(find("#chatSpace").inert).toBe(true));
  await refreshMessages();
  expect(texts()).not.toContain("другая переписка");
  release();
  await opening;
  await refreshMessages();
  // The poll during the opening may have fetched the message of c2 already. It must not be taken
  // for drawn then, or the list would stay empty now.
  expect(texts()).toEqual(["другая переписка"]);
});

test("a conversation opened while another one restores its draft is the one that stays", async () => {
  const { release, ...conversation } = await setUpSlow("c1");
  const slow = conversation.openChat("c1");
  await conversation.openChat("c2");
  release();
  await slow;
  expect(texts()).toEqual(["другая переписка"]);
  expect(find("#sendForm").dataset.target).toBe("c2");
  // The opening that came back late has neither drawn its conversation over the other one nor left
  // the pane locked.
  expect(find("#chatSpace").inert).toBe(false);
});

/** A second of silence. */
function silence(): string {
  // Room for a header of 44 bytes and 8000 samples of one byte each. Samples of this size have no
  // sign, so 128 is the middle, which is silence.
  const bytes = new Uint8Array(44 + 8000).fill(128);
  const view = new DataView(bytes.buffer);
  bytes.set(new TextEncoder().encode("RIFF"), 0);
  bytes.set(new TextEncoder().encode("WAVEfmt "), 8);
  bytes.set(new TextEncoder().encode("data"), 36);
  // Numbers in this format stand with the lowest byte first. The length at 4 leaves out the first
  // eight bytes: 44 + 8000 - 8 = 8036. With 8000 samples a second the sound lasts one second.
  for (const [at, value] of [
    [4, 8036],
    [16, 16],
    [24, 8000],
    [28, 8000],
    [40, 8000],
  ] as const)
    view.setUint32(at, value, true);
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ] as const)
    view.setUint16(at, value, true);
  return URL.createObjectURL(new Blob([bytes], { type: "audio/wav" }));
}

test("a voice message plays on while news arrive above, below and in its own bubble", async () => {
  const localUrl = silence();
  const voice = message(2, { sender: me, body: "", media: "f1", media_mime: "audio/wav", receipt: "sent", deleted: 0 });
  server.threads.c1 = [message(1), voice, message(3)];
  // The row of the queue and the message of the server share their id, so they are one bubble,
  // with the sound taken from the device.
  const row = queuedRow(voice, { media: "f1", media_mime: "audio/wav", queueStatus: "sent", localUrl });
  const { openChat, refreshMessages } = await setUp({
    readQueued: async () => [row],
    // The sound repeats, so that it can't reach its end during the test and look like a player
    // that was stopped.
    queuedMedia: ({ localUrl }) => html`<div class="message-media"><audio loop src="${localUrl}"></audio></div>`,
  });
  await openChat("c1");
  const player = find<HTMLAudioElement>("audio");
  // nothing stands where nothing was written
  expect(player.parentElement?.nextSibling).toBe(player.closest("article")?.querySelector("footer"));
  // sound needs a gesture
  await userEvent.click(field());
  await player.play();
  // One refresh takes a message away above, adds one below and changes the receipt in the bubble
  // itself.
  server.threads.c1 = [{ ...voice, receipt: "read" }, message(3), message(4)];
  await refreshMessages();
  expect(texts()).toEqual(["сообщение 3", "сообщение 4"]);
  expect(find(".message-receipt").getAttribute("aria-label")).toBe("Прочитано");
  // It has to be the same element. A player that is taken out of the page stops, so a new bubble
  // with equal markup wouldn't do.
  expect(find("audio")).toBe(player);
  expect(player.paused).toBe(false);
});

test("a photo that can't be shown is offered as a file", async () => {
  const { openChat } = await setUp();
  server.threads.c1 = [message(1, { media: "f1", media_mime: "image/heic" })];
  await openChat("c1");
  await vi.waitFor(() => expect(find(".message-media > a").textContent).toBe("▤ Открыть документ / файл"));
});

test("a photo that can't be shown is a file also while it waits", async () => {
  // The address names no picture the browser could load, so the bubble falls back to a link, which
  // keeps the name of the file for saving.
  const photo = { media: "local:m4", media_mime: "image/heic", media_name: "Чайка.heic", localUrl: "blob:heic" };
  const { openChat } = await setUp({
    readQueued: async () => [queuedRow(message(4), photo)],
    queuedMedia: queuedMediaHtml,
  });
  await openChat("c1");
  await vi.waitFor(() => expect(find<HTMLAnchorElement>(".message-media > a").download).toBe("Чайка.heic"));
});

test("a pinned message is named by its beginning, which ends with no half of an emoji", async () => {
  const { openChat } = await setUp();
  // The emoji consists of two code units, the 90th and the 91st. A cut after 90 would leave half
  // of it, so the name ends after 89 letters.
  server.threads.c1 = [message(1, { pinned: 1, body: `${"а".repeat(89)}😀 и дальше` })];
  await openChat("c1");
  await vi.waitFor(() => expect(find("#pinnedMessages").textContent).toBe(`⚑ ${"а".repeat(89)}`));
});

test("a place that the server doesn't take isn't told with each refresh, a new one is told at once", async () => {
  const { openChat, refreshMessages } = await setUp();
  const told: unknown[] = [];
  const { api } = server;
  server.api = async (path, body) => {
    // Only the reading place is refused; all other requests work as before.
    if (!isRecord(body) || body.action !== "read_at") return api(path, body);
    told.push(body.value);
    throw new Error("no connection");
  };
  await openChat("c1");
  for (let count = 0; count < 20; count += 1) await refreshMessages();
  // One opening and twenty refreshes lead to three attempts at least and seven at most. So the
  // page does try again, but not with each refresh.
  expect(told.length).toBeGreaterThan(2);
  expect(told.length).toBeLessThan(8);
  server.threads.c1?.push(message(4));
  await refreshMessages();
  // A later place doesn't wait for the pause that the failures have caused.
  expect(told.at(-1)).toBe(message(4).created);
});

test.each([
  ["receipts", { demoReceipts: 1 }, "demo-receipts"],
  ["places", {}, "chat-options"],
])("whoever looks only for a moment has read what he saw; the server takes %s", async (_, capabilities, path) => {
  const { api } = server;
  let answer = (_reply: unknown) => {};
  const told: string[] = [];
  server.api = async (asked, body) => {
    // Adds the capabilities of the case to every answer, from which the conversation learns which
    // way of telling the server understands.
    if (body === undefined)
      return { ...Object(await api(asked)), capabilities: { windowedHistory: 1, ...capabilities } };
    told.push(asked);
    // The answer waits until the reader has gone.
    return new Promise((resolve) => {
      answer = resolve;
    });
  };
  // the device is still busy with the page when the reader goes
  const reconcile = () => new Promise(() => {});
  // Takes away the substitute for receipts that setUp would give, as its observe does nothing and
  // the server would hear nothing.
  const { openChat, flushThreadPosition, closeConversation } = await setUp({ reconcile, receipts: undefined });
  const newest = message(3).created;
  const row = { ...state.chats[0], unread: 3, read_at: start, updated: newest } as InboxRow;
  state.chats = [row];
  // Not awaited, because with a reconcile that never ends the opening may not end either.
  void openChat("c1");
  await vi.waitFor(() => expect(texts()).toHaveLength(3));
  await flushThreadPosition();
  // The conversation is closed before the server has confirmed, so the later answer must find its
  // row without an open chat.
  closeConversation();
  state.chat = null;
  expect(told).toEqual([path]);
  answer({ ok: true, readAt: newest });
  // The unread number falls once the answer comes, and to the place that the answer names. Telling
  // the place twice would show in the count below.
  await vi.waitFor(() => expect(state.chats[0]).toMatchObject({ unread: 0, read_at: newest }));
  expect(told).toHaveLength(1);
});

test("a search shows what the server finds, and its end the conversation again", async () => {
  server.threads.c1 = [
    message(1, { body: "чай" }),
    message(2),
    message(3, { body: "ещё чай" }),
    message(4, { body: "чай?" }),
  ];
  const { openChat } = await setUp();
  await openChat("c1");
  // Two inputs follow each other without a pause, as in quick typing. The result has to be that of
  // the second text.
  type("#threadSearch", "ча");
  type("#threadSearch", "чай");
  // Three messages contain the word, but a page has two, so the line counts two and says that
  // there are more.
  await vi.waitFor(() => expect(statusLine()).toContain("Найдено: 2 · доступны предыдущие совпадения"));
  expect(texts()).toEqual(["ещё чай", "чай?"]);
  find("#loadOlder").click();
  // The older match is put above the others, and with the last page the button goes.
  await vi.waitFor(() => expect(texts()).toEqual(["чай", "ещё чай", "чай?"]));
  expect(find("#loadOlder").hidden).toBe(true);
  type("#threadSearch", "кофе");
  await vi.waitFor(() => expect(find("#messages").textContent).toContain("Совпадений нет"));
  type("#threadSearch", "");
  await vi.waitFor(() => expect(texts()).toHaveLength(4));

  // who writes wants to see what he has written
  type("#threadSearch", "чай");
  await vi.waitFor(() => expect(texts()).toEqual(["ещё чай", "чай?"]));
  type("#messageInput", "привет");
  find<HTMLButtonElement>("#sendForm [type=submit]").click();
  // Sending leaves the search within the click: the field is empty and the own message is drawn.
  // The rest of the history follows when it has been loaded.
  expect(texts().at(-1)).toBe("привет");
  expect(find<HTMLInputElement>("#threadSearch").value).toBe("");
  await vi.waitFor(() => expect(texts()).toContain("сообщение 2"));
});

test("a search through a whole history tells how far it has come, and shows nothing else meanwhile", async () => {
  const day = 86_400_000;
  // One message a day, so that each page of two reaches back two days and the progress can be told
  // by a date.
  server.threads.c1 = several(6).map((one, index) => ({ ...one, created: start + index * day }));
  Object.assign(server.threads.c1[0] ?? {}, { favorite: 1 });
  const { openChat } = await setUp();
  await openChat("c1");
  const { api } = server;
  let answer = () => {};
  server.api = async (path, body) => {
    // Every page waits for its own call of answer, which lets the test look at the state between
    // two pages.
    if (path.startsWith("thread?")) await new Promise<void>((resolve) => (answer = resolve));
    return api(path, body);
  };
  find("#starFilter").click();
  // The marked message was loaded with the conversation, so it shows before any page of the search
  // has come.
  await vi.waitFor(() => expect(texts()).toEqual(["сообщение 1"]));
  // The first page has messages 5 and 6, and the older one is four days after the start, on the
  // 22nd. The next has 3 and 4 and reaches the 20th. The last one has no cursor, so the search is
  // complete.
  for (const reached of ["22.12.2025", "20.12.2025"]) {
    answer();
    await vi.waitFor(() => expect(statusLine()).toBe(`Ищем… Проверено до ${reached}`));
  }
  answer();
  await vi.waitFor(() => expect(statusLine()).toBe("Избранных сообщений: 1 · вся история проверена"));

  type("#threadSearch", "01.01.2025");
  // Nothing was found yet and the search isn't over, so neither the old result nor a word about no
  // matches may stand here.
  await vi.waitFor(() => expect(find("#messages").textContent).toBe("Поиск продолжается…"));
});

test("an older server gives plain pages, without a word of it", async () => {
  server.isWindowed = false;
  server.threads.c1 = several(5);
  const { openChat, refreshMessages } = await setUp();
  await openChat("c1");
  // An older server gives the last two messages of five, and the line stays empty, as this is no
  // failure.
  expect(texts()).toEqual(["сообщение 4", "сообщение 5"]);
  expect(statusLine()).toBe("");
  find("#loadOlder").click();
  await vi.waitFor(() => expect(texts()).toHaveLength(4));
  server.threads.c1.push(message(6));
  await refreshMessages();
  // The refresh brings messages 5 and 6 only. The pages loaded before stay, and message 5, which
  // is in both, isn't doubled.
  expect(texts()).toEqual([2, 3, 4, 5, 6].map((number) => `сообщение ${number}`));
});

test("a change is shown at once and stays, whatever older pages still arrive; a refused one is taken back", async () => {
  const { openChat, refreshMessages, changeMessage } = await setUp();
  await openChat("c1");
  const second = () => texts()[1];
  const before = second();
  // Holds both ends of the latest save, so the test decides when and how it is settled.
  let settle = { done: () => {}, fail: (_: Error) => {} };
  const save = () => new Promise<void>((done, fail) => (settle = { done, fail }));

  const refused = changeMessage("m2", withText("исправлено"), save);
  expect(second()).toBe("исправлено");
  server.threads.c1?.push(message(4));
  await refreshMessages();
  // The page that came meanwhile still has the old text. As long as the change isn't settled, it
  // is laid over what arrives.
  expect(second()).toBe("исправлено");
  settle.fail(new Error("Нет связи"));
  await expect(refused).rejects.toThrow("Нет связи");
  expect(second()).toBe(before);

  // a slow line: the device answers with its older copy
  server.isCopy = true;
  const saved = changeMessage("m2", withText("исправлено"), save);
  // Lets the second save begin first. Until then settle may still belong to the refused one, and
  // calling it would do nothing.
  await new Promise((resolve) => setTimeout(resolve));
  settle.done();
  await saved;
  server.threads.c1?.push(message(5));
  await refreshMessages();
  // The new message of that page is taken over although its older text of m2 is not.
  expect(texts()).toHaveLength(5);
  expect(second()).toBe("исправлено");
  // then the server has the last word
  server.isCopy = false;
  server.threads.c1?.splice(1, 1, message(2, { body: "исправлено с телефона" }));
  await refreshMessages();
  // A page from the server itself ends the hold on the change, so a correction made elsewhere can
  // be seen.
  expect(second()).toBe("исправлено с телефона");
});

test("a change on an older plain page stays there", async () => {
  server.isWindowed = false;
  server.threads.c1 = several(4);
  const { openChat, refreshMessages, changeMessage } = await setUp();
  await openChat("c1");
  find("#loadOlder").click();
  await vi.waitFor(() => expect(texts()).toHaveLength(4));
  // With pages of two, m1 and m2 are on the older page, which a refresh doesn't load again. Their
  // changes have to be kept in the loaded messages themselves.
  await changeMessage("m1", withText("исправлено"), async () => undefined);
  await changeMessage("m2", hidden, async () => undefined);
  await refreshMessages();
  expect(texts()).toEqual(["исправлено", "сообщение 3", "сообщение 4"]);
});

test("bubbles of one person are joined, and one that leaves changes only its neighbour", async () => {
  server.threads.c1 = [...several(4), message(5, { sender: me }), message(6, { sender: me })];
  const { openChat, refreshMessages } = await setUp();
  await openChat("c1");
  const joined = () => [...document.querySelectorAll<HTMLElement>(".joined")].map((row) => row.dataset.messageId);
  // The first bubble of each person stands alone: m1 begins the one series and m5 the other.
  expect(joined()).toEqual(["m2", "m3", "m4", "m6"]);
  const changed = new Set<Node>();
  const observer = new MutationObserver((records) => {
    for (const { target } of records) changed.add(target);
  });
  observer.observe(find("#messages"), { attributes: true, childList: true, subtree: true });
  server.threads.c1.shift();
  await refreshMessages();
  observer.disconnect();
  expect(joined()).toEqual(["m3", "m4", "m6"]);
  // Removing m1 touches the list and m2, which now begins the series. A further node here would
  // mean that bubbles are drawn again without need.
  expect([...changed]).toEqual([find("#messages"), find('[data-message-id="m2"]')]);
});

test("a quote leads to its message, however many plain pages lie between", async () => {
  server.isWindowed = false;
  server.threads.c1 = several(25);
  const { openChat, jumpToReplyOriginal } = await setUp();
  await openChat("c1");
  await jumpToReplyOriginal("m1");
  // Pages have two messages, so 23 of the 25 are still to come, in twelve requests. One press
  // stops before that and says so, and the second goes on from there.
  expect(notices).toEqual(["Загружена часть истории. Нажмите на цитату ещё раз для продолжения."]);
  await jumpToReplyOriginal("m1");
  expect(document.querySelector('[data-message-id="m1"]')).not.toBeNull();
  await jumpToReplyOriginal("gone");
  // By now the whole history is loaded, so an id that isn't found is reported as unavailable and
  // not as something to press for again.
  expect(notices[1]).toBe("Исходное сообщение недоступно в загруженной истории.");
});

test("a conversation that does not come can be asked for while a poll still waits", async () => {
  const { openChat, refreshMessages } = await setUp();
  const { api } = server;
  server.api = async () => Promise.reject(new Error("Нет связи"));
  await openChat("c1");
  expect(find("#messages [role=alert]").textContent).toBe("Нет связи");
  server.api = () => new Promise(() => undefined);
  // This poll never gets an answer, so it can't be awaited.
  refreshMessages();
  await new Promise((resolve) => setTimeout(resolve));
  server.api = api;
  // The button starts a request of its own. If it joined the waiting poll, the conversation would
  // never appear.
  find("#latestMessages").click();
  await vi.waitFor(() => expect(texts()).toHaveLength(3));
});

test("a poll calls nobody back to a button that was pressed while the conversation opened", async () => {
  const bookmarks = {
    ...createThreadViewStore(),
    // The bookmark is read during the opening, which makes this the place to press a button before
    // the opening has ended.
    async read() {
      find("#chatEmoji").focus();
      return { epoch: 0, token: null, value: null };
    },
  };
  const { openChat, refreshMessages } = await setUp({ bookmarks });
  await openChat("c1");
  // like a microphone that waits for its permission
  find<HTMLButtonElement>("#chatEmoji").blur();
  await refreshMessages();
  // The button has lost the focus since, and the poll must not give it back because of what it
  // remembers from the opening.
  expect(document.activeElement?.localName).toBe("body");
});

test("a queue that cannot be read keeps nobody from reading the conversation", async () => {
  const { openChat, refreshMessages } = await setUp({ readQueued: async () => Promise.reject(new Error("storage")) });
  await openChat("c1");
  server.threads.c1?.push(message(4));
  await refreshMessages();
  // The failure of the queue doesn't reach the caller of the refresh, and the new message is drawn
  // all the same.
  expect(texts()).toHaveLength(4);
});

test("why a message doesn't leave stays over the history for as long as it waits", async () => {
  let waiting = [queuedRow(message(9))];
  const { openChat, refreshMessages } = await setUp({
    readQueued: async () => waiting,
    queuedControls: () => html`<button data-queue-retry></button>`,
  });
  await openChat("c1");
  // The reason stands in the status line itself, put there by hand, and the refresh has to show it
  // instead of clearing the line.
  find("#syncStatus").dataset.trouble = "Собеседник не принимает голосовые сообщения.";
  await refreshMessages();
  expect(statusLine()).toBe("Собеседник не принимает голосовые сообщения.");
  waiting = [];
  // Refreshes again with each attempt, because the line becomes empty only after the queue was
  // read without the message.
  await vi.waitFor(async () => {
    await refreshMessages();
    expect(statusLine()).toBe("");
  });
});

test("a chat that is found late takes nobody out of the one he has opened meanwhile", async () => {
  const { openChat, startChat } = await setUp();
  await openChat("c1");
  const { api } = server;
  let answer = () => {};
  const late = new Promise((resolve) => (answer = () => resolve({ id: "c3" })));
  // Looking for the chat waits, while the threads are still answered, so the other conversation
  // can open in between.
  server.api = async (path, body) => (path === "chats" ? late : api(path, body));
  const start = startChat("vera");
  await openChat("c2");
  answer();
  await start;
  // The late answer names c3, but the reader has chosen c2 since, and his later choice counts.
  expect(state.chat).toBe("c2");
});

test("the dialog stays until the chat is found; whoever has closed it or gone on in it stays where he is", async () => {
  const { openChat, startChat } = await setUp();
  await openChat("c1");
  const { api } = server;
  const dialog = elementOf(html`<dialog id="modal"><h2>Кресло</h2></dialog>`) as HTMLDialogElement;
  document.body.append(dialog);
  // Three ways to spend the wait: closing the dialog, going on to other contents in it, and doing
  // nothing. The second one shows that an open dialog alone isn't proof enough that the reader
  // still waits.
  const goneOn = [() => dialog.close(), () => fill(dialog, html`<h2>Диван</h2>`), () => undefined];
  for (const goOn of goneOn) {
    // The first way has closed the dialog, and showModal can't be relied on for one that is open
    // already, so it is opened only when needed.
    if (!dialog.open) dialog.showModal();
    let answer = () => {};
    const late = new Promise((resolve) => (answer = () => resolve({ id: "c2" })));
    server.api = async (path, body) => (path === "chats" ? late : api(path, body));
    const start = startChat("vera");
    expect([dialog.open, state.chat]).toEqual([true, "c1"]);
    goOn();
    answer();
    await start;
    // Only the reader who did nothing is taken to c2. This way comes last, so the others both
    // begin and end in c1.
    expect(state.chat).toBe(goOn === goneOn[2] ? "c2" : "c1");
  }
  expect(dialog.open).toBe(false);
  dialog.remove();
});

test("without a network a person opens whose chat the device knows", async () => {
  const { startChat } = await setUp();
  server.api = async (path) => {
    // The list that the device answers with knows vera as the peer of c2, and that is enough to
    // open her chat when the server can't be asked.
    if (path === "inbox") return [{ id: "c2", scope: "chat", peer: "vera", context: "Лыжи" }];
    throw new ApiError("Подтверждение отправки не получено", 503);
  };
  await startChat("vera");
  expect(state.chat).toBe("c2");
  // Nobody in the list is gleb, so his chat can't be found without the server, and the error says
  // that.
  await expect(startChat("gleb")).rejects.toThrow("Не удалось связаться с сервером");
});

test("the text goes to the server after a pause, once; its message names that copy", async () => {
  const sent: OutgoingMessage[] = [];
  const { openChat } = await setUp({ enqueue: async (one) => sent.push(one) });
  await openChat("c1");
  for (const text of ["п", "пр", "привет"]) type("#messageInput", text);
  const copies = () => server.posts.filter(({ body }) => isRecord(body) && body.action === "draft");
  // Three texts follow each other, but one copy is sent, with the last of them. The longer limit
  // leaves room for the pause before it.
  await vi.waitFor(() => expect(copies()).toHaveLength(1), 3000);
  expect(copies()[0]).toMatchObject({ path: "chat-options", body: { scope: "chat", target: "c1", value: "привет" } });

  type("#messageInput", "привет!");
  for (const text of ["привет!", "и ещё"]) {
    type("#messageInput", text);
    find<HTMLButtonElement>("#sendForm [type=submit]").click();
    await vi.waitFor(() => expect(field().value).toBe(""));
  }
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  const [copy] = copies().map(({ body }) => (isRecord(body) ? String(body.revision) : ""));
  // Both messages go on from the revision of the copy, so the server can tell that its copy is
  // older than either of them.
  expect(sent.map(({ revision }) => goesOnFrom(revision, copy ?? ""))).toEqual([true, true]);
  // The messages are still two different ones: the second doesn't go on from the first.
  expect(goesOnFrom(sent[0]?.revision ?? "", sent[1]?.revision ?? "")).toBe(false);
  // The later texts left as messages before their pause was over, so no further copy was needed.
  expect(copies()).toHaveLength(1);
});

test("a text that an earlier release went on with replaces its beginning on the server", async () => {
  const { openChat, otherWindow } = await setUp();
  // The two revisions have nothing in common, so they don't show which text came later. That the
  // stored text begins with the one of the server has to decide.
  await otherWindow.save(me, "chat", "c1", "Буду в семь", "47616bd8");
  Object.assign(state.chats[0] as InboxRow, { draft: "Буду", draft_revision: "db09744d" });
  await openChat("c1");
  expect(field().value).toBe("Буду в семь");
  const copy = { action: "draft", value: "Буду в семь", revision: "47616bd8" };
  await vi.waitFor(
    () => expect(server.posts).toContainEqual({ path: "chat-options", body: expect.objectContaining(copy) }),
    3000,
  );
});

test("messages are picked until one is answered or another conversation opens", async () => {
  const boxes = () =>
    [...document.querySelectorAll<HTMLInputElement>("[data-select-message]")].map((box) => box.checked);
  const press = (command: string) => find<HTMLButtonElement>(`[data-selection="${command}"]`).click();
  const conversation = await setUp();
  await conversation.openChat("c1");
  // Beginning with m2 opens the boxes of all messages and ticks this one.
  await conversation.selectMessages("m2");
  expect(boxes()).toEqual([false, true, false]);
  // a poll brings a message, and a tick of a hand is no part of what it draws
  find("[data-select-message=m3]").click();
  server.threads.c1?.push(message(4));
  await conversation.refreshMessages();
  // The tick on m3 was set by hand and is in no markup, so drawing the list again must not lose
  // it. The new message comes unticked.
  expect(boxes()).toEqual([false, true, true, false]);
  // Leaves m3 as the only picked message, which is the one the answer then quotes.
  find("[data-select-message=m2]").click();
  press("reply");
  expect(boxes()).toEqual([]);
  expect(find("#replyComposer").textContent).toContain("сообщение 3");

  await conversation.selectMessages("m1");
  // The second round comes back to c1, where m1 was picked, and finds that the choice wasn't kept.
  for (const chat of ["c2", "c1"]) {
    await conversation.openChat(chat);
    expect(boxes()).toEqual([]);
  }
  expect(document.querySelector(".selection-tools, .selecting")).toBeNull();
});

test("what was done to picked messages shows at once, and a failure leaves the rest picked", async () => {
  const api = server.api;
  server.api = async (path, body) => {
    // Refuses the second of the two messages, so the work stops after one success.
    if (isRecord(body) && body.message === "m3") throw new Error("Нет связи");
    return api(path, body);
  };
  const conversation = await setUp();
  await conversation.openChat("c1");
  // Each call adds a message to those already picked.
  for (const id of ["m2", "m3"]) await conversation.selectMessages(id);
  find('[data-selection="favorite"]').click();
  await vi.waitFor(() => expect(notices).toEqual(["Обработано: 1. Нет связи"]));
  // Only m3 stays picked, so pressing again tries the failed one and leaves the other alone.
  expect(find(".selection-tools").textContent).toContain("Выбрано: 1");
  expect([...document.querySelectorAll('.bubble [aria-label="Избранное"]')]).toHaveLength(1);
  expect(server.posts.filter(({ path }) => path === "message-action")).toMatchObject([
    { body: { scope: "chat", target: "c1", message: "m2", action: "favorite", active: true } },
  ]);
});

test("a picked message that somebody deletes holds nobody up; one that was deleted before can be picked", async () => {
  const conversation = await setUp();
  server.threads.c1 = [message(1, { sender: me }), message(2, { sender: me }), message(3, { deleted: 1 })];
  await conversation.openChat("c1");
  for (const id of ["m1", "m2"]) await conversation.selectMessages(id);
  // The poll tells that m1 was deleted, so it leaves the choice. Kept there, it would spoil every
  // action on the rest.
  server.threads.c1[0] = message(1, { sender: me, deleted: 1 });
  await conversation.refreshMessages();
  expect(find(".selection-tools").textContent).toContain("Выбрано: 1");
  // The one message left is the reader's own, so it can still be deleted.
  expect(find<HTMLButtonElement>('[data-selection="delete"]').disabled).toBe(false);
  // Message 3 was deleted before it was picked. The refresh has to tell this from a message that
  // is deleted while it is picked, and keep it.
  find("[data-select-message=m3]").click();
  await conversation.refreshMessages();
  expect(find(".selection-tools").textContent).toContain("Выбрано: 2");
});

test("whoever comes for one message is not shown the newest ones first", async () => {
  const asked: (string | null)[] = [];
  const { api } = server;
  server.api = async (path, body) => {
    // Notes the message that each request for the thread is centred on. A request for the newest
    // page would leave null here.
    if (path.startsWith("thread?")) asked.push(new URLSearchParams(path.slice("thread?".length)).get("around"));
    return api(path, body);
  };
  const conversation = await setUp();
  await conversation.openChat("c1", "m1");
  // A single request, and it asks for m1, so the newest messages were neither fetched nor shown
  // before.
  expect(asked).toEqual(["m1"]);
  expect(texts()).toContain("сообщение 1");
});
