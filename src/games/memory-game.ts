/*
 * Shuffles two of each picture and shows them all until the player presses the button to start.
 * After that a press opens one card: an equal pair goes into the found set, while two different
 * cards block the board until turnBack closes them. The open list holds indexes into the cards,
 * which are also the places on the board, so the order must not change during a game.
 */
import { html } from "../kit/html";
import { shuffled } from "./chance";
import type { SmallGame } from "./small-game";

const pictures = ["🐱", "🐶", "🐻", "🐸"];

export function playMemory({ ask, draw, tell, onPress }: SmallGame): void {
  const cards = shuffled([...pictures, ...pictures]);
  // Holds pictures, not places: one entry uncovers both cards of a pair, and the size counts
  // pairs, 4 at the end.
  const found = new Set<string>();
  /** The places of the cards that lie open and have no pair yet. */
  let open = [...cards.keys()];
  /** The cards lie open to be remembered: until somebody goes on, presses don't count. */
  let isLooking = true;

  function drawCards(): void {
    const card = (picture: string, place: number) => {
      const isFound = found.has(picture);
      if (!isFound && !open.includes(place)) return html`<button class="face-down" type="button">?</button>`;
      return html`<button type="button"${isFound && html` disabled`}><span class="picture">${picture}</span></button>`;
    };
    draw(html`${cards.map(card)}`);
  }

  function turnBack(text: string): void {
    open = [];
    isLooking = false;
    drawCards();
    tell(text);
  }

  onPress((place) => {
    if (isLooking || open.includes(place)) return;
    open.push(place);
    // After the first press second is undefined, so neither branch runs and the card simply stays
    // open.
    const [first, second] = open.map((card) => cards[card]);
    if (first && first === second) {
      found.add(first);
      open = [];
      tell(found.size === pictures.length ? "Все пары найдены!" : `Пара найдена: ${found.size} из ${pictures.length}.`);
    } else if (second) {
      // Both places stay in the open list, so the redraw below still shows the two pictures until
      // turnBack empties it.
      isLooking = true;
      tell("Разные картинки. Запомни их и нажми «Продолжить».", { label: "Продолжить", go: () => turnBack("") });
    }
    drawCards();
  });
  ask(html`Открывай две карточки и находи одинаковые картинки.`);
  drawCards();
  tell("Посмотри, где пары одинаковых животных. Затем начни игру.", {
    label: "Запомнил(а) — начать",
    go: () => turnBack("Открой две карточки с одинаковыми животными."),
  });
}
