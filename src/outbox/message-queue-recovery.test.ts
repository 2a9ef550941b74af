/*
 * Checks when the recovery loop starts a run and how long it waits after a failure, with plain
 * event targets in place of the page and the window. The first tests hold runs open by hand, to
 * see which requests are skipped or merged. The later ones use fake time and a `sync` that fails
 * on each try and passes its failure to `follow`. They judge the pauses by the rounded seconds at
 * which tries began.
 */
import { afterEach, expect, test, vi } from "vitest";
import { bindMessageQueueRecovery } from "./message-queue-recovery";

function createPage({ pending = true } = {}) {
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" as DocumentVisibilityState });
  const events = new EventTarget();
  const runs: (() => void)[] = [];
  // A run stays open until the test calls its function in `runs`, so that events can fall in the
  // middle of one.
  const sync = vi.fn(() => new Promise<void>((done) => runs.push(done)));
  const hasPending = vi.fn(async () => pending);
  const recovery = bindMessageQueueRecovery({
    sync,
    hasPending,
    getOwner: () => "anna",
    document: page,
    window: events,
    intervalMs: 60_000,
  });
  return { page, events, runs, sync, hasPending, recovery };
}

test("a hidden page sends nothing, and begins when it is seen", async () => {
  const { page, events, hasPending, sync } = createPage();
  page.visibilityState = "hidden";
  events.dispatchEvent(new Event("online"));
  page.dispatchEvent(new Event("visibilitychange"));
  expect(hasPending).not.toHaveBeenCalled();
  page.visibilityState = "visible";
  page.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(sync).toHaveBeenCalledOnce());
});

test("three events during a run make one more run", async () => {
  const { events, recovery, runs, sync } = createPage();
  const first = recovery.run();
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  // These three events all call `run` while the first round is still open, and must merge into a
  // single second round.
  for (const type of ["online", "focus", "pageshow"]) events.dispatchEvent(new Event(type));
  runs[0]?.();
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  runs[1]?.();
  await first;
  expect(sync).toHaveBeenCalledTimes(2);
});

test("without work nobody is asked, and a stopped loop stays quiet", async () => {
  const idle = createPage({ pending: false });
  await idle.recovery.run();
  expect(idle.sync).not.toHaveBeenCalled();

  const { events, hasPending, recovery } = createPage();
  recovery.stop();
  events.dispatchEvent(new Event("online"));
  // A direct call is refused too: `mayRun` is false once the loop has ended.
  await recovery.run();
  expect(hasPending).not.toHaveBeenCalled();
});

// `createTrouble` leaves fake timers on. Restoring them here also works when a test fails halfway.
afterEach(() => {
  vi.useRealTimers();
});

/** A queue with one message, and a server whose answer to the account check tells the page that it is back. */
function createTrouble(isReached: () => boolean, during = () => {}) {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" as DocumentVisibilityState });
  const events = new EventTarget();
  const tries: number[] = [];
  let isSending = false;
  const started = Date.now();
  const recovery = bindMessageQueueRecovery({
    async sync() {
      isSending = true;
      tries.push(Math.round((Date.now() - started) / 1000));
      // This falls inside a run and clears a short pause, so only `isSending` keeps `retry` from
      // starting a second run.
      if (isReached()) events.dispatchEvent(new Event("quilba-online"));
      await new Promise((resolve) => setTimeout(resolve, 5));
      during();
      recovery.follow({ error: new Error("Нет связи"), isReached: isReached() });
      isSending = false;
    },
    hasPending: async () => true,
    getOwner: () => "anna",
    isSending: () => isSending,
    document: page,
    window: events,
  });
  // every successful poll tells the page that it is online, too
  const polls = setInterval(() => events.dispatchEvent(new Event("quilba-online")), 3000);
  // The polls don't belong to the recovery, so `stop` leaves them running and a test must call
  // `end` as well.
  return { page, events, tries, recovery, end: () => clearInterval(polls) };
}

test("a server that is there but takes no message is asked less and less, until somebody wants it", async () => {
  const { tries, events, recovery, end } = createTrouble(() => true);
  void recovery.run();
  await vi.advanceTimersByTimeAsync(190_000);
  // The pauses are 2, 4, 8, 16 and 32 seconds, then 60, the limit. The polls can't cut them short:
  // after the second failure `pauseMs` is already 8000, above the 4000 up to which `hearReturn`
  // ends a pause.
  expect(tries).toEqual([0, 2, 6, 14, 30, 62, 122, 182]);
  events.dispatchEvent(new Event("online"));
  await vi.advanceTimersByTimeAsync(7000);
  // The event ends the pause that would have lasted until 242 and resets its length, so the gaps
  // are 2 and 4 seconds again.
  expect(tries.slice(8)).toEqual([190, 192, 196]);
  recovery.stop();
  await vi.advanceTimersByTimeAsync(100_000);
  expect(tries).toHaveLength(11);
  end();
});

test("a large file that moves on with every try never waits long", async () => {
  const { tries, recovery, end } = createTrouble(
    () => true,
    () => recovery.moveOn(),
  );
  void recovery.run();
  await vi.advanceTimersByTimeAsync(9000);
  // Pairs each try with the one before it: `at` counts from the second try, so `tries[at]` is its
  // predecessor.
  expect(Math.max(...tries.slice(1).map((time, at) => time - (tries[at] ?? 0)))).toBeLessThanOrEqual(2);
  expect(tries.at(-1)).toBeGreaterThan(7);
  recovery.stop();
  end();
});

test("a line that breaks under a large file and returns is used at once", async () => {
  const { tries, events, recovery, end } = createTrouble(
    () => true,
    () => recovery.moveOn(),
  );
  void recovery.run();
  for (const ms of [500, 1000, 1000]) {
    await vi.advanceTimersByTimeAsync(ms);
    events.dispatchEvent(new Event("quilba-online"));
  }
  await vi.advanceTimersByTimeAsync(100);
  // The tries are at 0, 0.5, 1.5 and 2.5 seconds. Without `moveOn` the second failure would raise
  // `pauseMs` to 8000, and the event at 1.5 would be ignored.
  expect(tries).toHaveLength(4);
  recovery.stop();
  end();
});

test("a run with nothing to send does not make a refusing server look well, and two failures at once count as one", async () => {
  const { tries, recovery, end } = createTrouble(
    () => true,
    () => {
      recovery.follow({ error: undefined, isReached: false });
      // This failure sets the pause. The one that `createTrouble` reports right after it finds the
      // pause set and doesn't double it again.
      recovery.follow({ error: new Error("Нет связи"), isReached: true });
    },
  );
  void recovery.run();
  await vi.advanceTimersByTimeAsync(31_000);
  expect(tries).toEqual([0, 2, 6, 14, 30]);
  recovery.stop();
  end();
});

test("a server that was out of reach is tried at once when it answers anybody", async () => {
  let isReached = false;
  const { tries, recovery, end } = createTrouble(() => isReached);
  void recovery.run();
  await vi.advanceTimersByTimeAsync(2500);
  isReached = true;
  await vi.advanceTimersByTimeAsync(1000);
  // A failure out of reach sets no pause, so the poll at 3 seconds starts a try at once. That try
  // reaches the server and fails, and the pause it sets lasts beyond the end of the test.
  expect(tries).toEqual([0, 3]);
  recovery.stop();
  end();
});
