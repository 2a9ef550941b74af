/** The cards that stand among the messages of a conversation: polls, events and live places. */

/** The names under which a page of the history counts the changes of the cards. */
export const cardNames = ["polls", "events", "places"] as const;
export type CardName = (typeof cardNames)[number];

/** To an event. */
export const eventAnswers = ["going", "maybe", "declined"] as const;
export type EventAnswer = (typeof eventAnswers)[number];

/** For how many hours people can share where they are. */
export const sharingHours = [1, 2, 5, 8, 24] as const;
