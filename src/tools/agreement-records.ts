/*
 * Rebuilds the server's reply as typed cards, field by field, so that the drawing code gets the
 * same shape whatever arrived. readAgreements checks the list and passes each record in it to
 * readCard. Statuses, scenarios and memberships stay plain strings, so a value unknown here still
 * reaches the screen code.
 */
import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the server tells of shared affairs. */

export interface AgreementMember {
  user: string;
  name: string;
  isInvited: boolean;
}

export interface AgreementTask {
  id: string;
  title: string;
  name: string;
  assignee: string;
  status: string;
}

export interface AgreementMessage {
  name: string;
  created: number;
  body: string;
}

export interface AgreementCard {
  id: string;
  title: string;
  scenario: string;
  due: number | null;
  isArchived: boolean;
  membership: string;
  owner: string;
  members: AgreementMember[];
  messages: AgreementMessage[];
  tasks: AgreementTask[];
}

/**
 * Only a literal true archives a card, and only a number counts as a deadline; anything else gives
 * an open card and null.
 */
const readCard = (card: Record<string, unknown>): AgreementCard => ({
  id: textOf(card.id),
  title: textOf(card.title),
  scenario: textOf(card.scenario),
  due: typeof card.due === "number" ? card.due : null,
  isArchived: card.archived === true,
  membership: textOf(card.membership),
  owner: textOf(card.owner),
  members: recordsOf(card.members).map(({ user, name, status }) => ({
    user: textOf(user),
    name: textOf(name),
    isInvited: status === "invited",
  })),
  messages: recordsOf(card.messages).map(({ name, created, body }) => ({
    name: textOf(name),
    body: textOf(body),
    created: Number(created),
  })),
  tasks: recordsOf(card.tasks).map(({ id, title, name, assignee, status }) => ({
    id: textOf(id),
    title: textOf(title),
    name: textOf(name),
    assignee: textOf(assignee),
    status: textOf(status),
  })),
});

/**
 * A reply that isn't a list fails as a whole, but an entry that isn't a record is just left out
 * and the other cards are still shown.
 */
export function readAgreements(reply: unknown): AgreementCard[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось прочитать общие дела");
  return reply.filter(isRecord).map(readCard);
}
