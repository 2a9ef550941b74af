import type { App } from "../app/app";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";

/** What a kind of card has to tell of itself. */

/** The id is that of its message. */
export interface ChatCard extends ChatAddress {
  id: string;
  owner: string;
}

export interface CardFrame<Card extends ChatCard> {
  app: App;
  owner: string;
  /** This account made the card, or the group that it stands in. */
  isManager: boolean;
  isOnline: boolean;
  now: number;
  isCurrent: () => boolean;
  /** Posts a change to the kind's path; gives the card that came of it. */
  change: (body: Record<string, unknown>) => Promise<Card>;
  /** Carries out a press. The card is then what came of it, until the server has news; a failure stays to be read. */
  act: (press: () => Promise<Card>) => Promise<Card>;
  /** The card as it looks after a change. */
  draw: (changed: Card) => HTMLElement;
}

export interface CardKind<Card extends ChatCard> {
  /** Below /api/. */
  path: string;
  announces: (message: ChatMessage) => boolean;
  /** The cards of these messages, read with `ask`, which answers null for what is gone. Those are left out. */
  read: (ask: (path: string) => Promise<unknown>, address: ChatAddress, ids: readonly string[]) => Promise<Card[]>;
  /** What the presses of this account change in it. */
  own: (card: Card) => unknown;
  /** A section with `data-guest`. What became of a press stands in its part with the role "status". */
  draw: (card: Card, frame: CardFrame<Card>) => HTMLElement;
  /** When time alone changes what it shows; null when nothing will. */
  changesAt?: (card: Card, now: number) => number | null;
}

/** For the list of kinds, in which each has cards of its own form. */
export const cardKind = <Card extends ChatCard>(kind: CardKind<Card>): CardKind<ChatCard> =>
  kind as unknown as CardKind<ChatCard>;
