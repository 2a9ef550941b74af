import type { ChatMessage } from "../model/chat-records";

/** The rule for new events, which the form and the service both check. */
export const chatEventRule = "Укажите название, будущее начало и окончание позже начала";

/** Messages that announce an event begin with this text. */
export const chatEventPrefix = "Мероприятие: ";

/** Whether a message announces a card. A forwarded one has the announcing text, but no card. */
export const announcedBy =
  (beginning: string) =>
  ({ body, forwarded }: Pick<ChatMessage, "body" | "forwarded">): boolean =>
    !forwarded && body.startsWith(beginning);

export const announcesEvent = announcedBy(chatEventPrefix);

/** What the question before a deletion adds. */
export const eventLeavesCalendars = "Мероприятие исчезнет и из календарей гостей.";
