/*
 * Checks that old answers make room for new ones.
 */
import { expect, test } from "vitest";
import { createAnswerDifferences } from "./answer-differences";

test.each([
  ["short", 0],
  ["long", 100],
])("%s answers are forgotten when they take too much memory, the oldest first", (_, length) => {
  // A short answer counts 250, so 400 fit. A long one adds 100 digests of 9 and counts 1150, so 86
  // fit.
  const compare = createAnswerDifferences(100_000);
  const answerTo = (count: number) => ({ count, messages: Array.from({ length }, (__, id) => ({ id })) });
  for (let count = 0; count < 1000; count += 1) compare(answerTo(count), `"${count}"`, undefined);
  expect(compare(answerTo(1000), '"1000"', '"999"')).not.toBeNull();
  expect(compare(answerTo(1001), '"1001"', '"0"')).toBeNull();
});
