import { mountNearCards, type NearCardsOptions } from "../forms/near-cards";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { BeautyPage } from "./beauty-page";

/** What the screens of the booking page have in common. */

export type ScreenName = "catalog" | "visits" | "manage";

const remembered = (owner: string) => `quilba-beauty-page-${owner}`;

/** The page opens the next time on the screen that was seen last. */
export const rememberScreen = (owner: string, screen: ScreenName): void =>
  localStorage.setItem(remembered(owner), screen);
export const lastScreen = (owner: string): string | null => localStorage.getItem(remembered(owner));

export interface BookingPage extends BeautyPage {
  isOpen: (screen: ScreenName) => boolean;
  /** Shows a screen with the data that is known already. */
  open: (screen: ScreenName) => void;
  /** Opens the conversation with somebody; `about` names the visit that it is about. */
  write: (peer: string, about?: string) => Promise<void>;
}

export interface BookingScreen {
  /** Draws the data that is known already; false when there is none. */
  draw: () => boolean;
  refresh: () => Promise<void>;
}

/** Draws a long list of cards. Its place may be a new element each time, because opening a screen draws it anew. */
export function createCardList<Item extends { id: string }>({
  attribute,
  card,
}: Pick<NearCardsOptions<Item>, "attribute" | "card">) {
  let shown: { root: HTMLElement; life: Lifetime; set: (items: readonly Item[]) => void } | undefined;

  return function show(root: HTMLElement, items: readonly Item[]): void {
    if (shown?.root !== root) {
      shown?.life.end();
      const life = createLifetime();
      const scroller = root.closest("main") as HTMLElement;
      const { set } = mountNearCards<Item>({ root, scroller, attribute, card, life, key: ({ id }) => id });
      shown = { root, life, set };
    }
    shown.set(items);
  };
}
