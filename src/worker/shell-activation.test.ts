import { expect, test } from "vitest";
import { handleShellActivation, shellActivationIdle, watchShellActivation } from "./shell-activation";

// The first case has a file field without a file: the field alone doesn't make the page busy.
for (const [name, markup, isIdle] of [
  ["a chat list", "<input type=file><button></button>", true],
  ["an open dialog", "<dialog open></dialog>", false],
  ["a call to return to", "<button data-resume-call></button>", false],
  ["a recording", '<button data-recording="1"></button>', false],
  ["a screen that loads", '<div aria-busy="true"></div>', false],
] as const) {
  test(`${name}: ${isIdle ? "idle" : "busy"}`, () => {
    const page = new DOMParser().parseFromString(markup, "text/html");
    expect(shellActivationIdle({ document: page })).toBe(isIdle);
  });
}

test("a chosen file keeps the page busy, and the native shell always does", () => {
  const page = new DOMParser().parseFromString("<input type=file>", "text/html");
  // No file is chosen yet, so `QuilbaDevice` alone decides here.
  expect(shellActivationIdle({ document: page, events: { QuilbaDevice: {} } as Window })).toBe(false);
  // A `FileList` has no constructor; `DataTransfer` supplies one that the field accepts.
  const files = new DataTransfer();
  files.items.add(new File(["1"], "photo.jpg"));
  const field = page.querySelector("input");
  if (field) field.files = files.files;
  expect(shellActivationIdle({ document: page })).toBe(false);
});

test("a waiting worker is asked only while the page is idle, and at most once in 5 s", () => {
  const asked: unknown[] = [];
  const waiting = Object.assign(new EventTarget(), {
    state: "installed",
    postMessage: (message: unknown) => asked.push(message),
  });
  const registration = Object.assign(new EventTarget(), { waiting, installing: null });
  const events = new EventTarget() as Window;
  const page = { idle: false, now: 0 };
  // The second call must return the first watcher. Two watchers would each keep their own times of
  // asking and post twice.
  const watch = () =>
    watchShellActivation(registration as unknown as ServiceWorkerRegistration, {
      events,
      isIdle: () => page.idle,
      clock: () => page.now,
      // Never runs the work, so after the start only the focus events lead to a request.
      repeat: () => 1,
      cancel: () => {},
    });
  const focus = () => events.dispatchEvent(new Event("focus"));
  const watcher = watch();
  expect(watch()).toBe(watcher);
  // The watcher has already tried once at its start. A try on a busy page isn't noted as a
  // request, so the focus at time 0 may ask at once.
  expect(asked).toEqual([]);
  page.idle = true;
  focus();
  // 4999 ms after the first request is still within the pause; at 5000 the next one goes out.
  page.now = 4999;
  focus();
  expect(asked).toEqual([{ type: "quilba-activate-shell", idle: true }]);
  page.now = 5000;
  focus();
  expect(asked).toHaveLength(2);
  events.dispatchEvent(new Event("pagehide"));
  // The pause is long over, so only the end of the watcher at `pagehide` explains that nothing is
  // sent.
  page.now = 20_000;
  focus();
  expect(asked).toHaveLength(2);
});

const origin = "http://app.localhost";
const own = { id: "1", url: `${origin}/` };

test("a page learns whether another window is in the way, and nothing happens yet", async () => {
  const answers: unknown[] = [];
  for (const windows of [[own], [own, { id: "2", url: `${origin}/login` }]]) {
    const work: Promise<unknown>[] = [];
    const ports = [{ postMessage: (answer: unknown) => answers.push(answer) }];
    // `skipWaiting` rejects: if a mere question led to a takeover, the awaited work would fail the
    // test.
    handleShellActivation(
      { data: { type: "quilba-is-only-window" }, source: own, ports, waitUntil: (promise) => work.push(promise) },
      { origin, clients: { matchAll: async () => windows }, skipWaiting: () => Promise.reject(new Error("too early")) },
    );
    await Promise.all(work);
  }
  expect(answers).toEqual([{ isOnlyWindow: true }, { isOnlyWindow: false }]);
});

// `isHandled` is the return value: the request was valid and came from an own page. It may be true
// without a takeover, as with two windows. The window of another site in the first case isn't
// counted.
for (const [name, message, source, windows, isHandled, takesOver] of [
  ["the only window", { idle: true }, own, [own, { id: "x", url: "https://other.example/" }], true, true],
  ["one of two windows", { idle: true }, own, [own, { id: "2", url: `${origin}/login` }], true, false],
  ["a busy page", { idle: false }, own, [own], false, false],
  ["another site", { idle: true }, { id: "1", url: "https://other.example/" }, [own], false, false],
] as const) {
  test(`${name} ${takesOver ? "brings the new release" : "changes nothing"}`, async () => {
    const work: Promise<unknown>[] = [];
    const skips: string[] = [];
    const data = { type: "quilba-activate-shell", ...message };
    const answer = handleShellActivation(
      { data, source, waitUntil: (promise) => work.push(promise) },
      { origin, clients: { matchAll: async () => windows }, skipWaiting: async () => void skips.push("now") },
    );
    // The windows are looked up after the handler has returned, so `skips` is complete only when
    // this work is done.
    await Promise.all(work);
    expect([answer, skips.length]).toEqual([isHandled, takesOver ? 1 : 0]);
  });
}
