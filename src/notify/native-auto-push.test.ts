/*
 * Drives the automatic registration with a pretend phone whose account, visibility, opt-out and
 * busy flag are plain fields. The timer is a stored callback that passTime fires, so the tests
 * don't sit through the real delays. The first tests look at the delays and at which failures are
 * repeated, the later ones at runs that may not begin or may not go on.
 */
import { expect, test } from "vitest";
import { type AutoConnectOptions, createNativePushAutoConnect } from "./native-auto-push";
import type { NativePushResult } from "./native-push-registration";
import { nativePushTokenError } from "./native-push-token-error";

const registered: NativePushResult = { enabled: true, registered: true };

/** A phone with a clock that the test moves. Each try takes the next of `outcomes`, and the last one repeats. */
function setUp(outcomes: (NativePushResult | Error)[], options: Partial<AutoConnectOptions> = {}) {
  const phone = { owner: "anna", isVisible: true, isOptedOut: false, isBusy: false };
  const waits: number[] = [];
  const results: unknown[] = [];
  let timer: (() => void) | null = null;
  let connects = 0;
  const auto = createNativePushAutoConnect({
    readOwner: async () => phone.owner,
    readOptOut: () => phone.isOptedOut,
    async connect() {
      connects += 1;
      // An outcome is removed only while another is left, so the last one answers each later try.
      const outcome = outcomes.length > 1 ? outcomes.shift() : outcomes[0];
      if (!outcome || outcome instanceof Error) throw outcome;
      return outcome;
    },
    isAllowed: () => true,
    isVisible: () => phone.isVisible,
    isBusy: () => phone.isBusy,
    // Writes the field that isBusy reads, so the mark of a run and that of an action by hand are
    // one and the same.
    setBusy: (isBusy) => Object.assign(phone, { isBusy }),
    onResult: (result) => results.push(result),
    schedule(run, delay) {
      waits.push(delay / 1000);
      timer = run;
      return waits.length;
    },
    cancel: () => {
      timer = null;
    },
    ...options,
  });
  /** Moves the clock to the next try; answers whether there is one. */
  async function passTime(): Promise<boolean> {
    const run = timer;
    // Forgotten before it runs, so that a retry scheduled by this run isn't wiped out.
    timer = null;
    run?.();
    // Gives the promises of the run time to settle, so a following retry is already scheduled when
    // the test goes on.
    await new Promise((done) => setTimeout(done));
    return run !== null;
  }
  return { phone, waits, results, auto, passTime, count: () => connects };
}

test("it tries again ever more rarely, and from the beginning once the page is back", async () => {
  const { auto, waits, passTime } = setUp([new Error("no"), { enabled: false }, new Error("no")]);
  await auto.run();
  for (let tries = 0; tries < 6; tries += 1) await passTime();
  // The first run and six passes of time make seven tries. The second fails without an error, by
  // an answer that lacks registered, and still counts. After the fifth delay the last one repeats.
  expect(waits).toEqual([5, 15, 45, 120, 300, 300, 300]);
  await auto.resume();
  expect(waits.at(-1)).toBe(5);
});

const refusal = (status: number) => Object.assign(new Error("no"), { status });
for (const [name, outcome, isRepeated, report] of [
  ["registered", registered, false, registered],
  ["signed out", refusal(401), false, { reason: "signin" }],
  ["refused", refusal(403), false, { reason: "denied" }],
  [
    "a fault of the app",
    nativePushTokenError("firebase-auth-error"),
    false,
    { reason: "device-token", detail: "firebase-auth-error" },
  ],
  ["Google is away", nativePushTokenError("service-unavailable"), true, { reason: "device-token" }],
  ["offline", refusal(503), true, { reason: "connection" }],
] as const) {
  test(`${name}: ${isRepeated ? "another try follows" : "that is the last word"}`, async () => {
    const { auto, results, passTime, phone } = setUp([outcome]);
    await auto.run();
    expect(results).toEqual([expect.objectContaining(report)]);
    expect(phone.isBusy).toBe(false);
    // A repeated failure has left a timer behind, and a final one hasn't, so this shows what the
    // retry flag has led to.
    expect(await passTime()).toBe(isRepeated);
  });
}

test("what was switched off, is hidden or done by hand isn't begun", async () => {
  for (const change of [{ isOptedOut: true }, { isVisible: false }, { isBusy: true }, { owner: "" }]) {
    const { auto, phone, count, results, waits } = setUp([registered]);
    Object.assign(phone, change);
    // A hidden or busy phone is skipped at once, the opt-out and the empty account only after the
    // owner was read. The answer is the same.
    expect(await auto.run()).toEqual({ skipped: true });
    expect([count(), results, waits]).toEqual([0, [], []]);
  }
});

test("a page that comes back during a run brings exactly one more, and the old one may go no further", async () => {
  const answers: boolean[] = [];
  let go = () => {};
  const gate = new Promise<void>((open) => {
    go = open;
  });
  const { auto, results, phone } = setUp([], {
    async connect({ owner, canSubscribe }) {
      await gate;
      answers.push(await canSubscribe({ owner }));
      return registered;
    },
  });
  const first = auto.run();
  // The busy mark is set just before connect, so the run is past its own checks when the page
  // comes back.
  await expect.poll(() => phone.isBusy).toBe(true);
  expect(await Promise.all([auto.resume(), auto.resume()])).toEqual([{ queued: true }, { queued: true }]);
  go();
  await first;
  await expect.poll(() => results).toHaveLength(1);
  // The old run is told no because resume has raised the generation. It also reports nothing,
  // although its connect succeeded, which leaves one result.
  expect(answers).toEqual([false, true]);
});

test("neither another account nor a switch to off is overtaken by a run", async () => {
  for (const change of [{ owner: "boris" }, { isOptedOut: true }, { isVisible: false }]) {
    const { auto, phone } = setUp([], {
      async connect({ owner, canSubscribe }) {
        // The change comes after the run's own checks, so only canSubscribe can notice it.
        Object.assign(phone, change);
        expect(await canSubscribe({ owner })).toBe(false);
        return registered;
      },
    });
    await auto.run();
  }
  // Counts the check inside each of the three connects, so a run that never gets there fails the
  // test.
  expect.assertions(3);
});
