/*
 * Checks which state a listing shows at a given time, and which rows of a saved list a reader may
 * see. Both tests pass now themselves, so the real time plays no part.
 */
import { expect, test } from "vitest";
import { listingStatus, visibleListingRows } from "./listing-rows";

const now = 1000;
const row = (id: string, more = {}) => ({ id, owner: "boris", status: "active", published_until: null, ...more });

test.each([
  ["active", null, "active"],
  ["active", now + 1, "active"],
  ["active", now, "expired"],
  ["closed", 1, "closed"],
] as const)("%s until %s is %s", (status, published_until, shown) => {
  expect(listingStatus({ status, published_until }, now)).toBe(shown);
});

test.each([
  [null, ["his"]],
  ["all", ["his", "hers", "hers ended"]],
  ["1", ["hers", "hers ended"]],
])("with mine=%s a copy shows %j", (mine, shown) => {
  // An end of 1 lies before now = 1000, so active rows with it show as expired.
  const ended = { published_until: 1 };
  const rows = [
    row("his"),
    row("his ended", ended),
    row("hers", { owner: "anna", status: "closed" }),
    row("hers ended", { owner: "anna", ...ended }),
  ];
  const visible = visibleListingRows(rows, { owner: "anna", mine, now }) as typeof rows;
  expect(visible.map(({ id }) => id)).toEqual(shown);
  // The computed state goes into a copy of the row; the saved list keeps its own.
  expect(rows[1]?.status).toBe("active");
  expect(visibleListingRows({ error: "Нет" }, { owner: "anna", mine, now })).toEqual({ error: "Нет" });
});
