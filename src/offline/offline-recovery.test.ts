/*
 * Drives the recovery probe with a clock moved by hand, so that 5 s pauses pass without waiting.
 * `setUp` joins this clock to a small page object, whose `offline` and `visible` the probe reads,
 * and counts requests and reports of a reachable server. A test starts the probe, moves the clock,
 * then compares the counts and the timers still pending.
 */
import { expect, test } from "vitest";
import { createOfflineRecovery } from "./offline-recovery";

/** A clock that moves only when the test says so. */
function createClock() {
  let now = 0;
  let next = 1;
  const timers = new Map<number, { at: number; work: () => void }>();
  return {
    pending: () => timers.size,
    setTimer(work: () => void, ms: number) {
      timers.set(next, { at: now + ms, work });
      return next++;
    },
    clearTimer: (timer: number) => void timers.delete(timer),
    // Jumps to the new time first, then runs what is due. A timer set by such work counts from the
    // end of the jump, so a test must stop at each moment that matters.
    async move(ms: number) {
      now += ms;
      for (const [timer, { at, work }] of timers) {
        if (at > now || !timers.delete(timer)) continue;
        work();
      }
      // lets the answers that have arrived be handled
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

function setUp(answer: () => Promise<Response>) {
  const clock = createClock();
  const page = { offline: true, visible: true, asked: 0, reached: 0 };
  const probe = createOfflineRecovery({
    fetcher: (_, options) => {
      page.asked += 1;
      expect(new Headers(options?.headers).get("x-quilba-connectivity-probe")).toBe("1");
      return answer();
    },
    isOffline: () => page.offline,
    canCheck: () => page.visible,
    onReachable() {
      page.reached += 1;
      page.offline = false;
    },
    ...clock,
  });
  return { clock, page, probe };
}

const silence = () => new Promise<Response>(() => {});

test("asks 5 s after the start, gives up after 4 s, and asks again 5 s later", async () => {
  const { clock, page, probe } = setUp(silence);
  probe.start();
  probe.start();
  await clock.move(4999);
  expect(page.asked).toBe(0);
  await clock.move(1);
  expect(page.asked).toBe(1);
  await clock.move(4000);
  // The deadline at 9000 ms ends the first request and sets the next check for 14,000 ms; this
  // move reaches only 13,999.
  await clock.move(4999);
  expect(page.asked).toBe(1);
  await clock.move(1);
  expect(page.asked).toBe(2);
});

for (const [name, response, reached] of [
  ["a signed-out answer", () => new Response(null, { status: 401 }), 1],
  ["a failing server", () => new Response(null, { status: 503 }), 0],
  ["a copy from the device", () => new Response("{}", { headers: { "x-quilba-offline": "1" } }), 0],
] as const) {
  test(`${name} proves the server reachable: ${reached === 1}`, async () => {
    const { clock, page, probe } = setUp(async () => response());
    probe.start();
    await clock.move(5000);
    expect(page.reached).toBe(reached);
    // A reachable server makes `offline` false, which ends the loop; otherwise the timer of the
    // next check is left.
    expect(clock.pending()).toBe(reached ? 0 : 1);
  });
}

test("an answer that comes after the stop counts for nothing, also when the probe has started again", async () => {
  let answer = (_: Response) => {};
  const { clock, page, probe } = setUp(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  probe.start();
  await clock.move(5000);
  probe.stop();
  probe.start();
  // The stop has already rejected the race, so this answer is late. The ending check then sets the
  // timer that the second start couldn't set while the request was open.
  answer(new Response("{}"));
  await clock.move(0);
  expect(page.reached).toBe(0);
  expect(clock.pending()).toBe(1);

  page.visible = false;
  await clock.move(5000);
  expect([page.asked, clock.pending()]).toEqual([1, 0]);
});
