import type { ChatMessage } from "../model/chat-records";

/**
 * Changes that the menu makes to a message, shown before the server has confirmed them. Each function returns the
 * changed message: the same record if nothing changes, and null if the message is removed.
 */
export type MessageChange = (message: ChatMessage) => ChatMessage | null;

export const hidden: MessageChange = () => null;

export const withFields =
  (fields: Partial<ChatMessage>): MessageChange =>
  (message) => {
    const next = { ...message, ...fields };
    const names = Object.keys(fields) as (keyof ChatMessage)[];
    return names.every((name) => next[name] === message[name]) ? message : next;
  };

export const withText =
  (body: string): MessageChange =>
  (message) =>
    message.body === body ? message : { ...message, body, edited: 1 };

/**
 * Sets or removes the user's one reaction. Sorts as the server does, so that the reactions don't move again afterwards.
 */
export const withReaction =
  (emoji: string, isActive: boolean): MessageChange =>
  (message) => {
    const reactions = new Map((message.reactions ?? []).map((reaction) => [reaction.emoji, reaction]));
    const own = message.reactions?.find(({ mine }) => mine);
    if (isActive === (own?.emoji === emoji)) return message;
    if (own) reactions.set(own.emoji, { ...own, count: own.count - 1, mine: false });
    if (isActive) reactions.set(emoji, { emoji, count: (reactions.get(emoji)?.count ?? 0) + 1, mine: true });
    const shown = [...reactions.values()].filter(({ count }) => count > 0);
    return { ...message, reactions: shown.sort((a, b) => b.count - a.count || (a.emoji < b.emoji ? -1 : 1)) };
  };
