/*
 * Drives the conversation menu through the DOM of a real dialog, while one replaceable function,
 * `answer`, stands for the server. `open` makes a new row, app and thread and starts the menu; the
 * tests then click entries, set fields and submit. What was sent is found in `posts`, what the
 * user was told in `notices`, and what was kept locally in the row that `open` returns. `thread`
 * is set only by `open`, so a test has to call that before using it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { App, State } from "../app/app";
import { testApp, testState } from "../app/app-testing";
import { createOpenThread, type OpenThread } from "../chats/open-thread";
import type { InboxRow } from "../model/chat-records";
import { createModal } from "../shell/modal";
import type { ChatSettingsOptions } from "./chat-settings";
import { chatSettings } from "./chat-settings-menu";

const hour = 3_600_000;
const me = "anna";

let state: State;
let posts: unknown[];
let notices: string[];
/**
 * Looked up again at each request, so a test can turn a refusal into a success between two presses
 * without opening the menu anew.
 */
let answer: () => Promise<unknown>;
let thread: OpenThread;

const find = <Kind extends HTMLElement = HTMLElement>(selector: string) => {
  const element = document.querySelector<Kind>(selector);
  if (!element) throw new Error(`no ${selector}`);
  return element;
};
const press = (action: string) => find(`[data-chat-action="${action}"]`).click();
const actions = () =>
  [...document.querySelectorAll<HTMLElement>("[data-chat-action]")].map((one) => one.dataset.chatAction);
const title = () => find("#modal h2").textContent;
const field = (name = "choice") => find<HTMLSelectElement>(`[name="${name}"]`);
const save = () => find("#modal [type=submit]").click();

/** Opens the menu over such a conversation. */
function open(more: Partial<InboxRow> = {}): InboxRow {
  // One object serves as the entry in `state.chats` and as the returned row. The menu looks its
  // row up there by id, so a saved setting shows up in the test's own variable.
  const row: InboxRow = { id: "c1", scope: "chat", peer: "boris", name: "Борис", unread: 0, updated: 0, ...more };
  state.chats = [row];
  const app: App = testApp({
    state,
    async api(path, body) {
      // Recorded before the answer is known, so a refused request counts as sent too.
      posts.push([path, body]);
      return answer();
    },
    notice: (text) => notices.push(text),
    modal: createModal(find<HTMLDialogElement>("#modal"), find("#modalBody")),
    /** Stands for the app: closes the dialog and waits for the server, but opens nothing. */
    async press() {
      find<HTMLDialogElement>("#modal").close();
      await answer();
    },
  });
  thread = createOpenThread(app, me, row, find("#chatSpace"));
  const options: Partial<ChatSettingsOptions> = {
    app,
    // Changes the row in place, as the menu holds on to the same object. The id can be ignored
    // with one conversation in the list.
    changeRow: (_id, fields) => Object.assign(row, fields),
    refresh: async () => undefined,
  };
  // Not awaited: without an action, the menu is drawn before the first wait, so its entries can be
  // pressed as soon as `open` returns.
  void chatSettings(options as ChatSettingsOptions, thread);
  return row;
}

beforeEach(() => {
  document.body.innerHTML = '<section id="chatSpace"></section><dialog id="modal"><div id="modalBody"></div></dialog>';
  state = testState(me, { chat: "c1" });
  posts = [];
  notices = [];
  answer = async () => ({ ok: true });
});
afterEach(() => vi.useRealTimers());

const sent = (action: string, value: unknown) => [["chat-options", { scope: "chat", target: "c1", action, value }]];

const now = Date.UTC(2025, 11, 18);
// Each case gives the entry, the row's fields, the value shown at first, the value chosen, and the
// action and value sent. A mute that ended a millisecond ago shows "0". Choosing 8 hours, 28 800
// 000 ms, sends that length added to `now`, so a point in time and not a duration.
for (const [panel, before, shown, chosen, action, value] of [
  ["mute", {}, "0", "-1", "mute_until", -1],
  ["mute", { mute_until: -1 }, "-1", "0", "mute_until", 0],
  ["mute", { mute_until: now - 1 }, "0", String(8 * hour), "mute_until", now + 8 * hour],
  ["mute", { mute_until: now + 20 * hour }, String(hour), String(hour), "mute_until", now + hour],
  ["theme", {}, "mint", "sand", "theme", "sand"],
  ["ttl", { ttl: 24 * hour }, String(24 * hour), "0", "ttl", 0],
] as const) {
  test(`${panel}: from ${shown} to ${chosen}`, async () => {
    // Without fake timers this replaces only the date. The sums with `now` come out exact, while
    // `waitFor` still runs on real time.
    vi.setSystemTime(now);
    const row = open(before);
    if (panel === "ttl") press("more");
    press(panel);
    expect(field().value).toBe(shown);
    field().value = chosen;
    save();
    // The title of the first page comes back once the setting is saved, so by then both the
    // request and the row can be checked.
    await vi.waitFor(() => expect(title()).toBe("Переписка"));
    expect(posts).toEqual(sent(action, value));
    expect(row[action]).toBe(value);
  });
}

test("only the founder of a group changes how long its messages last", () => {
  for (const [owner, count] of [
    [me, 1],
    ["boris", 0],
  ] as const) {
    // Opens a second time within the same test, with a new row and thread. The text checked after
    // the loop therefore belongs to the last pass, where "boris" is the owner.
    open({ scope: "group", owner, ttl: 24 * hour });
    press("more");
    expect(actions()).not.toContain("block");
    press("ttl");
    expect(document.querySelectorAll("#modal [type=submit]")).toHaveLength(count);
    expect(field().disabled).toBe(count === 0);
    expect(field().value).toBe(String(24 * hour));
  }
  expect(find("#modal").textContent).toContain("Изменить таймер может создатель группы.");
});

test("a setting that the server refuses stays as it was, and can be tried again", async () => {
  const row = open();
  press("more");
  answer = async () => Promise.reject(new Error("Закрепить можно до 5 чатов."));
  press("pin");
  await vi.waitFor(() => expect(notices).toEqual(["Закрепить можно до 5 чатов."]));
  // The row is changed only after the server has answered, so a refusal leaves nothing to undo.
  expect(row.pinned).toBeUndefined();
  answer = async () => ({ ok: true });
  press("pin");
  await vi.waitFor(() => expect(find('[data-chat-action="pin"]').textContent).toBe("Открепить чат"));
  expect(row.pinned).toBe(true);
});

test("whoever can't be shown a contact is told why", async () => {
  open();
  answer = async () => Promise.reject(new Error("Нет связи"));
  press("info");
  await vi.waitFor(() => expect(notices).toEqual(["Нет связи"]));
});

test("an entry does what it says, also when the conversation has changed since it was drawn", async () => {
  const row = open();
  press("more");
  answer = async () => Promise.reject(new Error("Нет подтверждения от сервера."));
  press("pin");
  await vi.waitFor(() => expect(notices).toHaveLength(1));
  // the change has arrived all the same, and the next poll brings it
  row.pinned = 1;
  answer = async () => ({ ok: true });
  // The label still offers to pin, as nothing was redrawn after the failure, although the row is
  // already pinned. The entry runs with the copy made when it was drawn, so it sends `true` again;
  // judged by the live row it would unpin.
  press("pin");
  await vi.waitFor(() => expect(find('[data-chat-action="pin"]').textContent).toBe("Открепить чат"));
  expect(posts).toEqual([...sent("pinned", true), ...sent("pinned", true)]);
});

test("an answer that comes after the conversation was left opens nothing", async () => {
  const row = open();
  press("theme");
  field().value = "night";
  // Gets its real function only when `answer` is called. The click has to send the request at
  // once, or `done()` below would do nothing and the wait would time out.
  let done = () => {};
  answer = () => new Promise((resolve) => (done = () => resolve({ ok: true })));
  save();
  thread.life.end();
  done();
  // The account is still the same, so the row takes the new theme. The dialog and the pane belong
  // to a conversation that has been left, and stay untouched.
  await vi.waitFor(() => expect(row.theme).toBe("night"));
  expect(title()).toBe("Тема чата");
  expect(thread.pane.dataset.theme).toBeUndefined();
});

test("the dialog of several settings sends only what was changed", async () => {
  // A mute with 20 hours left is shown as 1 hour, as in the cases above. Sending every field would
  // shorten it, so the untouched ones must stay out of `posts`.
  open({ mute_until: Date.now() + 20 * hour, ttl: 24 * hour });
  press("more");
  press("block");
  expect(actions()).toEqual(["media", "search", "pin", "favorite", "archive", "block", "group"]);
  field("theme").value = "rose";
  save();
  await vi.waitFor(() => expect(find<HTMLDialogElement>("#modal").open).toBe(false));
  expect(posts).toEqual(sent("theme", "rose"));
});
