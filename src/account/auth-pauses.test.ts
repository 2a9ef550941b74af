/*
 * Drives the sign-in countdowns through fake time and in-memory stores. A reload is played by
 * building a second countdown or page on the store that the first one used, and a second tab by
 * sharing the persistent store but not the session one. The simple countdown is checked first,
 * then the wrong-code pause, which a reloaded page has to confirm with the server, and last the
 * login line that shows such a pause as text. The helpers in the middle open a page and leave a
 * paused one behind, and the later tests start from that store.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AuthRequestError } from "../sign-in/auth-request";
import { createAuthRetryCountdown, createAuthRetryStorage } from "../sign-in/auth-retry-countdown";
import type { KeyValueStore } from "../sign-in/auth-retry-storage";
import type { VerificationPauseState } from "../sign-in/auth-verification-pause";
import { createLoginWaits } from "../sign-in/login-waits";
import { createVerifiedAuthWait } from "../sign-in/verified-auth-wait";

/** The countdowns of the sign-in pages over reloads and in two tabs, with the clock moved by hand. */

beforeEach(() => {
  // The fake clock covers Date as well as the timers, so a stored end time and the ticks that lead
  // to it move together.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The rows are handed out too, so that a test can empty the store behind the back of the code that
 * uses it.
 */
function memoryStore(): KeyValueStore & { rows: Map<string, string> } {
  const rows = new Map<string, string>();
  return {
    rows,
    getItem: (key) => rows.get(key) ?? null,
    setItem: (key, value) => void rows.set(key, value),
    removeItem: (key) => void rows.delete(key),
  };
}

const key = "waits";
/**
 * The wait in milliseconds comes first, then the header text, then a message that may itself name
 * the seconds.
 */
const pauseOf = (retryAfterMs: unknown, retryAfter: string | null = null, message = "Подождите") =>
  new AuthRequestError(message, 429, retryAfter, retryAfterMs);

// The sources are tried in order: 0 ms is no wait, so the header's 30 counts, and so it does for
// 86,400,001 ms, one more than a day. Where both 1.5 and "2.5" are no whole numbers, the 45 is
// read from the message. The last row names two waits but has status 400, and so gives none.
test.each([
  [pauseOf(60_000), 60],
  [pauseOf(0, "30"), 30],
  [pauseOf(86_400_001, "30"), 30],
  [pauseOf(1.5, "2.5", "Повторный код можно запросить через 45 секунд"), 45],
  [pauseOf(undefined, "0"), 0],
  [pauseOf(undefined), 0],
  [new AuthRequestError("Нельзя", 400, "30", 60_000), 0],
])("a refusal becomes a countdown only when it names a wait (%#)", (error, seconds) => {
  const countdown = createAuthRetryCountdown();
  // The return value says whether a wait was taken, and has to agree with the seconds that are
  // left.
  expect(countdown.block("x", error)).toBe(seconds > 0);
  expect(countdown.remaining("x")).toBe(seconds);
  countdown.dispose();
});

// Seconds are rounded up: 2,500 ms are told as 3, and after one second the 1,500 ms left are told
// as 2.
test("a countdown tells each second once, goes on after a reload, and ends", () => {
  const storage = createAuthRetryStorage({ persistent: memoryStore() });
  const ticks: number[] = [];
  const first = createAuthRetryCountdown({ storage, storageKey: key, onTick: (seconds) => ticks.push(seconds) });
  first.block("x", pauseOf(2_500));
  vi.advanceTimersByTime(1_000);
  expect(ticks).toEqual([3, 2]);
  first.dispose();

  // The new countdown finds 1,500 ms left in the store. Had the pause of 100 ms replaced them, the
  // next tick would have been 1 and not 2.
  const second = createAuthRetryCountdown({ storage, storageKey: key, onTick: (seconds) => ticks.push(seconds) });
  second.refresh("x");
  second.block("x", pauseOf(100)); // a shorter pause never cuts a longer one
  vi.advanceTimersByTime(5_000);
  expect(ticks).toEqual([3, 2, 2, 2, 1, 0]);
  // The end also clears the stored row, so a later page finds nothing to go on with.
  expect(storage.getItem(key)).toBeNull();
});

test("two tabs keep each other's pauses, and a private window its own", () => {
  const persistent = memoryStore();
  // The persistent store is shared, as between tabs of one browser, while each tab gets a session
  // store of its own.
  const tab = () => createAuthRetryStorage({ persistent, session: memoryStore() });
  const [a, b] = [tab(), tab()];
  const first = createAuthRetryCountdown({ storage: a, storageKey: key });
  const second = createAuthRetryCountdown({ storage: b, storageKey: key });
  first.block("x", pauseOf(60_000));
  second.block("y", pauseOf(30_000));
  const contacts = () => (JSON.parse(b.getItem(key) ?? "[]") as [string][]).map(([contact]) => contact);
  expect(contacts()).toEqual(["x", "y"]);
  // Removing the key through one tab must not end the pauses: a read through that same tab still
  // gives both.
  b.removeItem(key);
  expect(contacts()).toEqual(["x", "y"]);

  persistent.rows.clear(); // the browser forgot, the tab did not
  expect(createAuthRetryCountdown({ storage: b, storageKey: key }).remaining("y")).toBe(30);
  second.clear("y");
  // The pause of x was set in the other tab and the shared store has been emptied since, yet this
  // tab still knows it. Clearing y takes away y alone.
  expect(contacts()).toEqual(["x"]);
});

test("broken rows and stores count as nothing", () => {
  const store = memoryStore();
  const ahead = Date.now() + 5_000;
  const good = Array.from({ length: 25 }, (_, index) => [`c${index}`, ahead]);
  // One broken row of each kind: more than a day ahead, already over, an end time as text, no pair
  // at all, and a contact that is no string.
  const bad = [["far", Date.now() + 86_400_001], ["past", Date.now() - 1], ["text", "1"], "row", [1, ahead]];
  store.setItem(key, JSON.stringify([...good, ...bad]));
  const storage = createAuthRetryStorage({ persistent: store });
  const countdown = createAuthRetryCountdown({ storage, storageKey: key });
  // Of the 30 rows the cut falls between c9 and c10, which leaves the last 20, the five broken
  // ones counted. `remaining` is passed to map without its object, so it must not depend on
  // `this`.
  expect(["c9", "c10", "c24", "far", "text"].map(countdown.remaining)).toEqual([0, 5, 5, 0, 0]);

  const refuse = () => {
    throw new Error("denied");
  };
  // A store that throws on every call, as a browser does when storage is blocked. The pause must
  // then still hold in memory.
  const denied = { getItem: refuse, setItem: refuse, removeItem: refuse };
  const inMemory = createAuthRetryCountdown({
    storage: createAuthRetryStorage({ persistent: denied }),
    storageKey: key,
  });
  expect(inMemory.block("x", pauseOf(5_000))).toBe(true);
  expect(inMemory.remaining("x")).toBe(5);
});

/** A page with the wrong-code pause; the same `persistent` store makes the next one its reload. */
function openPage(persistent: KeyValueStore, readStatus: (body: { challenge: string }) => Promise<unknown>) {
  // Tests change this object in place, and getContext hands out the same one, so a change counts
  // from the next call on.
  const context: { key: string; challenge: string | null } = { key: "", challenge: null };
  const line = document.body.appendChild(document.createElement("p"));
  let state: VerificationPauseState | undefined;
  const asked: string[] = [];
  const wait = createVerifiedAuthWait({
    storage: createAuthRetryStorage({ persistent }),
    storageKey: key,
    statusTarget: line,
    getContext: () => context,
    async readStatus(body) {
      // Noted before the answer comes, so a check that never ends is counted as well.
      asked.push(body.challenge);
      return readStatus(body);
    },
    onTick: (_, next) => {
      state = next;
    },
  });
  // The wait puts its button right behind the line, so it can only be looked up after the wait was
  // created.
  const button = line.nextElementSibling as HTMLButtonElement;
  const close = () => {
    wait.dispose();
    line.remove();
  };
  return { wait, context, asked, button, close, state: () => state };
}

/**
 * Moving the clock by nothing lets waiting promises go on without using up any of the pause.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
/**
 * Stands for a server that does not answer, so whatever the page shows comes from its own state.
 */
const never = () => new Promise<unknown>(() => {});

/** Leaves a page behind that was paused for a minute while it confirmed `challenge`. */
function pausedStore(challenge = "abc"): KeyValueStore {
  const store = memoryStore();
  const page = openPage(store, never);
  // The challenge has to be set before the refusal, because it is stored with the pause: the next
  // page starts with none in its context and still asks about this one.
  Object.assign(page.context, { key: "x", challenge });
  page.wait.refresh("x");
  expect(page.wait.remaining("x")).toBe(0);
  expect(page.wait.block("x", pauseOf(60_000))).toBe(true);
  expect(page.wait.remaining("x")).toBe(60);
  // A pause that was just received from the server needs no check, so nothing was asked.
  expect(page.asked).toEqual([]);
  page.close();
  return store;
}

test("after a reload the server says how much of the pause is left", async () => {
  const page = openPage(pausedStore(), async () => ({ remainingMs: 20_000 }));
  page.wait.refresh("x");
  expect(page.state()?.message).toBe("Проверьте оставшееся время паузы.");
  // Until the server answers, the stored 60 seconds are not shown. The page stays blocked with a
  // token 1, and the button for asking again is visible.
  expect([page.wait.remaining("x"), page.button.hidden]).toEqual([1, false]);
  await settle();
  expect(page.asked).toEqual(["abc"]);
  expect([page.wait.remaining("x"), page.button.hidden]).toEqual([20, true]);

  // This moves Date alone and fires no timer. After such a jump the page treats its pause as
  // unconfirmed but stays blocked, and a click fetches the 20 seconds anew.
  vi.setSystemTime(Date.now() + 10_000); // a set clock proves nothing
  await vi.advanceTimersByTimeAsync(1_000);
  expect(page.state()).toMatchObject({ confirmed: false, blocked: true });
  page.button.click();
  await settle();
  expect(page.wait.remaining("x")).toBe(20);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(page.state()?.message).toBe("Серверная пауза закончилась. Если код истёк, запросите новый.");
  expect(page.wait.remaining("x")).toBe(0);
  page.close();
});

test.each([
  ["over", async () => ({ remainingMs: 0 }), 0, 0],
  ["unknown to the server", () => Promise.reject(new AuthRequestError("", 404)), 0, 0],
  ["unconfirmed", () => Promise.reject(new TypeError("Failed to fetch")), 1, 1],
  ["answered with nonsense", async () => ({ remainingMs: -5 }), 1, 1],
])("a pause from before a reload that is %s", async (_, readStatus, remaining, askedAgain) => {
  const store = pausedStore();
  const page = openPage(store, readStatus);
  page.wait.refresh("x");
  await settle();
  expect(page.wait.remaining("x")).toBe(remaining);
  page.close();

  // A second reload shows what was kept. After "over" or a 404 the pause is gone and nobody asks;
  // after a failed or senseless answer it is still stored and is asked about again.
  const next = openPage(store, never);
  next.wait.refresh("x");
  expect(next.asked).toHaveLength(askedAgain);
  next.close();
});

test("a new refusal beats the check that is on its way", async () => {
  // Replaced by the real resolve function once the page asks, which lets the test answer after the
  // new refusal.
  let answer = (_: unknown) => {};
  const page = openPage(
    pausedStore(),
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  page.wait.refresh("x");
  page.context.key = "x";
  page.wait.block("x", pauseOf(90_000));
  // This answer belongs to the old pause. If it still counted, its 0 would end the new one of 90
  // seconds.
  answer({ remainingMs: 0 });
  await settle();
  expect(page.wait.remaining("x")).toBe(90);
  page.close();
});

test("a challenge that is no plain id never reaches the device", () => {
  const store = pausedStore("a.b");
  const page = openPage(store, never);
  page.wait.refresh("x");
  // Without a usable challenge there is nothing to ask about, so the page does not block and
  // leaves the decision to the next attempt.
  expect(page.asked).toEqual([]);
  expect(page.state()).toMatchObject({
    blocked: false,
    message: "Состояние паузы проверит сервер при следующей попытке.",
  });
  page.close();
});

test("a pause that is over is told once, and only of its own contact", async () => {
  const context = { key: "x", challenge: "abc" };
  const line = document.body.appendChild(document.createElement("p"));
  const waits = createLoginWaits({
    call: never,
    storage: createAuthRetryStorage({ persistent: memoryStore() }),
    line,
    getContext: () => context,
    onChange: () => {},
  });
  const over = "Серверная пауза закончилась. Если код истёк, запросите новый.";
  waits.follow();
  waits.takeCodeRefusal("x", pauseOf(2_000));
  expect([line.textContent, waits.pausesCode("x")]).toEqual([
    "Слишком много неверных попыток. Повторите через 2 секунды",
    true,
  ]);
  vi.advanceTimersByTime(2_000);
  expect([line.textContent, waits.isPaused("x")]).toEqual([over, false]);
  // Another message takes the line after the end was told. Five more seconds must not write the
  // old words over it.
  line.textContent = "Неверный код.";
  vi.advanceTimersByTime(5_000);
  expect(line.textContent).toBe("Неверный код.");

  waits.takeCodeRefusal("x", pauseOf(1_000));
  vi.advanceTimersByTime(1_000);
  expect(line.textContent).toBe(over);
  // it was said to somebody who is typing
  line.append("\u200B");
  // The words about the end belong to x. Once the contact is y, following it has to empty the
  // line, even though the text in it is no longer exactly what was written.
  context.key = "y";
  waits.follow();
  expect(line.textContent).toBe("");
  waits.dispose();
  line.remove();
});

test("a page that comes back into sight asks anew", async () => {
  const page = openPage(pausedStore(), async () => ({ remainingMs: 30_000 }));
  page.context.key = "x";
  page.wait.refresh("x");
  await settle();
  let hidden = true;
  // The getter reads the variable at each call, so changing `hidden` is enough to bring the page
  // back.
  vi.spyOn(document, "hidden", "get").mockImplementation(() => hidden);
  document.dispatchEvent(new Event("visibilitychange"));
  // Going out of sight already makes the confirmed 30 seconds unconfirmed, hence the token 1. The
  // second question follows when the page is visible again.
  expect(page.wait.remaining("x")).toBe(1);
  hidden = false;
  document.dispatchEvent(new Event("visibilitychange"));
  await settle();
  expect(page.asked).toEqual(["abc", "abc"]);
  expect(page.wait.remaining("x")).toBe(30);
  vi.restoreAllMocks();
  page.close();
});
