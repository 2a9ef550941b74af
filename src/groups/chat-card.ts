import type { App } from "../app/app";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";

/** What every kind of card has to define. */

/** A card has the id of its message. */
export interface ChatCard extends ChatAddress {
  id: string;
  owner: string;
}

export interface CardFrame<Card extends ChatCard> {
  app: App;
  owner: string;
  /** The account has created the card, or owns its group. */
  isManager: boolean;
  isOnline: boolean;
  now: number;
  isCurrent: () => boolean;
  /** Posts a change to the path of the kind, and returns the changed card. */
  change: (body: Record<string, unknown>) => Promise<Card>;
  /** Runs a press. Its result is shown until the server reports a newer revision; a failure stays on the card. */
  act: (press: () => Promise<Card>) => Promise<Card>;
  /** Draws the card after a change. */
  draw: (changed: Card) => HTMLElement;
}

export interface CardKind<Card extends ChatCard> {
  /** The path below /api/. */
  path: string;
  announces: (message: ChatMessage) => boolean;
  /** Reads the cards of these messages. `ask` returns null for a card that is gone, which is left out. */
  read: (ask: (path: string) => Promise<unknown>, address: ChatAddress, ids: readonly string[]) => Promise<Card[]>;
  /** The part of a card that this account's presses change. */
  own: (card: Card) => unknown;
  /** Draws a section with `data-guest`. Its part with the role "status" shows what became of a press. */
  draw: (card: Card, frame: CardFrame<Card>) => HTMLElement;
  /** The time at which the card changes by itself; null when it won't. */
  changesAt?: (card: Card, now: number) => number | null;
}

/** For the common list of kinds, in which each has its own type of card. */
export const cardKind = <Card extends ChatCard>(kind: CardKind<Card>): CardKind<ChatCard> =>
  kind as unknown as CardKind<ChatCard>;
