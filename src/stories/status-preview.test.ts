/*
 * Mounts the status list on a real page, opens its viewer by pressing an author's heading, and
 * checks what is shown and what counts as seen. `beforeEach` makes a fresh lifetime, page and set
 * of seen ids; a test may then fill the set, and `bind` mounts the list over it. `entries` reads
 * the list back from the page, while `shown` and `control` read the open dialog. The duration
 * given to `bind` sets how fast the viewer goes on by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { FeedPost } from "./feed-post";
import { bindStatusPreview } from "./status-preview";

/**
 * `more` is spread last, so a test can override any default, the author included. The small
 * `created` numbers serve for order; a status expires 86,400,000 ms, one day, from now.
 */
const status = (id: string, created: number, more: Partial<FeedPost> = {}): FeedPost => ({
  id,
  created,
  kind: "story",
  author: "boris",
  name: "Борис Ильин",
  city: "Казань",
  body: `Статус ${id}`,
  expires: Date.now() + 86_400_000,
  allow_messages: true,
  ...more,
});
const vera = { author: "vera", name: "Вера" };
/**
 * `bind` names the same author, anna, as the owner of the list, so these statuses are the user's
 * own and get no reply form.
 */
const own = { author: "anna", name: "Анна" };

let life: Lifetime;
let list: HTMLElement;
let seen: Set<string>;
let screen: ReturnType<typeof bindStatusPreview>;

beforeEach(async () => {
  life = createLifetime();
  seen = new Set();
  // Replacing the whole body also removes dialogs that an earlier test left there.
  document.body.innerHTML = `<main><button type="button">Статусы</button><div class="posts"></div></main>`;
  // without a first press the browser takes everybody for somebody at the keys, for whom a status waits
  await userEvent.click(document.querySelector("button") as HTMLElement);
  list = document.querySelector(".posts") as HTMLElement;
});
afterEach(() => {
  life.end();
  // The hook is a global on the window. Left behind by a test that failed halfway, it would make
  // the next viewer wait for a call.
  delete window.quilbaCallInProgress;
});

/**
 * With the default of a minute the viewer doesn't turn the page by itself during a test. Tests
 * about time pass 50 to 400 ms instead.
 */
async function bind(posts: FeedPost[], photoDurationMs = 60_000) {
  const viewState = {
    owner: "anna",
    // The screen gets a copy, because it adds ids to its own set after marking. With the same set,
    // an id could get into `seen` without `mark`.
    read: async () => new Set(seen),
    mark: vi.fn(async ({ id }: { id: string }) => Boolean(seen.add(id))),
  };
  const createReplyForm = ({ author }: FeedPost) => {
    const form = document.createElement("form");
    form.innerHTML = "<input>";
    return author === "anna" ? null : form;
  };
  const scrollers = [document.body];
  const more = { viewState, life, createReplyForm, photoDurationMs, isCurrent: () => true };
  screen = bindStatusPreview({ list, scrollers, ...more });
  screen.show(posts);
  // The marks are read asynchronously, so this waits for a number in the first label. A press
  // before that would open the first status, whether it was seen or not.
  await vi.waitFor(() => expect(entries()[0]?.label).toMatch(/\d/));
}

/**
 * The headings are looked up anew at each call, since `show` may redraw the list.
 */
const heads = () => [...list.querySelectorAll<HTMLElement>(".post-head")];
const entries = () =>
  heads().map((head) => ({
    name: head.querySelector("b")?.textContent,
    label: head.querySelector("[data-status-viewed]")?.textContent,
    ring: head.querySelector<HTMLElement>(".avatar")?.dataset.ring,
  }));
const viewer = () => document.querySelector(".viewer") as HTMLDialogElement;
/**
 * Gives undefined once the viewer has gone. `control` throws then, which `vi.waitFor` takes as a
 * reason to try again.
 */
const shown = () => viewer()?.querySelector(".viewer-content")?.textContent;
const control = (name: string) => viewer().querySelector(`.viewer-${name}`) as HTMLButtonElement;
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

// The statuses are bound out of order, and the viewer opens the earliest unseen one. With b1 seen,
// two of three are new and b2 opens; with all three seen it starts again at b1.
test.each<[string[], string, string, string]>([
  [[], "Новый статус · 3 из 3", "new", "Статус b1"],
  [["b2"], "Новый статус · 2 из 3", "new", "Статус b1"],
  [["b1"], "Новый статус · 2 из 3", "new", "Статус b2"],
  [["b1", "b2", "b3"], "Просмотрено на этом устройстве · 3", "seen", "Статус b1"],
])("of three statuses %j were seen", async (ids, label, ring, first) => {
  // This has to come before `bind`, which lets the screen read the marks once.
  seen = new Set(ids);
  await bind([status("b3", 30), status("b1", 10), status("b2", 20)]);
  expect(entries()).toEqual([{ name: "Борис Ильин", label, ring }]);
  heads()[0]?.click();
  expect(shown()).toBe(first);
});

test("everybody's statuses follow one another, and what was watched counts as seen", async () => {
  // The owner's statuses come first, then the author with the newest one: Boris has 90, Vera 50.
  // Within one author the older status plays first, so b0 (5) precedes b (90).
  await bind([status("v", 50, vera), status("b", 90), status("a", 10, own), status("b0", 5)], 50);
  expect(entries()).toEqual([
    { name: "Анна", label: "Мой статус · 1", ring: "seen" },
    { name: "Борис Ильин", label: "Новый статус · 2 из 2", ring: "new" },
    { name: "Вера", label: "Новый статус · 1 из 1", ring: "new" },
  ]);
  const order: unknown[] = [];
  // Several mutations may show the same text, so a repeat is dropped. The empty result after
  // closing is skipped too.
  const watch = new MutationObserver(() => order.at(-1) !== shown() && shown() && order.push(shown()));
  watch.observe(document.body, { childList: true, subtree: true });
  heads()[0]?.click();
  await vi.waitFor(() => expect(viewer()).toBeNull());
  watch.disconnect();
  expect(order).toEqual(["Статус a", "Статус b0", "Статус b", "Статус v"]);
  expect(entries().map(({ ring }) => ring)).toEqual(["seen", "seen", "seen"]);
});

/**
 * Each entry starts one reason to wait in the open viewer, and returns the function that ends it.
 */
const standstills: Record<string, () => () => void> = {
  "a finger on it"() {
    const content = control("content");
    // A made-up pointer event has no active pointer behind it, and the browser's own
    // `setPointerCapture` would throw for its id.
    content.setPointerCapture = () => undefined;
    const touch = (type: string) => content.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1 }));
    touch("pointerdown");
    return () => touch("pointerup");
  },
  "the answer being typed"() {
    const input = viewer().querySelector("input") as HTMLInputElement;
    input.focus();
    return () => input.blur();
  },
  "somebody at the keys who has come to a button"() {
    const button = viewer().querySelector(".viewer-actions button") as HTMLButtonElement;
    // The last press in `beforeEach` was made with a pointer, so `focusVisible` is needed to make
    // this focus look like one from the keyboard.
    button.focus({ focusVisible: true });
    return () => button.blur();
  },
  "a photo in the answer"() {
    const form = viewer().querySelector("form") as HTMLFormElement;
    // The real reply form sets the same attribute while it holds a photo.
    form.dataset.replyAttachment = "1";
    return () => {
      form.dataset.replyAttachment = "0";
    };
  },
  "another dialog over it"() {
    const dialog = document.body.appendChild(document.createElement("dialog"));
    dialog.showModal();
    return () => dialog.close();
  },
  "somebody who scrolls in its text"() {
    // The text has to overflow its box, or `scrollTop` would stay at 0. Scrolling leaves the
    // viewer paused, so this case ends with a press on the pause button.
    control("content").style.cssText = "height: 10px; overflow: auto";
    control("content").scrollTop = 5;
    return () => control("pause").click();
  },
  "the pause button"() {
    control("pause").click();
    expect(control("pause").textContent).toBe("Продолжить просмотр");
    return () => control("pause").click();
  },
};

test.each(Object.entries(standstills))("time stands still for %s", async (_, begin) => {
  await bind([status("b1", 10), status("b2", 20)], 400);
  heads()[0]?.click();
  const end = begin();
  // 900 ms is more than two turns of 400 ms, so b1 would be long gone if time had gone on.
  await pause(900);
  expect(shown()).toBe("Статус b1");
  end();
  await vi.waitFor(() => expect(shown()).toBe("Статус b2"));
});

test.each([
  ["its author has deleted it", 404, "Этого статуса больше нет: автор удалил его или закрыл доступ."],
  ["there is no network", 503, "Не удалось загрузить. Проверьте интернет и откройте статус ещё раз."],
])("a photo isn't shown: %s", async (_, answer, text) => {
  // The answer to the photo request decides the text: 404 means the status is gone, while 503
  // stands for a failure worth another try.
  const ask = vi.spyOn(window, "fetch").mockResolvedValue(new Response("{}", { status: answer }));
  await bind([status("b1", 10, { media: "gone", media_mime: "image/jpeg" })]);
  heads()[0]?.click();
  await vi.waitFor(() => expect(shown()).toBe(text));
  ask.mockRestore();
});

test("after a call the viewer waits until somebody goes on", async () => {
  await bind([status("b1", 10), status("b2", 20)], 300);
  heads()[0]?.click();
  // The call begins after the viewer has opened, so the viewer has to notice it while it is
  // playing.
  window.quilbaCallInProgress = () => true;
  await vi.waitFor(() => expect(control("pause").textContent).toBe("Пауза во время звонка"));
  expect(control("pause").disabled).toBe(true);
  delete window.quilbaCallInProgress;
  await vi.waitFor(() => expect(control("pause").textContent).toBe("Продолжить просмотр"));
  // 600 ms is twice the duration. The end of the call alone must not resume the viewer; the press
  // below does.
  await pause(600);
  expect(shown()).toBe("Статус b1");
  control("pause").click();
  await vi.waitFor(() => expect(shown()).toBe("Статус b2"));
});

test("arrows turn the page, but not in the answer", async () => {
  await bind([status("b1", 10), status("b2", 20)]);
  heads()[0]?.click();
  // The event bubbles, so a key pressed in the input reaches the viewer as well, which has to tell
  // the two apart.
  const press = (key: string, target: Element = viewer(), more = {}) =>
    target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, ...more }));
  press("ArrowRight", viewer().querySelector("input") as Element);
  press("ArrowRight", viewer(), { shiftKey: true });
  expect(shown()).toBe("Статус b1");
  expect(control("previous").hidden).toBe(true);
  press("ArrowRight");
  expect([shown(), control("next").hidden]).toEqual(["Статус b2", true]);
  // There is nothing after b2, so this press must neither close the viewer nor wrap round. The
  // next one still finds b1.
  press("ArrowRight");
  press("ArrowLeft");
  expect(shown()).toBe("Статус b1");
});

test("what ends while somebody watches another one isn't shown any more", async () => {
  const [first, second, third] = [status("b1", 10), status("b2", 20), status("b3", 30)];
  await bind([first, second, third]);
  heads()[0]?.click();
  // The date is changed on the post object itself, after the viewer has opened, so expiry has to
  // be checked at the turn of the page.
  second.expires = Date.now();
  control("next").click();
  expect(shown()).toBe("Статус b3");
  control("previous").click();
  expect(shown()).toBe("Статус b1");
  // Now b2 and b3 have both ended. Nothing is left after b1, and going on closes the viewer.
  third.expires = Date.now();
  control("next").click();
  await vi.waitFor(() => expect(viewer()).toBeNull());
});

test("what one does with a status closes the viewer first", async () => {
  await bind([status("b1", 10), status("b2", 20), status("a", 5, own)]);
  const pressed: unknown[] = [];
  // The open dialog is recorded at the moment the click reaches the document. Null there shows
  // that the viewer closed before the action was heard.
  const hear = ({ target }: Event) => {
    const { postAction, postId } = (target as HTMLElement).dataset;
    if (postAction) pressed.push([postAction, postId, document.querySelector("dialog[open]")]);
  };
  document.addEventListener("click", hear);
  const names = () => [...viewer().querySelectorAll(".viewer-actions button")].map(({ textContent }) => textContent);
  heads()[0]?.click();
  expect(names()).toEqual(["Нравится", "Ответы к статусу", "Удалить статус", "В Актуальное"]);
  // Anna's own status comes first, so two steps lead past b1 to b2, whose id the recorded action
  // must carry.
  control("next").click();
  control("next").click();
  expect(names()).toEqual(["Нравится", "Ответы к статусу", "Написать автору"]);
  viewer().querySelector<HTMLElement>(".viewer-actions button")?.click();
  document.removeEventListener("click", hear);
  expect(pressed).toEqual([["like", "b2", null]]);
});

test("new statuses come into the list while somebody watches, and change nothing for him", async () => {
  const posts = [status("b1", 10), status("b2", 20)];
  await bind(posts, 300);
  const entry = heads()[0];
  entry?.click();
  // The new list lacks b1 and adds b3 and Vera, but the open viewer goes on with b1 and b2, the
  // statuses it was opened with.
  screen.show([status("v", 50, vera), status("b3", 30), ...posts.slice(1)]);
  expect(entries().map(({ name, label }) => [name, label])).toEqual([
    ["Вера", "Новый статус · 1 из 1"],
    ["Борис Ильин", "Новый статус · 2 из 2"],
  ]);
  expect(shown()).toBe("Статус b1");
  await vi.waitFor(() => expect(shown()).toBe("Статус b2"));
  await vi.waitFor(() => expect(viewer()).toBeNull());
  // Watching marked b2, so of b2 and b3 one is still new. Vera's status, which the viewer didn't
  // show, has no part in this.
  expect(entries()[1]?.label).toBe("Новый статус · 1 из 2");
});

test("the viewer goes with its screen", async () => {
  await bind([status("b1", 10)]);
  heads()[0]?.click();
  // The lifetime owns the viewer, so ending it closes the dialog without a press.
  life.end();
  await vi.waitFor(() => expect(viewer()).toBeNull());
});
