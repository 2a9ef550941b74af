/*
 * Checks where the cards of missed calls land among messages, which calls are left out, and that a
 * name cannot turn into markup. The helpers `call` and `message` make records in which mainly the
 * id and the time matter.
 */
import { expect, test } from "vitest";
import type { MissedCall } from "../calls/missed-call-state";
import { chatMessage } from "../chats/chat-testing";
import { elementOf } from "../kit/html";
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
  // The times are out of order on purpose: "waiting" has to stay behind the later "d".
  const messages = [message("a", 10), message("d", 20), message("waiting", 15)];
  // "late" comes twice but gives one card. "other" belongs to another person, and the last three
  // fail by id, mode and time.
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
  // "call:same" and "d" share the time 20, so the ids decide, and "c" sorts before "d".
  expect(ids).toEqual(["call:early", "a", "call:same", "d", "waiting", "call:late"]);
  expect(mergeMissedCallCards(messages, calls, null)).toEqual(messages);
});

test("a name is text on a card, whatever stands in it", () => {
  // Without escaping, this name would close the attribute and add an image.
  const [card] = mergeMissedCallCards([], [call("one", 1, { name: '"><img>', mode: "video" })], "boris");
  const article = elementOf(missedCallCardHtml(card as never));
  expect(article.querySelector("button")?.ariaLabel).toBe(
    'Пропущенный видеозвонок. Нажмите, чтобы перезвонить: "><img>',
  );
  expect(article.querySelector("img")).toBeNull();
  expect(article.textContent).toContain("Пропущенный видеозвонок");
});
