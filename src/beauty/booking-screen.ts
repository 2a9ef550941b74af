import { mountNearCards, type NearCardsOptions } from "../forms/near-cards";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import type { BeautyPage } from "./beauty-page";

/** What the screens of the booking page have in common. */

export type ScreenName = "catalog" | "visits" | "manage";

const remembered = (owner: string) => `quilba-beauty-page-${owner}`;

/** On which of them the page opens the next time. */
export const rememberScreen = (owner: string, screen: ScreenName): void =>
  localStorage.setItem(remembered(owner), screen);
export const lastScreen = (owner: string): string | null => localStorage.getItem(remembered(owner));

export interface BookingPage extends BeautyPage {
  isOpen: (screen: ScreenName) => boolean;
  /** Shows what is known of it; the reading follows. */
  open: (screen: ScreenName) => void;
  /** The conversation with somebody, begun about a visit or just so. */
  write: (peer: string, about?: string) => Promise<void>;
}

export interface BookingScreen {
  /** Draws what is known; false: that is nothing yet. */
  draw: () => boolean;
  refresh: () => Promise<void>;
}

/** A long list of cards in a place that is drawn anew when its screen opens. */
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
