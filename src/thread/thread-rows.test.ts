/*
 * Checks which missed calls `callsOnPage` assigns to the shown part of a history. The loaded
 * messages were created at 10 and 20, and the calls finished at 5, 15 and 25, so one call lies on
 * each side of the messages and one between them.
 */
import { expect, test } from "vitest";
import type { MissedCall } from "../calls/missed-call-state";
import { chatMessage } from "../chats/chat-testing";
import type { ThreadWindow } from "../model/chat-records";
import { createPlainHistory, everything } from "./shown-history";
import { callsOnPage } from "./thread-rows";

const loaded = [chatMessage({ id: "a", created: 10 }), chatMessage({ id: "b", created: 20 })];
const call = (id: string, finished: number): MissedCall => ({
  id,
  peer: "boris",
  name: "Борис",
  mode: "audio",
  finished,
});
const calls = [call("before", 5), call("within", 15), call("after", 25)];
/**
 * Without `previousCreated` the lower limit falls back to just before the first loaded message, 10
 * - 1 = 9, which shuts out the call at 5.
 */
const page = (atOldest: boolean, atNewest: boolean, previousCreated?: number): ThreadWindow => ({
  atOldest,
  atNewest,
  previousCreated,
  beforeCursor: null,
  afterCursor: null,
});

// The lower limit is exclusive: after a message at 4 the call at 5 belongs to this page, after one
// at 5 it doesn't.
test.each([
  ["the whole history", { window: page(true, true) }, ["before", "within", "after"]],
  ["the newest page", { window: page(false, true) }, ["within", "after"]],
  ["a page in the middle", { window: page(false, false) }, ["within"]],
  ["a page that follows a pause", { window: page(false, false, 4) }, ["before", "within"]],
  ["a page whose older neighbour ends with the call", { window: page(false, false, 5) }, ["within"]],
  ["the oldest page", { window: page(true, false) }, ["before", "within"]],
  ["nothing yet", { window: null }, []],
  ["starred messages", { window: page(true, true), starredOnly: true }, []],
  ["what a search has found so far", { window: null, search: "а", nextCursor: "more" }, ["within", "after"]],
])("%s has its own missed calls", (_, { window, nextCursor = null, ...sought }: Record<string, unknown>, expected) => {
  // `nextCursor` was split off because it belongs to the plain history; the other fields override
  // the wish.
  const wish = { ...everything, ...sought };
  const plain = { ...createPlainHistory(wish), nextCursor: nextCursor as string | null };
  const shown = { wish, plainOnly: false, plain, window: window as ThreadWindow | null, loaded };
  expect(callsOnPage(shown, calls).map(({ id }) => id)).toEqual(expected);
});
