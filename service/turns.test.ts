/*
 * Both tests check when answers begin rather than what they contain: the first counts rounds of
 * the event loop, the second lets one sender block it.
 */
import { expect, test } from "vitest";
import { inTurns, withRests } from "./turns";

test("requests that come together are answered in their order, with room for newcomers between them", async () => {
  let round = 0;
  let isOver = false;
  const countRounds = () => {
    round += 1;
    if (!isOver) setImmediate(countRounds);
  };
  setImmediate(countRounds);
  const answer = inTurns((request: Request) => Response.json([new URL(request.url).pathname, round]));
  const ask = async (path: string) => (await answer(new Request(`http://app${path}`))).json();
  const answers = (await Promise.all(["/a", "/b", "/c", "/d"].map(ask))) as [string, number][];
  isOver = true;
  expect(answers.map(([path]) => path)).toEqual(["/a", "/b", "/c", "/d"]);
  // Four different round numbers mean that no two answers began in the same round.
  expect(new Set(answers.map(([, at]) => at)).size).toBe(4);
});

test("who asks for much that takes long leaves room for others in between", async () => {
  const ended: string[] = [];
  const answer = withRests(
    async (sender: string) => {
      const start = performance.now();
      // Holds the whole thread for 150 ms without awaiting, as a long search would; the other
      // sender needs twenty rounds of the loop instead.
      while (sender === "busy" && performance.now() < start + 150);
      for (let round = 0; sender !== "busy" && round < 20; round += 1) await new Promise((done) => setImmediate(done));
      ended.push(sender);
    },
    (sender) => sender,
  );
  await Promise.all(["busy", "busy", "busy", "busy", "busy", "busy", "other"].map(answer));
  expect(ended).toHaveLength(7);
  // The first busy answer uses 150 of the 200 free ms, so the second follows at once. Then 600 -
  // 200 - 300 leaves a rest of 100 ms, in which the other sender can finish, usually third.
  expect(ended.indexOf("other")).toBeLessThan(4);
});
