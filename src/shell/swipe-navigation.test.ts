/*
 * Tests the decision about a swipe without any touch events. The rows of the table change one base
 * swipe slightly, often to either side of a limit.
 */
import { expect, test } from "vitest";
import { swipeDestination } from "./swipe-navigation";

/**
 * This swipe passes by itself: 100 px sideways is more than 1.8 × 20 = 36.
 */
const left = { dx: -100, dy: 20, elapsed: 300, route: "chats", chatOpen: false };

// For the slope, 1.8 × 50 = 90 still passes at 90 px, while 1.8 × 60 = 108 fails at 100 px.
for (const [name, change, expected] of [
  ["left on the first tab", {}, "stories"],
  ["right on the first tab", { dx: 100 }, null],
  ["left on the last tab", { route: "more" }, null],
  ["right on the last tab", { route: "more", dx: 100 }, "calls"],
  ["a tab outside the row", { route: "groups" }, null],
  ["just far enough", { dx: -70, dy: 0 }, "stories"],
  ["too short", { dx: -69, dy: 0 }, null],
  ["just in time", { elapsed: 700 }, "stories"],
  ["too slow", { elapsed: 701 }, null],
  ["just flat enough", { dx: -90, dy: 50 }, "stories"],
  ["too steep", { dx: -100, dy: 60 }, null],
  ["an open conversation", { chatOpen: true }, null],
  ["blocked", { blocked: true }, null],
] as const) {
  test(name, () => expect(swipeDestination({ ...left, ...change })).toBe(expected));
}

test("tabs that are not there are passed over", () => {
  expect(swipeDestination(left, ["chats", "more"])).toBe("more");
});
