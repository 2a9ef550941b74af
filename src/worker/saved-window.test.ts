/*
 * Runs `savedWindow` on a store in memory, whose 130 messages lie in three plain pages linked by
 * their `nextCursor`. The helper `open` builds a window request and boils the answer down to the
 * first and last id, both cursors and the time of the message before the window. The tests compare
 * these five values, or null where no window can be given.
 */
import { expect, test } from "vitest";
import { savedWindow } from "./saved-window";

/** m1 … m130, a message each millisecond, in the plain pages that the preparation has read. */
const messages = Array.from({ length: 130 }, (_, index) => ({ id: `m${index + 1}`, created: index + 1 }));
const cursor = (created: number) => JSON.stringify([created, `m${created}`]);
/**
 * The store looks a page up by this exact text, so the order of the fields counts.
 */
const plain = (before: string) =>
  `/api/thread?${new URLSearchParams({ ...(before && { before }), scope: "chat", target: "c1" })}`;
/**
 * Both ends are included: from 81 to 130 the slice starts at index 80 and gives 50 messages.
 */
const page = (from: number, to: number, nextCursor: string | null) => ({
  messages: messages.slice(from - 1, to),
  nextCursor,
  ttl: 0,
  cards: { polls: 3 },
  capabilities: { windowedHistory: 1 },
});
const whole: Record<string, unknown> = {
  [plain("")]: page(81, 130, "p2"),
  [plain("p2")]: page(31, 80, "p3"),
  [plain("p3")]: page(1, 30, null),
};

async function open(more: Record<string, string> = {}, { saved = whole, since = 0 } = {}) {
  const store = {
    listSnapshots: async (_: string, beginning: string) =>
      Object.keys(saved).filter((path) => path.startsWith(beginning)),
    loadSnapshots: async (_: string, paths: readonly string[]) => ({
      epoch: 1,
      records: paths.map((path) => (saved[path] ? { value: saved[path], saved: 20, etag: null } : null)),
    }),
  };
  const fields = new URLSearchParams({ scope: "chat", target: "c1", window: "1", ...more });
  const copy = await savedWindow(
    store,
    { owner: "u1", epoch: 1, url: new URL(`http://device/api/thread?${fields}`) },
    since,
  );
  if (!copy) return null;
  const { messages, window, cards } = copy.value as Record<string, unknown> & { messages: { id: string }[] };
  // without this field the screen would load no cards
  expect(cards).toEqual({ polls: 3 });
  const { beforeCursor, afterCursor, previousCreated } = window as Record<string, unknown>;
  return [messages[0]?.id, messages.at(-1)?.id, beforeCursor, afterCursor, previousCreated];
}

// Around m60, at index 59, the part is [34, 85]: m35 to m85, with m34 before it.
test.each([
  ["the newest", {}, ["m81", "m130", cursor(81), null, undefined]],
  ["an earlier one", { before: cursor(81) }, ["m31", "m80", cursor(31), cursor(80), 30]],
  ["the first", { before: cursor(31) }, ["m1", "m30", null, cursor(30), undefined]],
  ["a later one", { after: cursor(30) }, ["m31", "m80", cursor(31), cursor(80), 30]],
  ["one around a message", { around: "m60" }, ["m35", "m85", cursor(35), cursor(85), 34]],
  ["one around a message that is not there", { around: "m200" }, null],
])("the saved pages give %s", async (_, request, expected) => {
  expect(await open(request)).toEqual(expected);
});

// With the newest page alone, nothing older than m81 is known, so the answer is null and not an
// empty window. The copies are saved at 20, which is not newer than `since: 20`.
test("no history is made up, and a newer copy of the window itself stays", async () => {
  const saved = { [plain("")]: page(81, 130, "p2") };
  expect(await open({}, { saved })).toEqual(["m81", "m130", cursor(81), null, undefined]);
  expect(await open({ before: cursor(81) }, { saved })).toBeNull();
  expect(await open({}, { since: 20 })).toBeNull();
});
