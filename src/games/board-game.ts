import { html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { keepState, keptState } from "./game-place";
import { drawGame } from "./game-screen";

/** A game whose whole screen follows from its state. */
interface BoardGame<State> {
  first: State;
  /** Whether this is a state of the game: it may come from another release. */
  isState: (kept: unknown) => kept is State;
  draw: (state: State) => Markup;
  /** The state after a press on the button with this data; the same object when that is no move. */
  press: (state: State, button: DOMStringMap, event: MouseEvent) => State;
}

/** The buttons on the band: out of the game, and once more from the beginning. */
export const bandButtons = (again: string): Markup =>
  html`<button type="button" data-command="back" data-icon="back">← Игры</button><button type="button" data-command="again" data-icon="refresh" title="${again}">↻ ${again}</button>`;

/**
 * Plays the game until `life` ends; after a reload it goes on. `move` is for moves that are no press on a button, such
 * as keys.
 */
export function playBoard<State>(
  root: HTMLElement,
  back: () => void,
  { first, isState, draw, press }: BoardGame<State>,
) {
  const life = createLifetime();
  const kept = keptState();
  let state = isState(kept) ? kept : first;

  function show(): void {
    keepState(state);
    drawGame(root, draw(state));
  }

  function move(next: (state: State) => State): void {
    const before = state;
    state = next(before);
    if (state !== before) show();
  }

  life.listen(root, "click", (event) => {
    const button = (event.target as Element).closest("button")?.dataset;
    if (button?.command === "back") back();
    else if (button) move((now) => press(now, button, event));
  });
  show();
  return { life, move };
}
