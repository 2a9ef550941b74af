/*
 * Checks when the schedule starts a run and when it holds back. Each test builds a schedule
 * through setUp, fires events at an iframe's window or document, and reads the state from the data
 * attribute on that document's root. Runs stay open until a test resolves them with an outcome,
 * and the clock moves only by hand.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { PreparationOutcome } from "./offline-preparation";
import { schedulePreparation } from "./preparation-schedule";

/**
 * The schedule has no way to stop, so a fresh frame per test keeps the listeners of earlier
 * schedules from hearing later events.
 */
let events: Window;
beforeEach(() => {
  const frame = document.createElement("iframe");
  document.body.append(frame);
  if (!frame.contentWindow) throw new Error("no window");
  events = frame.contentWindow;
});
afterEach(() => document.querySelector("iframe")?.remove());

function setUp({ controller = {} as ServiceWorker | null, isOffline = (): boolean => false } = {}) {
  const workers = Object.assign(new EventTarget(), { controller });
  const progress: unknown[] = [];
  // One resolver for each run started; calling it ends that run with the given outcome.
  const runs: ((outcome: PreparationOutcome) => void)[] = [];
  const time = { now: 0 };
  events.addEventListener("quilba-offline-progress", (event) => progress.push((event as CustomEvent).detail));
  schedulePreparation({
    workers,
    isOffline,
    document: events.document,
    events,
    delayMs: 20,
    clock: () => time.now,
    load: async () => ({
      preparationOwner: async () => "u1",
      prepareOfflineData: () => new Promise((resolve) => runs.push(resolve)),
    }),
  });
  const state = () => events.document.documentElement.dataset.offlinePreparation;
  return { workers, progress, runs, state, time };
}

const wish = (owner: string) => events.dispatchEvent(new CustomEvent("quilba-offline-prepare", { detail: { owner } }));

test("waits for a worker, and a burst of triggers gives one run", async () => {
  const { workers, progress, runs, state } = setUp({ controller: null });
  expect(state()).toBeUndefined();
  // a request for a preparation is answered
  wish("u1");
  await expect.poll(() => progress).toEqual([{ owner: "u1", running: false, complete: false, paused: false }]);
  workers.controller = {} as ServiceWorker;
  workers.dispatchEvent(new Event("controllerchange"));
  events.dispatchEvent(new Event("quilba-online"));
  expect(state()).toBe("scheduled");
  await expect.poll(() => state()).toBe("running");
  // A trigger during a run is dropped, not queued, so the count below stays at one.
  events.dispatchEvent(new Event("quilba-online"));
  runs[0]?.("whole");
  await expect.poll(() => state()).toBe("ready");
  expect(runs).toHaveLength(1);
});

test("who asks for it without a line gets it when the line is back, though everything was there a moment ago", async () => {
  let isOffline = false;
  const { runs, state, progress } = setUp({ isOffline: () => isOffline });
  await expect.poll(() => runs).toHaveLength(1);
  runs[0]?.("whole");
  await expect.poll(() => state()).toBe("ready");
  isOffline = true;
  wish("u1");
  await expect.poll(() => progress).toHaveLength(1);
  isOffline = false;
  // The clock still stands at 0 and the state is "ready", so this would pass for a flicker; only
  // the unfulfilled wish lets it through.
  events.dispatchEvent(new Event("quilba-online"));
  await expect.poll(() => runs).toHaveLength(2);
});

test("stands aside for a recording and goes on after it", async () => {
  const { runs, state, progress } = setUp();
  await expect.poll(() => state()).toBe("running");
  events.document.body.innerHTML = '<button data-recording="1"></button>';
  runs[0]?.("cut short");
  await expect.poll(() => state()).toBe("retry");

  // The owner is "u1", so this wish ends without a report, and the single entry below comes from
  // the next one.
  wish("u2");
  wish("u1");
  await expect.poll(() => progress).toEqual([{ owner: "u1", running: false, complete: false, paused: true }]);

  events.document.body.innerHTML = "";
  await expect.poll(() => runs).toHaveLength(2);
});

test("a return to the page starts a run only when the last one that got through is old", async () => {
  const { runs, state, time } = setUp();
  const comeBack = () => events.document.dispatchEvent(new Event("visibilitychange"));
  await expect.poll(() => state()).toBe("running");
  runs[0]?.("cut short");
  await expect.poll(() => state()).toBe("retry");
  // A run cut short doesn't count as got through, so the time of the last one is still minus
  // infinity and the return starts a run at once.
  comeBack();
  await expect.poll(() => runs).toHaveLength(2);

  runs[1]?.("without some files");
  await expect.poll(() => state()).toBe("retry");
  // This outcome counts although the state is "retry": 599,999 ms is too soon, and exactly 600,000
  // is enough.
  time.now += 599_999;
  comeBack();
  expect(state()).toBe("retry");
  time.now += 1;
  comeBack();
  expect(state()).toBe("scheduled");
});

test("a line that breaks off again and again starts no run each time it is back", async () => {
  const { runs, state, time } = setUp();
  const comeBack = () => events.dispatchEvent(new Event("quilba-online"));
  await expect.poll(() => state()).toBe("running");
  runs[0]?.("whole");
  await expect.poll(() => state()).toBe("ready");
  comeBack();
  expect(state()).toBe("ready");
  time.now += 60_000;
  comeBack();
  expect(state()).toBe("scheduled");
});

test("comes every ten minutes where something happens, else every half hour", async () => {
  // Must come before setUp, which registers the interval. Timeouts stay real, so the 20 ms delay
  // passes by itself.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const { runs, state } = setUp();
  /** How many turns go by until the next run, which then gets through. */
  async function countTurns(): Promise<number> {
    const before = runs.length;
    let turns = 0;
    for (; state() !== "scheduled"; turns += 1) vi.advanceTimersByTime(600_000);
    await expect.poll(() => runs).toHaveLength(before + 1);
    runs.at(-1)?.("whole");
    await expect.poll(() => state()).toBe("ready");
    return turns;
  }
  expect(await countTurns()).toBe(0);
  // After a whole run two turns are skipped, counting the rest from 2 to 0, and the third one
  // prepares.
  expect(await countTurns()).toBe(3);
  events.dispatchEvent(new Event("quilba-inbox-changed"));
  // The event sets the rest to 0, so the next turn prepares and restores it to 2.
  expect(await countTurns()).toBe(1);
  expect(await countTurns()).toBe(3);
  // This event doesn't bubble; the window hears it only because the schedule listens in the
  // capture phase.
  events.document.body.dispatchEvent(new Event("submit"));
  expect(await countTurns()).toBe(1);
});
