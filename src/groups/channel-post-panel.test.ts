/*
 * Tests the panel of a channel's post through the page, with drafts in a real device store and an
 * `api` that plays the server. `beforeEach` gives each test an empty dialog, a database of its own
 * and fresh server state. Tests steer the answers with `underway`, which can hold back, reject or
 * alter them, and with `change`, which answers the writing of buttons and polls. Opening the panel
 * again within a test stands for another window or a later visit, since only the database is
 * shared.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openPanel } from "../forms/panel";
import { ApiError, writeUnconfirmed } from "../kit/request-json";
import { createModal } from "../shell/modal";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { fillDevice } from "../store/store-testing";
import { createChannelCommentDrafts } from "./channel-comment-draft";
import { mountChannelPostActions } from "./channel-post-panel";

// the page of the tests has no files of the site
vi.mock("../kit/load-style", () => ({ loadStyle: async () => undefined }));

const owner = "boris";
const address = { group: "lake", post: "first" };

let database: string;
let store: OfflineStore;
/**
 * The server's answer about the post. Tests alter this object in place.
 */
let options: Record<string, unknown>;
/** The server's comments, the newest first. */
let lane: { id: string; body: string }[];
/**
 * Method and name of each request, without the query, such as `GET comments`.
 */
let calls: string[];
/** The changes of buttons and polls that were sent. */
let sent: object[];
/**
 * Isn't reset between tests, so a test that writes buttons or polls sets it first.
 */
let change: (name: string, body: Record<string, unknown>) => Promise<unknown>;
/** Awaited before the server answers. */
let underway: (call: string) => Promise<unknown>;
const notice = vi.fn();

/**
 * From `channel-posts/comments?before=2` the name is `comments` and the query `before=2`. A body
 * decides between reading and writing.
 */
const api = async (path: string, body?: unknown) => {
  const [name = "", query] = path.replace("channel-posts/", "").split("?");
  calls.push(`${body ? "POST" : "GET"} ${name}`);
  if (name === "options" && !body) {
    // Waits before it returns the object, so an `underway` that changes `options` still affects
    // this answer.
    await underway("options");
    return options;
  }
  if (name === "options" || name === "chat-polls") {
    // Noted before `change` is awaited, so a test can tell that a request is on its way while its
    // answer is held back.
    sent.push(body as object);
    return change(name, body as Record<string, unknown>);
  }
  if (body) {
    const { id, body: text } = body as { id: string; body: string };
    // the server keeps a comment once, even when its answer is lost
    if (!lane.some((entry) => entry.id === id)) lane.unshift({ id, body: text });
    // Comes after the comment was stored. A rejection here therefore means a lost answer, not a
    // lost comment.
    await underway("POST");
    return { ok: true };
  }
  await underway(name);
  // Pages hold two comments. With five in the lane, the first page names `before: 2`, the second
  // `before: 4`, and the third has one comment and no next page, because 5 isn't above 6.
  const from = Number(new URLSearchParams(query).get("before") ?? 0);
  const comments = lane.slice(from, from + 2).map((entry) => ({ name: "Борис", body: entry.body }));
  return { comments, next: lane.length > from + 2 ? { before: from + 2 } : null };
};

/**
 * The cast hides a possible null, so tests that wait for an element still check for it.
 */
const find = <Kind extends Element>(selector: string) => document.querySelector(`#modalBody ${selector}`) as Kind;
const text = () => document.querySelector("#modalBody section")?.textContent?.replace(/\s+/g, " ").trim();
/**
 * Joins the form's error with the footer's status, so a test needn't know in which of them a
 * sentence appears.
 */
const status = () => `${find(".form-error")?.textContent ?? ""}${find("footer [role=status]")?.textContent}`;
const entries = () => [...document.querySelectorAll(".entry p")].map((entry) => entry.textContent);
/**
 * Looks for the exact label. Without such a button it does nothing, and the test fails only at its
 * next expectation.
 */
const press = (label: string) =>
  [...document.querySelectorAll<HTMLElement>("#modalBody button")].find((one) => one.textContent === label)?.click();

/** Each opening is another window, with a device store of its own. */
async function open(initialAction = "comments"): Promise<void> {
  const [dialog, body] = ["#modal", "#modalBody"].map((one) => document.querySelector(one)) as [
    HTMLDialogElement,
    HTMLElement,
  ];
  const panel = openPanel({ modal: createModal(dialog, body), getOwner: () => owner }, { title: "Публикация", owner });
  // The same database under a new store: what was saved is shared, what is only in memory is not.
  const own = createOfflineStore({ name: database, ownerStorageKey: database });
  await mountChannelPostActions({ panel, address, api, notice, initialAction, store: own, onDirect: async () => {} });
}

async function type(value: string, said = "Черновик сохранён"): Promise<void> {
  const field = find<HTMLTextAreaElement>("textarea");
  field.value = value;
  // Setting `value` from code fires no event, and the draft is saved only on `input`.
  field.dispatchEvent(new Event("input"));
  await vi.waitFor(() => expect(status()).toContain(said));
}

async function send(said: string): Promise<void> {
  // Unlike `submit()`, this fires the submit event on which the handlers depend.
  find<HTMLFormElement>("form").requestSubmit();
  await vi.waitFor(() => expect(status()).toContain(said));
}

beforeEach(async () => {
  document.body.innerHTML = '<dialog id="modal"><div id="modalBody"></div></dialog>';
  // A new name for each test, so drafts of one can't show up in another.
  database = `posts-${crypto.randomUUID()}`;
  store = createOfflineStore({ name: database, ownerStorageKey: database });
  await store.activateOfflineOwner(owner, undefined, true);
  const actions = { comments: true, discuss: true, question: false, direct: true, pollId: null };
  // Without an end the access lasts; the cases further down set one.
  const access = { checkedAt: 1000, expiresAt: null };
  options = { actions, access, canConfigure: false, canDirect: false, source: { preview: "Лёд тонкий" } };
  [lane, calls, sent] = [[], [], []];
  underway = async () => {};
  notice.mockClear();
});
afterEach(() => {
  document.querySelector<HTMLDialogElement>("#modal")?.close();
  // Not awaited: no later test uses this name, so the deleting may take its time.
  void deleteDB(database);
});

test("a comment whose answer was lost is sent again as the same one, also by another page", async () => {
  // Only the writing of a comment fails; for other calls this gives false, which nobody looks at.
  underway = async (call) => call === "POST" && Promise.reject(new Error(writeUnconfirmed));
  await open();
  await type("Привет");
  await send(`Нет подтверждения отправки. Проверьте сохранение черновика. ${writeUnconfirmed}`);
  underway = async () => {};
  await open();
  // The draft outlives the failed sending and is found by the second window.
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("Привет");
  await send("Комментарий отправлен");
  // One entry, not two: the second try came with the id that the server already had.
  await vi.waitFor(() => expect(entries()).toEqual(["Привет"]));
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("");
  // the same text sent once more is another comment
  await type("Привет");
  await send("Комментарий отправлен");
  await vi.waitFor(() => expect(entries()).toEqual(["Привет", "Привет"]));
  await open();
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("");
});

test("a comment that the device has no room for is sent, once, and is no failure", async () => {
  await open();
  // `fillDevice` takes the room at once, and what it returns is called when the test is over.
  onTestFinished(fillDevice());
  await type("Привет", "Не удалось сохранить черновик");
  underway = async (call) => call === "POST" && Promise.reject(new Error(writeUnconfirmed));
  // No attempt could be stored here. The id comes from the revision itself, which is the same at
  // the next press, so the server still sees one comment.
  await send("Нет подтверждения отправки.");
  underway = async () => {};
  await send("Комментарий отправлен");
  await vi.waitFor(() => expect(entries()).toEqual(["Привет"]));
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("");
});

test("what is typed while a comment is on its way stays for the next one", async () => {
  let arrive = () => {};
  await open();
  await type("Первый");
  // Holds back the answer to the writing until `arrive` is called; reading goes on as usual.
  underway = (call) => (call === "POST" ? new Promise<void>((resolve) => (arrive = resolve)) : Promise.resolve());
  find<HTMLFormElement>("form").requestSubmit();
  // From here on the server has the comment, but the page doesn't know it yet.
  await vi.waitFor(() => expect(lane).toHaveLength(1));
  await type("Второй");
  // a second press sends nothing
  find<HTMLFormElement>("form").requestSubmit();
  arrive();
  // One entry shows that the press in between was dropped and the second text wasn't sent along.
  await vi.waitFor(() => expect(entries()).toEqual(["Первый"]));
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("Второй");
  await open();
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("Второй");
});

test("beside a newer text of another window nothing is sent before somebody has seen that", async () => {
  await open();
  const drafts = createChannelCommentDrafts(createOfflineStore({ name: database, ownerStorageKey: database }));
  const other = await drafts.open({ owner, epoch: await store.offlineEpoch() }, address);
  // Saved behind the back of the open page, which still knows the state before it. Its own next
  // saving therefore meets a revision it didn't expect.
  await other.save("Другое", "newer");
  await type("Моё", "Черновик сохранён отдельной копией из-за изменения в другом окне. ");
  // The conflict of the last saving is handed to the sending, which stops before it asks for an
  // id.
  await send("Нет подтверждения отправки. Проверьте сохранение черновика. ");
  expect(lane).toEqual([]);
  press("Комментировать");
  // Opening the lane again reads the current draft, which is the other window's text.
  await vi.waitFor(() => expect(find<HTMLTextAreaElement>("textarea")?.value).toBe("Другое"));
  await send("Комментарий отправлен");
  expect(lane.map(({ body }) => body)).toEqual(["Другое"]);
});

test("a comment that was begun in a second window is found again, and sent", async () => {
  await open();
  const drafts = createChannelCommentDrafts(createOfflineStore({ name: database, ownerStorageKey: database }));
  const other = await drafts.open({ owner, epoch: await store.offlineEpoch() }, address);
  await other.save("Другое", "newer");
  await type("Моё", "Черновик сохранён отдельной копией");

  // the next day, with one window
  await open();
  // The other window's text stayed the current one; "Моё" was kept beside it as a copy.
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("Другое");
  press("Сохранённые версии");
  const row = () => [...document.querySelectorAll("dialog li")].find(({ textContent }) => textContent?.includes("Моё"));
  await vi.waitFor(() => expect(row()).toBeTruthy());
  row()?.querySelector("button")?.click();
  // Restoring swaps the two: the chosen copy becomes current, and the displaced text is kept in
  // its place.
  await vi.waitFor(() => expect(find<HTMLTextAreaElement>("textarea").value).toBe("Моё"));
  await send("Комментарий отправлен");
  expect(lane.map(({ body }) => body)).toEqual(["Моё"]);
  await open();
  press("Сохранённые версии");
  // Sending "Моё" removed only that version, so the other is still on offer.
  await vi.waitFor(() => expect(document.querySelector("dialog li")?.textContent).toContain("Другое"));
});

test("earlier comments come a page for each press, however quick the hand is", async () => {
  lane = ["5", "4", "3", "2", "1"].map((body) => ({ id: body, body }));
  await open();
  // The server's newest two, turned round for reading.
  expect(entries()).toEqual(["4", "5"]);
  calls = [];
  // The three presses come without a pause. The first sets the lane to busy, so the other two are
  // passed over, and one request is counted below.
  for (let time = 0; time < 3; time++) press("Предыдущие комментарии");
  await vi.waitFor(() => expect(entries()).toEqual(["2", "3", "4", "5"]));
  expect(calls).toEqual(["GET comments"]);
  press("Предыдущие комментарии");
  await vi.waitFor(() => expect(entries()).toEqual(["1", "2", "3", "4", "5"]));
  // The third page was the last, so there is nothing left to press for.
  expect(find<HTMLElement>("button:has(+ [data-lane])").hidden).toBe(true);
});

test("of two lanes that are opened quickly the later one stays", async () => {
  let arrive = () => {};
  underway = (call) => (call === "discussion" ? new Promise<void>((resolve) => (arrive = resolve)) : Promise.resolve());
  await open();
  press("Обсудить");
  // Makes sure that the slow lane has asked before the next one is pressed.
  await vi.waitFor(() => expect(calls.at(-1)).toBe("GET discussion"));
  press("Комментировать");
  await vi.waitFor(() => expect(find("textarea")?.getAttribute("placeholder")).toBe("Комментарий к публикации"));
  arrive();
  // The late answer should change nothing, and there is no sign to wait for. The pause gives it
  // time to do harm if it could.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(find("textarea")?.getAttribute("placeholder")).toBe("Комментарий к публикации");
});

test.each([
  ["a post that is gone", async () => Promise.reject(new ApiError("Публикация удалена.", 404)), "Публикация удалена."],
  [
    "a reply without the end of the access",
    async () => Reflect.deleteProperty(options, "access"),
    "Срок доступа к каналу закончился. Черновик сохранён.",
  ],
  [
    "access that has ended",
    async () => Object.assign(options, { access: { checkedAt: 1000, expiresAt: 1000 } }),
    "Срок доступа к каналу закончился. Черновик сохранён.",
  ],
])("%s leaves nothing but a sentence", async (_, answer, sentence) => {
  // Runs before the server answers, so a case can reject the request or alter `options` on its
  // way.
  underway = answer;
  await open();
  await vi.waitFor(() => expect(text()).toBe(sentence));
});

test("a poll whose way to the post was lost is the same one at the next try", async () => {
  // A set of ids: a repeated id adds nothing, so its size tells how many different polls were
  // created.
  const polls = new Set<string>();
  vi.stubGlobal("fetch", async () => Response.json([]));
  Object.assign(options, { canConfigure: true });
  // What should be saved in the end, including the tick that `create` takes off.
  const saved = { ...(options.actions as object), direct: false };
  let isLost = true;
  change = async (name, { id, actions }) => {
    // The poll itself arrives at both tries; only its link to the post is lost at the first.
    if (name === "chat-polls") return polls.add(String(id));
    if (isLost) throw new Error(writeUnconfirmed);
    return { actions };
  };
  const create = async () => {
    await open("configure");
    const direct = find<HTMLInputElement>("[name=direct]");
    // Never saved with the form's own button, so it can reach the server only together with the
    // poll.
    direct.checked = false;
    press("Создать опрос");
    await vi.waitFor(() => expect(find("[maxlength='300']")).not.toBeNull());
  };
  // Leaves out the checkbox, so the question comes first and the answers follow in their order.
  const fields = () => [...document.querySelectorAll<HTMLInputElement>("#modalBody form input:not([type=checkbox])")];
  await create();
  for (const [index, text] of ["Едем?", "Да", "Нет"].entries()) (fields()[index] as HTMLInputElement).value = text;
  find<HTMLFormElement>("form").requestSubmit();
  await vi.waitFor(() => expect(text()).toContain(writeUnconfirmed));

  isLost = false;
  await create();
  // The second opening fills the form from the kept draft, though the poll had already reached the
  // server.
  expect(fields().map(({ value }) => value)).toEqual(["Едем?", "Да", "Нет"]);
  find<HTMLFormElement>("form").requestSubmit();
  await vi.waitFor(() => expect(status()).toBe("Опрос создан и добавлен к публикации"));
  // The second try repeated the id of the first.
  expect(polls.size).toBe(1);
  const [pollId] = polls;
  // The last request carries the new poll and the unsaved tick in one change.
  expect(sent.at(-1)).toMatchObject({ actions: { ...saved, pollId } });
  vi.unstubAllGlobals();
});

test("buttons that are saved after their form was left stand there at once", async () => {
  vi.stubGlobal("fetch", async () => Response.json([]));
  onTestFinished(() => void vi.unstubAllGlobals());
  Object.assign(options, { canConfigure: true });
  let arrive = () => {};
  // Answers with what it was sent, but only after `arrive` is called.
  change = async (_, { actions }) => {
    await new Promise<void>((resolve) => (arrive = resolve));
    return { actions };
  };
  await open("configure");
  find<HTMLInputElement>("[name=question]").click();
  press("Сохранить кнопки");
  // The request is on its way and its answer held back, so the form is now left in the middle of
  // saving.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  press("Комментировать");
  await vi.waitFor(() => expect(document.querySelector(".question [value=yes]")).not.toBeNull());
  // Leaving while a saving is under way brings up a question, which is answered with yes.
  document.querySelector<HTMLElement>(".question [value=yes]")?.click();
  await vi.waitFor(() => expect(find("textarea")).not.toBeNull());
  arrive();
  // The late answer changes the row of buttons above, although the form is gone.
  await vi.waitFor(() => expect(find("nav").textContent).toContain("Задать вопрос"));
  // The lane that was opened meanwhile stays active and isn't drawn over.
  expect([find("nav .active").textContent, find("textarea")]).toEqual(["Комментировать", expect.anything()]);
  press("Настроить кнопки");
  // The editor starts from the saved buttons, not from those with which the panel was opened.
  await vi.waitFor(() => expect(find<HTMLInputElement>("[name=question]")?.checked).toBe(true));
});

test("a comment that an earlier version of the app kept is there once", async () => {
  const older = `draft/channel-comment/${JSON.stringify([address.group, address.post])}`;
  // Written straight to the earlier place, as no current code saves a comment there.
  await store.updateSnapshot(owner, older, () => ({ body: "Давно написано" }));
  await open();
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("Давно написано");
  await send("Комментарий отправлен");
  await open();
  // A comment that was taken over and sent must not come back from the earlier place.
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("");
});
