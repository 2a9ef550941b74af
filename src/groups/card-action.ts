import { failureText } from "../kit/request-json";

export interface CardActionOptions<Card> {
  isCurrent: () => boolean;
  /** The card that takes the place of this one. */
  draw: (changed: Card) => HTMLElement;
  /** What stays off, whether somebody waits or not. */
  isLocked: (control: HTMLElement) => boolean;
}

/** Answers what carries out the presses in a card: one at a time, and the card that comes of it stands there instead. */
export function createCardAction<Card>(
  card: HTMLElement,
  { isCurrent, draw, isLocked }: CardActionOptions<Card>,
): (change: () => Promise<Card>) => Promise<void> {
  const controls = [...card.querySelectorAll<HTMLButtonElement | HTMLInputElement>("button, input")];
  const tell = (text: string) => card.querySelector("[role=status]")?.replaceChildren(text);
  const settle = () => {
    for (const control of controls) control.disabled = isLocked(control);
  };
  settle();
  // the history is read aloud as it grows: not again with each answer of somebody
  card.ariaLive = "off";

  return async (change) => {
    if (!isCurrent() || card.ariaBusy === "true") return;
    const hadFocus = card.contains(document.activeElement);
    card.ariaBusy = "true";
    for (const control of controls) control.disabled = true;
    tell("");
    try {
      const changed = await change();
      if (!isCurrent() || !card.isConnected) return;
      const next = draw(changed);
      card.replaceWith(next);
      // whoever goes by the keyboard is still there
      if (hadFocus) next.focus({ preventScroll: true });
    } catch (error) {
      if (isCurrent()) tell(failureText(error));
    } finally {
      card.ariaBusy = null;
      settle();
    }
  };
}
