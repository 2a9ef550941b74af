/*
 * Runs the notice on a small page with a chat list, a message field and a plain input, with one
 * fake worker in control and another waiting. Release codes are read straight from the fakes, so
 * their `asked` lists hold nothing but requests to take over. The tests refresh, click and change
 * the controller, then look at the card and the number of reloads.
 */
import { afterEach, expect, test } from "vitest";
import { watchWebReleaseNotice } from "./web-release-notice";

afterEach(() => document.body.replaceChildren());

class FakeWorker extends EventTarget {
  asked: unknown[] = [];
  constructor(
    readonly code: number | null,
    public state: string,
  ) {
    super();
  }
  postMessage(message: unknown) {
    this.asked.push(message);
  }
}

function setUp(current: number | null, offered: number) {
  document.body.innerHTML = '<div class="inbox"><p>Чаты</p></div><textarea id="messageInput">Привет</textarea><input>';
  const waiting = new FakeWorker(offered, "installed");
  const workers = Object.assign(new EventTarget(), { controller: new FakeWorker(current, "activated") });
  const registration = Object.assign(new EventTarget(), { waiting, installing: null });
  const page = { idle: true, reloads: 0 };
  const notice = watchWebReleaseNotice(registration as unknown as ServiceWorkerRegistration, {
    events: new EventTarget() as Window,
    navigator: { serviceWorker: workers as unknown as ServiceWorkerContainer },
    readVersion: async (worker) => (worker as unknown as FakeWorker).code,
    isIdle: () => page.idle,
    reload() {
      page.reloads += 1;
    },
    patienceMs: 10,
  });
  // Matches the card only as the last child of the chat list, so its place is checked along with
  // its presence.
  const card = () => document.querySelector<HTMLElement>(".inbox > :last-child[data-web-release-notice]");
  const takeOver = () => {
    // Changed before the event, since the refresh that the event starts reads the code of the
    // current controller.
    workers.controller = waiting;
    workers.dispatchEvent(new Event("controllerchange"));
  };
  return { notice, waiting, page, card, takeOver };
}

// 304 is newer than 303 but lies below 305, the first code that is offered. With null the current
// release is unknown, so there is nothing to compare 342 with.
for (const [current, offered, isOffered] of [
  [341, 342, true],
  [341, 341, false],
  [303, 304, false],
  [null, 342, false],
] as const) {
  test(`release ${offered} over ${current} is ${isOffered ? "" : "not "}offered`, async () => {
    const { notice, card } = setUp(current, offered);
    // The notice has begun a refresh by itself; this one makes it stale, and awaiting it ensures
    // that the card is decided.
    await notice?.refresh();
    expect(card() !== null).toBe(isOffered);
    notice?.close();
    expect(card()).toBeNull();
  });
}

test("the card follows the chat list, waits for the end of a call, then asks the worker", async () => {
  const { notice, card, page, waiting } = setUp(341, 342);
  await notice?.refresh();
  document.querySelector(".inbox")?.replaceWith(document.createElement("p"));
  await expect.poll(() => document.querySelector("[data-web-release-notice]")).toBeNull();
  document.body.insertAdjacentHTML("afterbegin", '<div class="inbox"></div>');
  await expect.poll(card).not.toBeNull();

  page.idle = false;
  card()?.querySelector("button")?.click();
  expect(card()?.textContent).toContain("завершите звонок");
  // A click during a call changes the label and nothing else, so the release doesn't count as
  // requested either.
  expect(waiting.asked).toEqual([]);
  page.idle = true;
  card()?.querySelector("button")?.click();
  expect(waiting.asked).toHaveLength(1);
  expect(card()?.textContent).toContain("закройте их");
  notice?.close();
});

test("the page reloads only for a release that was asked for, and not under the user's hands", async () => {
  // Nobody clicks here, so no code is requested, and the takeover by 342 must not reload the page.
  const stranger = setUp(341, 342);
  await stranger.notice?.refresh();
  stranger.takeOver();
  await stranger.notice?.refresh();
  expect(stranger.page.reloads).toBe(0);
  stranger.notice?.close();

  const { notice, card, page, takeOver } = setUp(341, 342);
  await notice?.refresh();
  card()?.querySelector("button")?.click();
  const field = document.querySelector("input");
  // The value now differs from the field's default, which counts as writing and holds the reload
  // back.
  if (field) field.value = "Новое объявление";
  // the message field keeps its text as a draft
  const composer = document.querySelector("textarea");
  if (composer) composer.value = "Недописанное";
  takeOver();
  await expect.poll(card).toBeNull();
  // With 10 ms between tries, 50 ms leaves room for several, so a count of 0 shows that they were
  // held back.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(page.reloads).toBe(0);
  // The message field still has its changed text, so the reload that follows also proves that this
  // text doesn't block it while unfocused.
  field?.remove();
  await expect.poll(() => page.reloads).toBe(1);
  notice?.close();
});
