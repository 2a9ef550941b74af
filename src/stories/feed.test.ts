/*
 * Drives the feed section through its screens and button actions, with the server replaced by
 * `answers`, a table from request paths to functions. A test fills the table, calls `open` with a
 * route, acts on a card and then reads the page or the recorded calls. The section and the
 * document are made anew for each test, so several `open` calls within one test play a reader who
 * moves between screens. Many effects come after asynchronous work, hence the repeated
 * `vi.waitFor`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { ApiError } from "../kit/request-json";
import { createModal } from "../shell/modal";
import { openSection } from "./feed";
import type { FeedPost } from "./feed-post";
import type { FeedRoute } from "./feed-screens";

/**
 * By default the author is `boris` while `anna` is signed in, so the card is somebody else's. It
 * starts with 2 likes, none of them hers, which is why a like is expected to give 3.
 */
const post = (id: string, more: Partial<FeedPost> = {}): FeedPost => ({
  id,
  author: "boris",
  name: "Борис Ильин",
  city: "Казань",
  created: 1000,
  kind: "post",
  body: `Запись ${id}`,
  likes: 2,
  liked: false,
  comments: 1,
  saved: false,
  allow_messages: true,
  allow_comments: true,
  ...more,
});

let life: Lifetime;
let main: HTMLElement;
let dialog: HTMLDialogElement;
/**
 * Keyed by the decoded path with its query; the function gets the request's body. A path without
 * an entry makes `api` throw, which also serves as a failed request.
 */
let answers: Record<string, (body?: Record<string, unknown>) => unknown>;
let section: ReturnType<typeof openSection>;
const notice = vi.fn();
const press = vi.fn(async () => undefined);
/**
 * One object for the whole file, so what a test changes in it, such as `me`, has to be set again
 * before the next test.
 */
const state = testState("anna", { route: "feed" });

beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML = `<main style="height:600px;overflow:auto"></main><dialog><div id="modalBody"></div></dialog>`;
  main = document.querySelector("main") as HTMLElement;
  dialog = document.querySelector("dialog") as HTMLDialogElement;
  life = createLifetime();
  answers = {};
  state.me = { id: "anna", profile: {} as never };
  // `mockClear` forgets the calls but keeps the implementation, so `press` still returns a
  // promise.
  for (const mock of [notice, press]) mock.mockClear();
  const modal = createModal(dialog, dialog.firstElementChild as HTMLElement);
  const api = async (path: string, body?: unknown) => {
    const answer = answers[decodeURIComponent(path)];
    if (!answer) throw new Error(`Никто не отвечает на ${path}`);
    return answer(body as Record<string, unknown>);
  };
  // A new section starts at the first recommendations and with no changes of its own; within a
  // test both last from one `open` to the next.
  section = openSection(testApp({ state, main, api, modal, notice, press }));
});
afterEach(async () => {
  // A feed page's clean-up reads `state.route`, so the route is moved off the feed before the life
  // ends. The wait that follows gives queued microtasks a turn before the next test.
  state.route = "chats";
  life.end();
  await Promise.resolve();
});

/**
 * Ends the life of the screen before and gives the next one its own. The promise waits for the
 * screen's reading, so a test that holds back the answer must not await it at once.
 */
async function open(route: FeedRoute): Promise<void> {
  life.end();
  life = createLifetime();
  state.route = route;
  await section.screens[route](life);
}
const card = (id: string) => main.querySelector(`#post-${id}`) as HTMLElement;
const button = (id: string, action: string) =>
  card(id).querySelector(`[data-post-action="${action}"]`) as HTMLButtonElement;
/**
 * Calls the action directly instead of clicking, and hands over the button because the action
 * takes the post's id from its `dataset`.
 */
const act = (id: string, action: string) => section.actions.postAction(action, button(id, action));
const ids = (selector = ".post") => [...main.querySelectorAll(selector)].map(({ id }) => id.replace("post-", ""));
/** A write whose answer comes when the test wants it. */
function later() {
  // The empty functions only stand in until the promise is made: its executor runs at once, so
  // both are replaced before `later` returns. Each call of `write` gets the same promise.
  let resolve = (_: unknown) => {};
  let reject = (_: Error) => {};
  const answer = new Promise<unknown>((yes, no) => {
    [resolve, reject] = [yes, no];
  });
  return { resolve, reject, write: vi.fn(() => answer) };
}

test.each<[FeedRoute, string, string]>([
  ["feed", "posts?kind=post", "Лента"],
  ["reels", "posts?kind=reel", "Рилсы"],
  ["stories", "posts?kind=story", "Статусы"],
  ["saved", "posts?kind=post&saved=1", "Сохранённое"],
  ["myposts", "posts?kind=post&mine=1", "Мои публикации"],
  ["vb", "feed?mode=for_you&offset=0", "Вирбала"],
])("%s asks for its own publications", async (route, path, title) => {
  // The recommendations come as a record and the other lists as a bare array; `readReply` must
  // take both.
  answers[path] = () => (route === "vb" ? { items: [], next_offset: null } : []);
  await open(route);
  expect(main.querySelector("h1")?.textContent).toBe(title);
  expect(main.querySelector(".empty")?.checkVisibility()).toBe(true);
  // The saved screen has no `kind` in `feedScreens`, so no publication can be started there.
  expect(main.querySelector("[data-compose-post]") !== null).toBe(route !== "saved");
});

test("before a status is deleted, its author learns which folders lose it", async () => {
  const own = { author: "anna", kind: "story", expires: Date.now() + 60_000 } as const;
  answers["posts?kind=post&mine=1"] = () => [post("a", { ...own, folders: ["Озёра", "Юг"] }), post("b", own)];
  await open("myposts");
  for (const [id, loss] of [
    ["a", "Статус исчезнет и из папок «Озёра» и «Юг». Текст и комментарии"],
    ["b", "Текст и комментарии"],
  ] as const) {
    // Not awaited yet: the deletion goes on only after its question is closed, and the text has to
    // be read before that.
    const deletion = act(id, "delete");
    const text = () => document.querySelector(".question p")?.textContent;
    // The pattern is tied to the start of the text, so for `b` the sentence about folders must be
    // missing, not merely followed by the rest.
    await vi.waitFor(() => expect(text()).toMatch(new RegExp(`^${loss}`)));
    document.querySelector<HTMLDialogElement>(".question")?.close();
    await deletion;
  }
});

test("a card says for whom it is, and offers what its reader may do", async () => {
  answers["posts?kind=post"] = () => [
    post("a", { audience: "contacts", shared_id: "x", body: "<b>Жирный</b>" }),
    post("b", { audience: "contacts_except", allow_messages: false, media: "f", media_mime: "video/mp4" }),
    post("own", { author: "anna", audience: "all", media: "p", media_mime: "image/jpeg", pinned: true }),
    { id: "broken" },
  ];
  await open("feed");
  // `broken` has no author and no body, so `readPosts` drops it and the other three keep their
  // order.
  expect(ids()).toEqual(["a", "b", "own"]);
  const notes = ids().map((id) => card(id).querySelector(".post-note")?.textContent);
  // `contacts_except` reads the same as `contacts`: the note doesn't tell a reader that some
  // contacts were left out.
  expect(notes).toEqual(["Для контактов автора", "Для контактов автора", "Для всех участников"]);
  expect(card("a").textContent).toContain("· репост");
  // Compared as text: tags typed by an author must show as typed and not become elements.
  expect(card("a").querySelector(".post-body")?.textContent).toBe("<b>Жирный</b>");
  const links = ids().map((id) => [...card(id).querySelectorAll(".text-button")].map(({ textContent }) => textContent));
  expect(links).toEqual([["Написать автору"], [], ["Удалить", "⚑ Открепить"]]);
  expect(card("b").querySelector("video")?.preload).toBe("none");
  expect(card("own").querySelector("img")?.getAttribute("src")).toBe("/api/files/p");
});

test("statuses leave the list when they end, without a network too, and though the phone has slept meanwhile", async () => {
  const now = Date.now();
  // The first ends for real after a second. The others have one and two hours left, so only a
  // moved clock can end them within the test.
  const ends = { boris: now + 1000, vera: now + 3_600_000, igor: now + 7_200_000 };
  const statuses = Object.entries(ends).map(([author, expires]) => post(author, { kind: "story", author, expires }));
  answers["posts?kind=story"] = () => statuses;
  await open("stories");
  expect(ids().sort()).toEqual(["boris", "igor", "vera"]);
  await vi.waitFor(() => expect(ids().sort()).toEqual(["igor", "vera"]));
  // Only `Date` is faked, so the timers behind `waitFor` keep running. The clock jumps to the very
  // moment Vera's status ends, which already counts as over, while Igor's has an hour left. The
  // event after it stands for the phone waking up.
  vi.useFakeTimers({ toFake: ["Date"], now: ends.vera });
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(ids()).toEqual(["igor"]));
  vi.useRealTimers();
});

test("a like is seen before the server has it, and goes back when it refuses", async () => {
  answers["posts?kind=post"] = () => [post("a"), post("b")];
  await open("feed");
  const first = later();
  answers["posts/react"] = first.write;
  const heart = button("a", "like");
  heart.focus();
  // This resolves while the write is still pending, so the 3 likes below are seen before any
  // answer.
  await act("a", "like");
  await vi.waitFor(() => expect(button("a", "like").textContent).toBe("♥ 3"));
  expect(button("a", "like").ariaPressed).toBe("true");
  // The focused button must be the same element as before: a card built anew would lose the focus.
  expect(document.activeElement).toBe(heart);
  first.reject(new ApiError("Слишком много запросов.", 429));
  await vi.waitFor(() => expect(button("a", "like").textContent).toBe("♡ 2"));
  expect(button("a", "like").ariaPressed).toBe("false");
  expect(notice).toHaveBeenCalledWith("Слишком много запросов.");
});

test("what was deleted meanwhile leaves the screen once somebody likes it, or answers", async () => {
  const all = [post("a"), post("b"), post("c")];
  const gone = async () => {
    throw new ApiError("Публикация недоступна.", 404);
  };
  // Each answer is a fresh copy, so `all.shift()` changes what the next reading gets and not the
  // list already on the screen.
  answers = { "posts?kind=post": () => [...all], "posts/comments?post=b": () => [] };
  await open("feed");
  answers["posts/react"] = answers["posts/comments"] = gone;
  all.shift();
  // The refusal with 404 makes the page read the list again, and by now `a` is missing from it.
  await act("a", "like");
  await vi.waitFor(() => expect(ids()).toEqual(["b", "c"]));
  await act("b", "comments");
  all.shift();
  const form = dialog.querySelector("form") as HTMLFormElement;
  (form.elements.namedItem("body") as HTMLTextAreaElement).value = "Иду!";
  form.requestSubmit();
  await vi.waitFor(() => expect(ids()).toEqual(["c"]));
  expect(dialog.textContent).toContain("Публикация недоступна.");
});

test("two quick presses reach the server in their order", async () => {
  answers["posts?kind=post"] = () => [post("a")];
  await open("feed");
  const first = later();
  // Only the first call waits for `first`; later ones return at once.
  const write = vi.fn().mockImplementationOnce(first.write);
  answers["posts/react"] = write;
  await act("a", "like");
  await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(1));
  await act("a", "like");
  await vi.waitFor(() => expect(button("a", "like").textContent).toBe("♡ 2"));
  // The second press already shows on the card, yet its write is held back: sent now, it could
  // overtake the first and leave the like standing on the server.
  expect(write).toHaveBeenCalledTimes(1);
  first.resolve({ ok: true });
  await vi.waitFor(() => expect(write).toHaveBeenCalledTimes(2));
  // The second press takes the like back because it goes by what the card shows, although the
  // first was not confirmed yet.
  expect(write.mock.calls.map(([body]) => body.active)).toEqual([true, false]);
});

test("what is no longer saved leaves the saved ones", async () => {
  answers["posts?kind=post&saved=1"] = () => [post("a", { saved: true }), post("b", { saved: true })];
  answers["posts/react"] = () => ({ ok: true });
  await open("saved");
  await act("a", "save");
  await vi.waitFor(() => expect(ids()).toEqual(["b"]));
});

test("what is being saved is found among the saved ones already", async () => {
  answers["posts?kind=post"] = () => [post("a"), post("b")];
  answers["posts?kind=post&saved=1"] = () => [post("old", { saved: true })];
  // Never settles, so the saving is still under way when the saved screen opens. The server's list
  // holds only `old`; `b` comes from the changes that the screens share.
  answers["posts/react"] = () => new Promise(() => undefined);
  await open("feed");
  await act("b", "save");
  await vi.waitFor(() => expect(button("b", "save").ariaPressed).toBe("true"));
  await open("saved");
  expect(ids()).toEqual(["b", "old"]);
});

test("own publications: the pinned ones lead, and stand in a grid without the statuses", async () => {
  answers["posts?kind=post&mine=1"] = () => [
    post("new", { author: "anna", created: 9000 }),
    post("story", { author: "anna", created: 5000, kind: "story", pinned: 1 }),
    post("old", { author: "anna", created: 1000, pinned: true, body: "я".repeat(80) }),
  ];
  await open("myposts");
  // The pinned ones of 5000 and 1000 stand before the plain one of 9000, though they are older.
  expect(ids()).toEqual(["story", "old", "new"]);
  const pins = () => [...main.querySelectorAll<HTMLElement>("[data-scroll-post]")];
  // The status is pinned as well, but `showPins` leaves statuses out of the grid.
  expect(pins().map(({ dataset }) => dataset.scrollPost)).toEqual(["old"]);
  // The body has 80 letters, of which the grid shows the first 65.
  expect(pins()[0]?.textContent).toContain(` ${"я".repeat(65)}`.trim());
  expect(pins()[0]?.textContent).not.toContain("я".repeat(66));
  expect(card("story").querySelector('[data-post-action="pin"]')).toBeNull();
  expect(card("story").textContent).toContain("В Актуальное");
  answers["post-pin"] = () => Promise.reject(new ApiError("Закрепить можно не больше 3 публикаций.", 422));
  await act("new", "pin");
  await vi.waitFor(() => expect(notice).toHaveBeenCalledWith("Закрепить можно не больше 3 публикаций."));
  // The refused pin is taken back, so the grid holds only `old` again.
  expect(pins()).toHaveLength(1);
});

test("the recommendations have pages and modes, and stay where they are when others can't be had", async () => {
  const page = (next_offset: number | null, ...items: FeedPost[]) => ({ items, next_offset });
  answers["feed?mode=for_you&offset=0"] = () => page(30, post("a", { topic: "Дом", reason: "рядом с вами" }));
  answers["feed?mode=for_you&offset=30"] = () => page(null, post("z"));
  await open("vb");
  expect(card("a").textContent).toContain("Дом · рядом с вами");
  const shown = () =>
    [...main.querySelectorAll<HTMLElement>(".pager button")]
      .filter(({ hidden }) => !hidden)
      .map((one) => one.textContent);
  expect(shown()).toEqual(["Дальше"]);
  await section.actions.feedPage("next");
  // The first page named 30 as the next offset, and the answer for 30 names none, so only the way
  // back is left.
  expect([ids(), shown()]).toEqual([["z"], ["Назад"]]);
  // This mode has no answer, so `turn` puts back the old mode together with offset 30 and passes
  // the error on.
  await expect(section.actions.feedMode("following")).rejects.toThrow();
  expect(ids()).toEqual(["z"]);
  const pressed = () => main.querySelector('[data-feed-mode][aria-pressed="true"]')?.textContent;
  expect(pressed()).toBe("Для вас");
  answers["feed?mode=new&offset=0"] = () => page(null, post("n"));
  await section.actions.feedMode("new");
  // A new mode starts at offset 0, and its answer names no next offset, so neither paging button
  // shows.
  expect([ids(), pressed(), shown()]).toEqual([["n"], "Новые", []]);
});

test("whoever hides an author sees no more of him, whoever follows one sees it on all his cards", async () => {
  const all = [post("a"), post("b", { author: "vera" }), post("c")];
  let hidden = false;
  // `hidden` is looked at on each request, so the reading after `mute` no longer brings the posts
  // of `boris`.
  answers["feed?mode=for_you&offset=0"] = () => ({
    items: hidden ? all.filter(({ author }) => author !== "boris") : all,
    next_offset: null,
  });
  answers["feed/follow"] = () => ({ ok: true });
  answers["feed/feedback"] = () => {
    hidden = true;
  };
  await open("vb");
  await act("a", "follow");
  await vi.waitFor(() =>
    expect(ids().map((id) => button(id, "follow").textContent)).toEqual(["Отписаться", "Подписаться", "Отписаться"]),
  );
  await act("a", "mute");
  await vi.waitFor(() => expect(ids()).toEqual(["b"]));
});

test("brought up to date, a list keeps the cards that stay, with what plays in them", async () => {
  answers["posts?kind=post"] = () => [post("a"), post("b", { media: "f", media_mime: "video/mp4" })];
  await open("feed");
  const film = card("b").querySelector("video");
  answers["posts?kind=post"] = () => [post("new"), post("b", { media: "f", media_mime: "video/mp4", likes: 7 })];
  await open("feed");
  expect(ids()).toEqual(["new", "b"]);
  expect(button("b", "like").textContent).toBe("♡ 7");
  // `toBe` compares identity: the likes went from 2 to 7, but the video element is the same one,
  // so its playback isn't cut off.
  expect(card("b").querySelector("video")).toBe(film);
  answers["posts?kind=post"] = () => Promise.reject(new Error("Не удалось связаться"));
  await open("feed");
  // A failed reading leaves the cards of the last good one and only gives a notice.
  expect(ids()).toEqual(["new", "b"]);
  expect(notice).toHaveBeenCalledWith("Не удалось связаться");
});

test("a late answer leaves the next screen alone", async () => {
  const first = later();
  answers["posts?kind=post"] = first.write;
  // Not awaited here: it would wait for `first`, which is answered only after the other screen has
  // opened.
  const opening = open("feed");
  answers["posts?kind=reel"] = () => [post("reel", { kind: "reel", media: "f" })];
  await open("reels");
  first.resolve([post("late")]);
  await opening;
  expect(ids()).toEqual(["reel"]);
});

test("nothing but the folders is open to somebody without a profile", async () => {
  answers["posts?kind=post"] = () => [post("a")];
  await open("feed");
  // The profile goes away after the screen has opened, so the check has to be made at the press.
  // The like must neither show nor be sent, and the profile form is asked for instead.
  state.me = { id: "anna", profile: null };
  await act("a", "like");
  await vi.waitFor(() => expect(press).toHaveBeenCalledWith({ editProfile: "" }));
  expect(button("a", "like").textContent).toBe("♡ 2");
});

test("a deletion is asked for, and seen at once", async () => {
  answers["posts?kind=post"] = () => [post("a", { author: "anna" }), post("b")];
  answers["posts/delete"] = () => ({ ok: true });
  await open("feed");
  // Awaited only after the answer. The question is in the document as soon as the call returns, so
  // it can be read without waiting.
  const removal = act("a", "delete");
  const question = document.querySelector(".question") as HTMLDialogElement;
  expect(question.textContent).toContain("без возможности восстановления");
  (question.querySelector('[value="yes"]') as HTMLButtonElement).click();
  await removal;
  expect(ids()).toEqual(["b"]);
});

test("a comment whose answer was lost is sent again under its id", async () => {
  answers["posts?kind=post"] = () => [post("a")];
  const comments = [{ name: "Вера", body: "Иду!" }];
  answers["posts/comments?post=a"] = () => [...comments];
  await open("feed");
  await act("a", "comments");
  const form = dialog.querySelector("form") as HTMLFormElement;
  const field = form.querySelector("textarea") as HTMLTextAreaElement;
  // The successful write adds the comment to `comments`, so the next reading finds two. The
  // rejection set up below replaces the first call, which therefore adds nothing.
  const write = vi.fn(async (_?: Record<string, unknown>): Promise<unknown> => {
    comments.push({ name: "Анна", body: "И я" });
    return { ok: true };
  });
  write.mockRejectedValueOnce(new Error("Нет подтверждения от сервера."));
  answers["posts/comments"] = write;
  field.value = "И я";
  form.requestSubmit();
  await vi.waitFor(() => expect(form.querySelector(".form-error")?.textContent).toContain("Нет подтверждения"));
  // The typed text stays after a failure, so the same comment can be sent again.
  expect(field.value).toBe("И я");
  form.requestSubmit();
  await vi.waitFor(() => expect(field.value).toBe(""));
  const [first, second] = write.mock.calls.map(([body]) => body?.requestId);
  // The same id on both attempts lets a server recognise the repeat, should the first one have
  // arrived after all.
  expect(second).toBe(first);
  await vi.waitFor(() => expect(dialog.querySelectorAll(".entry")).toHaveLength(2));
  expect(button("a", "comments").textContent).toBe("Ответы · 2");
});
