/*
 * Runs the watch against scripted answers and a clock that moves only when the watch pauses, so
 * long polling ends at once and the times are exact. Questions, callbacks and error texts go into
 * one log, and the tests compare its order or its end with what the watch should do.
 */
import { expect, test } from "vitest";
import { AuthRequestError } from "./auth-request";
import { callTimeUp, createCallCheckWatch } from "./call-check-watch";

/** A watch that gets these answers one after the other; the last one repeats. Every pause moves the clock. */
function watchOver(answers: (object | Error)[], { withStep = true } = {}) {
  const log: string[] = [];
  let time = 0;
  const watch = createCallCheckWatch({
    async check() {
      log.push(`ask ${time}`);
      const answer = answers.length > 1 ? answers.shift() : answers[0];
      if (answer instanceof Error) throw answer;
      return answer;
    },
    onConfirmed: () => void log.push("confirmed"),
    onStep: withStep ? () => void log.push("step") : undefined,
    onError: (error) => log.push((error as Error).message),
    now: () => time,
    async wait(ms) {
      time += ms;
    },
  });
  return { watch, log, now: () => time };
}

test.each([
  ["a call that comes", [{ pending: true }, { ok: true }], ["ask 0", "ask 3000", "confirmed"]],
  ["an account that needs more", [{ pinRequired: true, ok: true }], ["ask 0", "step"]],
  ["a refusal", [new AuthRequestError("Код истёк", 400)], ["ask 0", "Код истёк"]],
  ["nothing that is known", [{}], ["ask 0", "Сервис не подтвердил звонок"]],
  [
    "trouble that passes",
    [new AuthRequestError("Сбой", 503), new AuthRequestError("Позже", 429), new Error("Нет связи"), { ok: true }],
    ["ask 0", "Сбой", "ask 3000", "Позже", "ask 6000", "Нет связи", "ask 9000", "confirmed"],
  ],
])("%s", async (_, answers, expected) => {
  // Copied, because `check` takes answers out of its list with `shift`.
  const { watch, log } = watchOver([...answers]);
  // Only a confirmed call gives true. An answer that leads to a step ends the watch too, but with
  // false.
  expect(await watch.start("c")).toBe(expected.at(-1) === "confirmed");
  expect(log).toEqual(expected);
});

test("a PIN without a step for it", async () => {
  const { watch, log } = watchOver([{ pinRequired: true }], { withStep: false });
  await watch.start("c");
  expect(log.at(-1)).toBe("Нужен дополнительный PIN");
});

test("the watch ends with the code window", async () => {
  const { watch, log, now } = watchOver([{ pending: true }]);
  // At 6000 there are 1000 ms left, so the last pause is cut from 3000 to 1000. At 7000 nothing is
  // left, and the time-up text comes instead of a fourth question.
  expect(await watch.start("c", { remainingMs: () => 7_000 - now() })).toBe(false);
  expect(log).toEqual(["ask 0", "ask 3000", "ask 6000", callTimeUp]);
});

test("a stopped watch says nothing more", async () => {
  const { watch, log } = watchOver([{ ok: true }]);
  const ended = watch.start("c");
  // `start` has already asked by now, as it runs without a break up to its first `await`. The
  // answer `ok` then meets an ended watch and must not confirm.
  watch.stop();
  expect(await ended).toBe(false);
  expect(log).toEqual(["ask 0"]);
});
