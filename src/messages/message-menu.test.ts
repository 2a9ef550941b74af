import { beforeEach, expect, test, vi } from "vitest";
import type { State } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { chatMessage } from "../chats/chat-testing";
import { fill, html } from "../kit/html";
import type { ChatMessage, InboxRow } from "../model/chat-records";
import { createModal } from "../shell/modal";
import { createMessageMenu } from "./message-menu";
import { reactionBarHtml } from "./message-reactions";

/**
 * The body looks like markup on purpose: the quoted text must show the tags as written.
 */
const message = (more: Partial<ChatMessage> = {}) => chatMessage({ body: "<b>Привет</b>", ...more });
const mine = { sender: "anna" };

let state: State;
let address: { scope: "chat" | "group"; target: string } | null;
let posts: unknown[];
let log: string[];
/** The message as the conversation was told to show it. */
let changed: ChatMessage | null;
/** Answers the next action. */
let answer: () => Promise<unknown>;

/**
 * Throws at once if an element is missing, so a test fails at the selector and not later on a
 * null.
 */
const find = <Kind extends HTMLElement = HTMLElement>(selector: string) => {
  const element = document.querySelector<Kind>(selector);
  if (!element) throw new Error(`no ${selector}`);
  return element;
};
const dialog = () => find<HTMLDialogElement>("#modal");

/**
 * Opens the menu of `shown` in a chat or group. Notices and calls to the conversation go into the
 * one log, so tests can check their order and that nothing else was told.
 */
async function open(shown: ChatMessage, row: Partial<InboxRow> = {}): Promise<void> {
  const { scope = "chat" } = row;
  // A new object for each opening. The menu compares addresses by identity, so even an equal copy
  // would count as another conversation.
  address = { scope, target: "c1" };
  // Reply looks the message up in this list again, so it has to be there.
  state.messages = [shown];
  const chat: InboxRow = { id: "c1", scope, name: "Борис", unread: 0, updated: 1, ...row };
  const notice = (text: string) => log.push(text);
  const app = testApp({
    state,
    api: async (path, body, owner) => {
      // Recorded before the answer, so refused requests are counted as well.
      posts.push([path, body, owner]);
      return answer();
    },
    notice,
    modal: createModal(dialog(), find("#modalBody")),
  });
  const menu = createMessageMenu({
    app,
    dialog: dialog(),
    copyText: async (text) => void log.push(`copy ${text}`),
    conversation: {
      openAddress: () => address,
      currentChat: () => chat,
      async changeMessage(_id, change, save) {
        // The change is applied before saving, as for a result that is shown at once; "changed" is
        // logged only if the save succeeds.
        changed = change(shown);
        await save();
        log.push("changed");
      },
      beginMessageReply: (answered) => log.push(`reply ${answered?.id}`),
      selectMessages: async (id) => void log.push(`select ${id}`),
      forwardMessage: async (id) => void log.push(`forward ${id}`),
      async startChat(peer) {
        // Shares the replaceable answer with the requests, so that beginning a chat can be made to
        // fail.
        await answer();
        log.push(`chat with ${peer}`);
      },
    },
    blockPerson: (peer) => log.push(`block ${peer}`),
  });
  await menu.messageMenu("m1");
}

beforeEach(() => {
  fill(document.body, html`<dialog id="modal"><div id="modalBody"></div></dialog>`);
  state = testState("anna", { chat: "c1" });
  posts = [];
  log = [];
  answer = async () => ({ ok: true });
});

/**
 * The signed-in account is "anna", so this group belongs to somebody else unless a case overrides
 * the owner.
 */
const group = { scope: "group" as const, owner: "vera" };
for (const [name, shown, row, expected] of [
  [
    "somebody's message",
    message(),
    {},
    "select copy screenshot reply forward external important notebook favorite pin private report block translate hide",
  ],
  [
    "an own one",
    message(mine),
    {},
    "select copy screenshot reply forward external important notebook favorite pin translate edit delete hide",
  ],
  [
    "a file without words",
    message({ media: "f", body: "" }),
    {},
    "select screenshot download reply forward external important notebook favorite pin private report block translate hide",
  ],
  [
    "a photo",
    message({ media: "f", media_mime: "image/webp", body: "" }),
    {},
    "select screenshot sticker download reply forward external important notebook favorite pin private report block translate hide",
  ],
  [
    "somebody's group",
    message(),
    group,
    "select copy screenshot reply forward external important notebook favorite private report block translate hide",
  ],
  [
    "the own group",
    message(),
    { ...group, owner: "anna" },
    "select copy screenshot reply forward external important notebook favorite pin private report block translate delete hide",
  ],
  [
    "somebody's channel",
    message(),
    { ...group, format: "Канал" },
    "select copy screenshot forward external important notebook favorite private report block translate hide",
  ],
  ["a deleted message", message({ ...mine, deleted: 1 }), {}, "hide"],
] as const) {
  test(`the menu of ${name}`, async () => {
    await open(shown, row);
    const entries = [...document.querySelectorAll<HTMLElement>("[data-msg]")];
    // Compares the order as well as the choice of entries.
    expect(entries.map((entry) => entry.dataset.msg).join(" ")).toBe(expected);
    // The picker offers eight reactions, and none for a deleted message.
    expect(document.querySelectorAll("[data-reaction]")).toHaveLength(shown.deleted ? 0 : 8);
    expect(find("blockquote").textContent).toBe(shown.deleted ? "Сообщение удалено" : shown.body || "Вложение");
  });
}

/**
 * The count of 2 includes the user's own, so taking it back leaves 1 and the reaction stays
 * visible.
 */
const reactions = [{ emoji: "🔥", count: 2, mine: 1 as const }];
// In the second case both reactions end with a count of 1, so the order comes from comparing the
// emoji strings.
for (const [name, press, fields, shown] of [
  [
    "the own reaction again",
    ['[data-reaction="🔥"]'],
    { action: "reaction", emoji: "🔥", active: false },
    { reactions: [{ emoji: "🔥", count: 1, mine: false }] },
  ],
  [
    "another reaction",
    ['[data-reaction="❤️"]'],
    { action: "reaction", emoji: "❤️", active: true },
    {
      reactions: [
        { emoji: "❤️", count: 1, mine: true },
        { emoji: "🔥", count: 1, mine: false },
      ],
    },
  ],
  ["favourite", ['[data-msg="favorite"]'], { action: "favorite", active: false }, { favorite: 0 }],
  ["pin", ['[data-msg="pin"]'], { action: "pin", active: true }, { pinned: 1 }],
  ["hide", ['[data-msg="hide"]', "#confirmMessageAction"], { action: "hide" }, null],
  ["delete", ['[data-msg="delete"]', "#confirmMessageAction"], { action: "delete" }, { deleted: 1 }],
] as const) {
  test(`${name} is sent for this message and account, and shown`, async () => {
    // An own message, since deletion for everyone needs that here; already a favourite, so
    // pressing the entry takes the mark away.
    const before = message({ ...mine, favorite: 1, reactions });
    await open(before);
    for (const selector of press) find(selector).click();
    // Exactly one entry: success brings no notice of its own.
    await vi.waitFor(() => expect(log).toEqual(["changed"]));
    expect(posts).toEqual([["message-action", { scope: "chat", target: "c1", message: "m1", ...fields }, "anna"]]);
    // Hiding yields null, which means that the message is removed.
    expect(changed).toEqual(shown && { ...before, ...shown });
    expect(dialog().open).toBe(false);
  });
}

test("copy, reply, private answer and block are handed on", async () => {
  for (const [action, done] of [
    ["copy", "copy <b>Привет</b>"],
    ["select", "select m1"],
    ["forward", "forward m1"],
    ["reply", "reply m1"],
    ["private", "chat with boris"],
    ["block", "block boris"],
  ] as const) {
    await open(message());
    find(`[data-msg="${action}"]`).click();
    // Taking the entry off leaves the log empty for the next action in the loop.
    await vi.waitFor(() => expect(log.pop()).toBe(done));
    // Forwarding and blocking don't close the menu themselves, and the functions given here open
    // no other dialog.
    await vi.waitFor(() => expect(dialog().open).toBe(action === "block" || action === "forward"));
  }
});

test("a private chat that can't be begun says why", async () => {
  await open(message());
  answer = async () => Promise.reject(new Error("Пользователь не найден."));
  find('[data-msg="private"]').click();
  // The menu is already closed by then, so the reason has to appear as a notice.
  await vi.waitFor(() => expect(log).toEqual(["Пользователь не найден."]));
});

test("an edit begins with the text as it is, and a refusal leaves it in the form", async () => {
  await open(message({ ...mine, body: "\n первая\nвторая " }));
  find('[data-msg="edit"]').click();
  const field = find<HTMLTextAreaElement>("textarea");
  // The leading line break survives, which depends on the extra one in the textarea's markup.
  expect(field.value).toBe("\n первая\nвторая ");
  field.value = " новый ";
  answer = async () => Promise.reject(new Error("Сообщение удалено."));
  find("[type=submit]").click();
  await vi.waitFor(() => expect(find(".form-error").textContent).toBe("Сообщение удалено."));
  // After a refusal the typed text is still there, with its spaces, and the reason stands in the
  // form and not in a notice.
  expect(field.value).toBe(" новый ");
  expect(log).toEqual([]);
  answer = async () => ({ ok: true });
  find("[type=submit]").click();
  await vi.waitFor(() => expect(log).toEqual(["changed"]));
  expect(changed).toMatchObject({ body: "новый", edited: 1 });
  // The first post was the refused one, so the accepted one is second. It carries the text
  // untrimmed, while the conversation shows it trimmed.
  expect(posts[1]).toMatchObject(["message-action", { action: "edit", body: " новый ", reason: " новый " }, "anna"]);
});

test("only a message with a file may lose its words", async () => {
  for (const media of [null, "f"]) {
    await open(message({ ...mine, media }));
    find('[data-msg="edit"]').click();
    // With a file the text may be emptied; without one the browser insists on it.
    expect(find<HTMLTextAreaElement>("textarea").required).toBe(media === null);
  }
});

const unconfirmed = "Нет подтверждения действия с сообщением «<b>Привет</b>».";

test("a reaction closes the menu at once; a failure is told, and elsewhere with its message", async () => {
  for (const [isThere, told] of [
    [true, ["Нет связи"]],
    [false, [`${unconfirmed} Нет связи`]],
  ] as const) {
    log = [];
    await open(message());
    let fail = () => {};
    // `fail` does nothing until the request is made. No wait follows the click, so the request
    // must begin within the click itself.
    answer = () => new Promise((_, reject) => (fail = () => reject(new Error("Нет связи"))));
    find('[data-reaction="👍"]').click();
    expect(dialog().open).toBe(false);
    // Now the address is another object, and the failure must be told with the message it belongs
    // to.
    if (!isThere) address = { scope: "chat", target: "c2" };
    fail();
    // A fixed wait and not `waitFor`, so that a second, unwanted notice would be noticed too.
    await new Promise((resolve) => setTimeout(resolve, 10));
    expect(log).toEqual(told);
  }
});

test("whoever deletes an event reads that it leaves the calendars, too", async () => {
  const body = "Мероприятие: Сбор";
  for (const [shown, isTold] of [
    [{ body }, true],
    [{ body, forwarded: 1 }, false],
    [{}, false],
  ] as const) {
    await open(message({ ...mine, ...shown }));
    find('[data-msg="delete"]').click();
    expect(dialog().textContent?.includes("из календарей гостей")).toBe(isTold);
  }
});

test("a deletion that fails is told once, and can be pressed again", async () => {
  await open(message(mine));
  find('[data-msg="delete"]').click();
  answer = async () => Promise.reject(new Error("Нет связи"));
  const confirm = find<HTMLButtonElement>("#confirmMessageAction");
  confirm.click();
  // The first click disables the button before it returns, so this one does nothing and one
  // request is sent.
  confirm.click();
  await vi.waitFor(() => expect(log).toEqual(["Нет связи"]));
  expect(posts).toHaveLength(1);
  // The question stays open and its button works again, so the user can retry.
  expect(confirm.disabled).toBe(false);
  expect(dialog().open).toBe(true);
});

test("what comes back after the conversation has changed touches nothing, and a failure is told", async () => {
  for (const [outcome, told] of [
    ["done", []],
    ["failed", [`${unconfirmed} поздно`]],
  ] as const) {
    log = [];
    await open(message(mine));
    find('[data-msg="delete"]').click();
    let settle = () => {};
    answer = () =>
      new Promise((done, fail) => {
        // The request stays open until the test settles it, which leaves time to change the
        // conversation in between.
        settle = () => (outcome === "done" ? done({ ok: true }) : fail(new Error("поздно")));
      });
    const confirm = find<HTMLButtonElement>("#confirmMessageAction");
    confirm.click();
    address = { scope: "chat", target: "c2" };
    settle();
    // The button is released when the action has ended, which makes it the signal that everything
    // has run.
    await vi.waitFor(() => expect(confirm.disabled).toBe(false));
    expect(dialog().open).toBe(true);
    // Success leaves no trace in the log, not even "changed"; a failure gives exactly one notice,
    // which names the message.
    expect(log).toEqual(told);
  }
});

test("a summary shows known reactions that somebody has", () => {
  const given = ([emoji, count]: [string, number]) => ({ emoji, count, mine: 0 as const });
  // One valid entry, an emoji that isn't offered, a count of zero and a count that isn't whole.
  const row = { reactions: [given(["👍", 3]), given(["🤖", 1]), given(["🔥", 0]), given(["😢", 1.5])] };
  // The closing tag directly behind the thumb shows that none of the other three follows it.
  expect(reactionBarHtml(row)?.text).toContain("<span>👍 3</span></div>");
  // Without the thumb nothing is left to show, so there is no bar, not even an empty one.
  expect(reactionBarHtml({ reactions: row.reactions.slice(1) })).toBeNull();
  // A queued message has no bar even with valid reactions.
  expect(reactionBarHtml({ ...row, queued: true })).toBeNull();
});
