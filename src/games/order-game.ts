/*
 * Shows the numbers 1 to 9 in random order and accepts a press only on the next one in sequence,
 * which one counter keeps track of.
 */
import { html } from "../kit/html";
import { shuffled } from "./chance";
import type { SmallGame } from "./small-game";

const numbers = [1, 2, 3, 4, 5, 6, 7, 8, 9];

export function playOrder({ ask, draw, tell, onPress }: SmallGame): void {
  const shown = shuffled(numbers);
  // Numbers below it are drawn disabled. Pressing 9 raises it to 10, which disables the whole
  // board and ends the game.
  let expected = 1;

  const drawNumbers = () =>
    draw(
      html`${shown.map((number) => html`<button type="button"${number < expected && html` disabled`}>${number}</button>`)}`,
    );

  onPress((place) => {
    if (shown[place] !== expected) return tell(`Сейчас ищем ${expected}`);
    expected += 1;
    drawNumbers();
    tell(expected > numbers.length ? "Все числа собраны!" : `Теперь найди ${expected}`);
  });
  ask(html`Нажимай числа от 1 до 9 по порядку. Начни с 1.`);
  drawNumbers();
}
