import { ask, type Question } from "../kit/dialogs";
import { failureText } from "../kit/request-json";
import { say } from "../kit/say";

export interface CardActionOptions<Card> {
  isCurrent: () => boolean;
  /** Draws the changed card, which replaces this one. */
  draw: (changed: Card) => HTMLElement;
  /** Controls that stay disabled even when nothing is being sent. */
  isLocked: (control: HTMLElement) => boolean;
}

/**
 * The result runs the presses in a card, one at a time, and replaces the card with the changed one. The card is busy from
 * the press on, also while the user is asked whether he means it: whoever redraws a busy card would lose the outcome.
 */
export function createCardAction<Card>(
  card: HTMLElement,
  { isCurrent, draw, isLocked }: CardActionOptions<Card>,
): (change: () => Promise<Card>, question?: Question) => Promise<void> {
  const controls = [...card.querySelectorAll<HTMLButtonElement | HTMLInputElement>("button, input")];
  const tell = (text: string) => card.querySelector("[role=status]")?.replaceChildren(text);
  const settle = () => {
    for (const control of controls) control.disabled = isLocked(control);
  };
  settle();
  // screen readers read new messages of the history aloud, but must not repeat a card after each answer
  card.ariaLive = "off";

  return async (change, question) => {
    if (!isCurrent() || card.ariaBusy === "true") return;
    card.ariaBusy = "true";
    try {
      if (question && !((await ask(question)) && isCurrent())) return;
      for (const control of controls) control.disabled = true;
      tell("");
      const changed = await change();
      if (!isCurrent() || !card.isConnected) return;
      card.replaceWith(draw(changed));
      // the numbers in the new card are to be seen only
      say("Готово");
    } catch (error) {
      if (isCurrent()) tell(failureText(error));
    } finally {
      card.ariaBusy = null;
      settle();
    }
  };
}
