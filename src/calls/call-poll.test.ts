/*
 * Drives the call poll with fake timers and a core that holds just the members a test needs. Each
 * test steers `readSignal` and `getJob`, lets time pass and then looks at when the service was
 * asked or whether the call was finished.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { CallConfig } from "../model/call-records";
import type { CallCore } from "./call-core";
import type { CallJob } from "./call-job";
import { createCallPoll } from "./call-poll";
import type { IncomingCall } from "./incoming-call";

afterEach(() => vi.useRealTimers());

/**
 * Enabled settings of the same owner don't go stale, so no test has to provide `core.settings`.
 */
const settings = { config: { enabled: true } as CallConfig, owner: "anna", readAt: 0 };

/** Begins to ask for the calls of Anna. `core`: what differs from a page in which nothing happens. */
function startPoll(core: object, now?: () => number) {
  const quiet = { getOwner: () => "anna", getJob: () => null, ring: { stop() {} }, phase() {}, notice() {} };
  const poll = createCallPoll({
    core: { ...quiet, ...core } as unknown as CallCore,
    calls: {} as IncomingCall,
    getSettings: () => settings,
    now,
  });
  poll.start();
  return poll;
}

test("a phone that sets its clock back goes on asking who calls", async () => {
  vi.useFakeTimers({ now: 7_200_000 });
  const readSignal = vi.fn(async () => ({ items: [] }));
  const poll = startPoll({ readSignal });
  await vi.advanceTimersByTimeAsync(4000);
  // The date goes back while the last pass was at 7,204,000. Measured by the date, the next would
  // be due in 3,606,000 ms; the default clock doesn't follow the date, so passes come 2000 and
  // 4000 ms later.
  vi.setSystemTime(3_600_000);
  readSignal.mockClear();
  await vi.advanceTimersByTimeAsync(4000);
  poll.stop();
  expect(readSignal).toHaveBeenCalledTimes(2);
});

test("who is being called is asked for twice a second, also when a beat was late", async () => {
  vi.useFakeTimers({ now: 0 });
  const job = { id: "call", owner: "anna", outgoing: true, answer: false } as CallJob;
  const askedAt: number[] = [];
  async function readSignal() {
    askedAt.push(Date.now());
    return { items: [{ id: "call", status: "ringing" }] };
  }
  let lateMs = 3;
  const poll = startPoll({ getJob: () => job, readSignal }, () => Date.now() + lateMs);
  // `start` has already noted its first pass at 3. The tick at 500 is therefore 3 ms early and
  // sets a short timer for 503; without it the next pass would wait for the tick at 750.
  lateMs = 0;
  await vi.advanceTimersByTimeAsync(1600);
  poll.stop();
  expect(askedAt).toEqual([0, 503, 1003, 1503]);
});

test("an answer without a list ends no talk, one in which the call has ended does", async () => {
  vi.useFakeTimers({ now: 0 });
  const job = { id: "call", owner: "anna", outgoing: true, answer: false } as CallJob;
  const finish = vi.fn();
  let answer: unknown = { items: [{ id: "call", status: "active" }] };
  const readSignal = async () => answer;
  const poll = startPoll({ getJob: () => job, readSignal, finish });
  // The loop assigns the outer `answer`, which `readSignal` reads at each call. A reply without a
  // list must count as a failed request, not as a list from which the call is gone.
  for (answer of [{}, null, { items: null }]) {
    await vi.advanceTimersByTimeAsync(2000);
    expect(finish).not.toHaveBeenCalled();
  }
  answer = { items: [{ id: "call", status: "ended" }] };
  await vi.advanceTimersByTimeAsync(2000);
  poll.stop();
  // This mock leaves the job in place, so later passes may finish it again; the count isn't
  // checked.
  expect(finish).toHaveBeenCalled();
});

test.each<[string, Partial<CallJob>, boolean]>([
  ["is left to the other devices while nobody has decided", {}, false],
  ["is ended for everybody when it was declined", { declined: true }, true],
  ["is ended for everybody when it was made here", { outgoing: true }, true],
])("without the service for 15 s a call %s", async (_, more, isTold) => {
  vi.useFakeTimers({ now: 0 });
  let job: CallJob | null = { id: "call", owner: "anna", answer: false, ...more } as CallJob;
  // Clearing the job as a real end would keeps the remaining passes, up to 20 s, from finishing it
  // twice.
  const finish = vi.fn(async () => {
    job = null;
  });
  const readSignal = async () => Promise.reject(new Error("no connection"));
  const poll = startPoll({ getJob: () => job, readSignal, finish });
  await vi.advanceTimersByTimeAsync(20_000);
  poll.stop();
  expect(finish).toHaveBeenCalledExactlyOnceWith(isTold);
});
