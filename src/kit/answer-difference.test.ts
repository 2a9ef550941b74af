/*
 * Rebuilds the five rows "abcde" from a difference and checks the new order together with the rows
 * reported as fresh and stale, each list written as a string of ids.
 */
import { expect, test } from "vitest";
import { applyDifference, changesSince } from "./answer-difference";

const list = (ids: string) => [...ids].map((id) => ({ id }));
const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id).join("");

test.each([
  ["news of a row far below", [{ id: "D" }, [0, 3], [4, 1]], "Dabce", "D", "d"],
  ["rows that have changed places", [[3, 2], [0, 2], { id: "C" }], "deabC", "C", "c"],
  ["rows that are gone at both ends", [[1, 3]], "bcd", "", "ae"],
  ["a list that is empty now", [], "", "", "abcde"],
])("tells what has changed: %s", (_, rows, after, fresh, stale) => {
  const old = list("abcde");
  const next = applyDifference(old, { rows }) as typeof old;
  // The lookup goes by identity, so both lists must be the very arrays from above. In the first
  // case the runs keep indexes 0 to 2 and 4, which leaves "d" at index 3 as stale.
  const news = changesSince(old, next);
  expect([next, news.fresh, news.stale].map(idsOf)).toEqual([after, fresh, stale]);
  // lists that didn't come from one another are new as a whole
  expect(changesSince(old, list("abcde"))).toEqual({ fresh: old, stale: old });
});
