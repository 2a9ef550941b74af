import { expect, test } from "vitest";
import type { MissedCall } from "../calls/missed-call-state";
import { chatMessage } from "../chats/chat-testing";
import { elementOf } from "../kit/html";
import { callsOnPage } from "../thread/calls-on-page";
import { createPlainHistory } from "../thread/plain-history";
import { mergeMissedCallCards, missedCallCardHtml } from "./missed-call-card";

const call = (id: string, finished: number, more: Partial<MissedCall> = {}): MissedCall => ({
  id,
  peer: "boris",
  name: "Борис",
  mode: "audio",
  finished,
  ...more,
});
const message = (id: string, created: number) => chatMessage({ id, created });

test("the missed calls of this person stand between the messages by their time", () => {
  const messages = [message("a", 10), message("d", 20), message("waiting", 15)];
  const calls = [
    call("late", 30),
    call("same", 20),
    call("early", 5),
    call("late", 30),
    call("other", 12, { peer: "vera" }),
    call("<b>", 12),
    call("strange", 12, { mode: "smoke" as "audio" }),
    call("timeless", Number.NaN),
  ];
  const ids = mergeMissedCallCards(messages, calls, "boris").map(({ id }) => id);
  expect(ids).toEqual(["call:early", "a", "call:same", "d", "waiting", "call:late"]);
  expect(mergeMissedCallCards(messages, calls, null)).toEqual(messages);
});

test("a name is text on a card, whatever stands in it", () => {
  const [card] = mergeMissedCallCards([], [call("one", 1, { name: '"><img>', mode: "video" })], "boris");
  const article = elementOf(missedCallCardHtml(card as never));
  expect(article.querySelector("button")?.ariaLabel).toBe('Перезвонить: "><img>');
  expect(article.querySelector("img")).toBeNull();
  expect(article.textContent).toContain("Пропущенный видеозвонок");
});

const wish = { search: "", starredOnly: false };
const loaded = [message("a", 10), message("b", 20)];
const calls = [call("before", 5), call("within", 15), call("after", 25)];
const page = (atOldest: boolean, atNewest: boolean, previousCreated?: number) => ({
  messages: loaded,
  window: { atOldest, atNewest, previousCreated, beforeCursor: null, afterCursor: null },
});

test.each([
  ["the whole history", { page: page(true, true) }, ["before", "within", "after"]],
  ["the newest page", { page: page(false, true) }, ["within", "after"]],
  ["a page in the middle", { page: page(false, false) }, ["within"]],
  ["a page that follows a pause", { page: page(false, false, 4) }, ["before", "within"]],
  ["a page whose older neighbour ends with the call", { page: page(false, false, 5) }, ["within"]],
  ["the oldest page", { page: page(true, false) }, ["before", "within"]],
  ["nothing yet", { page: null }, []],
  ["starred messages", { page: page(true, true), starredOnly: true }, []],
  ["what a search has found so far", { page: null, search: "а", nextCursor: "more" }, ["within", "after"]],
])("%s has its own missed calls", (_, { nextCursor = null, ...shown }: Record<string, unknown>, expected) => {
  const plain = { ...createPlainHistory(wish), nextCursor: nextCursor as string | null };
  const thread = { ...wish, plainOnly: false, plain, page: null, loaded, ...shown };
  expect(callsOnPage(thread, calls).map(({ id }) => id)).toEqual(expected);
});
