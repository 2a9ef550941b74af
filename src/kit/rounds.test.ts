/*
 * Checks that calls made during a run share one later run, and that none is lost when a run fails,
 * is ending or calls again itself. In the first two tests a run parks its resolver in `ends`, and
 * `begun(n)` waits for the n-th run and returns the function that ends it. The others use runs
 * that end by themselves.
 */
import { expect, test } from "vitest";
import { createRounds } from "./rounds";

/** Runs that end when the test says so. */
function createRuns() {
  const ends: ((result: number | Error) => void)[] = [];
  const rounds = createRounds<number>(async (sum = 0) => {
    const result = await new Promise<number | Error>((end) => ends.push(end));
    if (result instanceof Error) throw result;
    return sum + result;
  });
  const begun = async (count: number) => {
    await expect.poll(() => ends.length).toBe(count);
    return (result: number | Error) => ends[count - 1]?.(result);
  };
  return { rounds, begun, ends };
}

test("calls during a run share one more run, and everybody gets the sum", async () => {
  const { rounds, begun, ends } = createRuns();
  const first = rounds();
  const end = await begun(1);
  const late = [rounds(), rounds(), rounds()];
  end(3);
  (await begun(2))(4);
  // The second run gets 3 from the first and adds 4; the first caller waits for it too.
  expect(await Promise.all([first, ...late])).toEqual([7, 7, 7, 7]);
  expect(ends).toHaveLength(2);
});

test("a wish outlives the failure of the run that it came in", async () => {
  const { rounds, begun } = createRuns();
  const first = rounds();
  const fail = await begun(1);
  const late = rounds();
  fail(new Error("нет связи"));
  (await begun(2))(1);
  // The failed run passes nothing on, so the sum starts at 0 and both callers get 0 + 1.
  expect(await Promise.all([first, late])).toEqual([1, 1]);

  const alone = rounds();
  (await begun(3))(new Error("нет связи"));
  await expect(alone).rejects.toThrow("нет связи");
  const next = rounds();
  (await begun(4))(1);
  expect(await next).toBe(1);
});

test("a wish that comes while the last run ends is not lost", async () => {
  let runs = 0;
  const rounds = createRounds(async () => {
    runs += 1;
  });
  // each call lands a little later in the end of the run before it
  for (let steps = 0; steps < 12; steps += 1) {
    const before = rounds();
    for (let step = 0; step < steps; step += 1) await null;
    // Read right before the call, so a higher count proves that a run began after it.
    const seen = runs;
    await rounds();
    expect(runs).toBeGreaterThan(seen);
    await before;
  }
});

test("a run that calls for another one at once does not run beside itself", async () => {
  let running = 0;
  let calls = 0;
  const rounds: () => Promise<void> = createRounds(async () => {
    running += 1;
    expect(running).toBe(1);
    calls += 1;
    // Awaiting this would hang: the shared promise settles only after this run has ended.
    if (calls === 1) void rounds();
    await null;
    running -= 1;
  });
  await rounds();
  expect(calls).toBe(2);
});
