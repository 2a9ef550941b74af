import { mountNearCards, type NearCardsOptions } from "../forms/near-cards";
import { dayName, weekday } from "../kit/formats";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { localDay } from "../kit/local-time";
import type { BeautyPage } from "./beauty-page";
import type { FreeTime } from "./booking-records";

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

/** The days of these hours, which come in their order. */
export function daysOf<Hour extends FreeTime>(hours: readonly Hour[]): { name: string; hours: Hour[] }[] {
  const days: { name: string; hours: Hour[] }[] = [];
  for (const hour of hours) {
    const name = `${weekday(hour.start)}, ${dayName(localDay(hour.start))}`;
    const last = days.at(-1);
    if (last?.name === name) last.hours.push(hour);
    else days.push({ name, hours: [hour] });
  }
  return days;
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
