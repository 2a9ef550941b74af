/*
 * Checks that the end of a call is repeated until the service has heard it, and that it can be
 * replaced or taken back meanwhile. `openEnds` gives `createCallEnds` an api whose answer a test
 * can change at any moment, and records what was sent and which calls were reported as heard. A
 * fake clock lets minutes of repeats pass at once; only the last test, about two windows, returns
 * to real time.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Api } from "../app/app";
import { type CallEnd, createCallEnds } from "./call-ends";

const refusal = (status: number) => Object.assign(new Error(`refused ${status}`), { status });
const end: CallEnd = { id: "c1", owner: "me", action: "end" };

/** A line that is down until it gets other answers. */
function openEnds() {
  // Kept in an object because `api` reads `answer` anew at each call, so a test can change it
  // while `tell` is still repeating.
  const line = { answer: async (): Promise<unknown> => Promise.reject(new Error("no connection")) };
  const sent: string[] = [];
  const heard: string[] = [];
  const api: Api = async (_path, body) => {
    const { action, id } = body as CallEnd;
    // Recorded before the answer, so attempts that fail count too.
    sent.push(`${action} ${id}`);
    return line.answer();
  };
  const ends = createCallEnds({ api, onHeard: (id) => heard.push(id) });
  return { ends, line, sent, heard };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const isHeard: [string, () => Promise<unknown>][] = [
  ["an answer", async () => ({ ok: true })],
  ["a refusal", async () => Promise.reject(refusal(409))],
];
test.each(isHeard)("the end of a call is told until there is %s, and then no more", async (_, answer) => {
  const { ends, line, sent, heard } = openEnds();
  void ends.tell(end);
  expect(sent).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(10_000);
  line.answer = async () => Promise.reject(refusal(503));
  await vi.advanceTimersByTimeAsync(49_000);
  // The pauses grow by a second up to five: attempts at 0, 1, 3, 6, 10 and 15 s, then every 5 s,
  // make 14 by second 59. A 503 is repeated just like a dead line.
  expect(sent.length).toBeGreaterThan(10);
  expect(sent.length).toBeLessThanOrEqual(15);
  expect(heard).toEqual([]);
  line.answer = answer;
  await vi.advanceTimersByTimeAsync(5000);
  const count = sent.length;
  await vi.advanceTimersByTimeAsync(300_000);
  expect([heard, sent.length]).toEqual([["c1"], count]);
  expect(ends.isOver("c1")).toBe(true);
});

test("after two minutes the service has ended the call by itself", async () => {
  const { ends, sent, heard } = openEnds();
  void ends.tell(end);
  await vi.advanceTimersByTimeAsync(125_000);
  const count = sent.length;
  await vi.advanceTimersByTimeAsync(60_000);
  // The loop has given up and dropped its entry without `onHeard`, as no answer ever came.
  expect([heard, sent.length]).toEqual([[], count]);
});

test("who answers after all isn't declined any more, not even by a word that is on its way", async () => {
  const { ends, line, sent, heard } = openEnds();
  void ends.tell({ ...end, action: "reject" });
  await vi.advanceTimersByTimeAsync(500);
  let refuse = () => {};
  // The second attempt, at one second, hangs until `refuse` is called; before that attempt
  // `refuse` does nothing.
  line.answer = () => new Promise((_, reject) => (refuse = () => reject(refusal(409))));
  await vi.advanceTimersByTimeAsync(500);
  ends.takeBack("c1");
  refuse();
  await vi.advanceTimersByTimeAsync(60_000);
  // The 409 ends the repeating, but `takeBack` has already removed the entry, so `onHeard` isn't
  // called.
  expect([sent, heard, ends.isOver("c1")]).toEqual([["reject c1", "reject c1"], [], false]);
});

test("a page that goes says it once more, and what is said last holds", async () => {
  const { ends, sent } = openEnds();
  void ends.tell({ ...end, action: "reject" });
  await vi.advanceTimersByTimeAsync(0);
  void ends.tell(end);
  // The loop is in its pause: the second `tell` only replaces the entry that is sent next.
  expect(sent).toEqual(["reject c1"]);
  void ends.tellNow();
  expect(sent).toEqual(["reject c1", "end c1"]);
});

test("a window knows whether another one of this browser has a call of the same account", async () => {
  vi.useRealTimers();
  // Each instance makes its own window id, so two of them in one page count as two windows.
  const [one, other] = [openEnds().ends, openEnds().ends];
  one.hold("me");
  other.hold("vera");
  const letGo = other.hold("me");
  await expect.poll(() => one.isAlone("me")).toBe(false);
  letGo();
  await expect.poll(() => one.isAlone("me")).toBe(true);
  expect(await other.isAlone("me")).toBe(false);
});
