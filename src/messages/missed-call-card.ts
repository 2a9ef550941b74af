/*
 * Turns missed calls into cards, places them among the messages of a conversation and draws them.
 * `mergeMissedCallCards` filters, removes duplicates, sorts and merges. The prefix on a card's id
 * separates it from message ids, and `visibleMissedCallIds` relies on it to pick out the cards in
 * view and then removes it to return the ids of the calls.
 */
import type { MissedCall } from "../calls/missed-call-state";
import { seenRows, type ThreadSight } from "../chats/thread-read-visibility";
import { date } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import type { CallMode } from "../model/call-records";

/** A missed call among the messages. */
export interface MissedCallCard {
  kind: "missed-call";
  id: string;
  callId: string;
  peer: string;
  name: string;
  mode: CallMode;
  created: number;
  body: string;
}

const most = 100;
const prefix = "call:";

/**
 * Tests at run time what the type already promises, so a malformed record is left out instead of
 * becoming a card.
 */
const isSound = ({ id, mode, finished }: MissedCall): boolean =>
  typeof id === "string" &&
  /^[\w-]{1,100}$/.test(id) &&
  (mode === "audio" || mode === "video") &&
  Number.isSafeInteger(finished);

const cardOf = ({ id, peer, name, mode, finished }: MissedCall): MissedCallCard => ({
  kind: "missed-call",
  id: prefix + id,
  callId: id,
  peer,
  name: name || "Собеседник",
  mode,
  created: finished,
  body: mode === "video" ? "Пропущенный видеозвонок" : "Пропущенный аудиозвонок",
});

type Row = Pick<MissedCallCard, "id" | "created">;

/**
 * At equal times the ids are compared as strings, which gives a fixed order.
 */
const isBefore = (one: Row, other: Row): boolean =>
  one.created < other.created || (one.created === other.created && one.id < other.id);

/** Puts the missed calls of this person between the messages, which keep their order. */
export function mergeMissedCallCards<Message extends Row>(
  messages: readonly Message[],
  items: readonly MissedCall[],
  peer: string | null,
): (Message | MissedCallCard)[] {
  // The cut comes before the filter, so calls of other people also count towards the 100.
  const own = items.slice(0, most).filter((item) => item.peer === peer && isSound(item));
  // Of several calls with one id, the last record wins.
  const cards = [...new Map(own.map((item) => [item.id, cardOf(item)])).values()];
  cards.sort((one, other) => (isBefore(one, other) ? -1 : 1));
  const rows: (Message | MissedCallCard)[] = [];
  let next = 0;
  for (const message of messages) {
    // Each card goes before the first message that is later than it. With messages at 10, 20 and
    // 15, a card at 17 stands before the 20. `next` only grows, so no card is placed twice.
    for (let card = cards[next]; card && isBefore(card, message); card = cards[next]) {
      rows.push(card);
      next += 1;
    }
    rows.push(message);
  }
  // Cards later than all the messages, or all cards if there are no messages.
  return [...rows, ...cards.slice(next)];
}

/**
 * The article carries the prefixed id of the row, the button the plain id of the call.
 */
export const missedCallCardHtml = ({ id, callId, name, body, created }: MissedCallCard): Markup =>
  html`<article class="bubble missed-call-card" data-message-id="${id}"><button type="button" data-missed-call="${callId}" aria-label="${body}. Нажмите, чтобы перезвонить: ${name}"><span aria-hidden="true">↙☎</span><b>${body}</b> <span>Нажмите, чтобы перезвонить</span></button><footer>${date(created)}</footer></article>`;

/** The calls whose cards can be seen whole. */
export const visibleMissedCallIds = (sight: ThreadSight): string[] =>
  seenRows(
    sight,
    (id) => id.startsWith(prefix),
    (part, card) => part.height > card.height - 1 && part.width > card.width - 1,
  ).map((id) => id.slice(prefix.length));
