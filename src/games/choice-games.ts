/*
 * Runs small games in which the player finds one wanted item among several buttons. One generic
 * function turns a description of items, texts and markup into a game, which draws a task, judges
 * each press and moves on after a right one. The three games below differ only in that
 * description.
 */
import { html, type Markup } from "../kit/html";
import { pick, shuffled } from "./chance";
import { isSecondPress, type SmallGame } from "./small-game";

/** Games that ask for one thing and show several to choose from. */
interface Choice<Item> {
  /**
   * Must not be empty, since the wanted item is picked from here.
   */
  items: readonly Item[];
  /**
   * Has to return the same items, not copies, because a press is judged by `===`. Shuffled unless
   * given.
   */
  mix?: (items: readonly Item[]) => readonly Item[];
  task: (wanted: Item) => Markup;
  button: (item: Item) => Markup;
  colour?: (wanted: Item) => string;
  right: string;
  wrong: string;
}

const choice =
  <Item>({ items, mix = shuffled, task, button, colour, right, wrong }: Choice<Item>) =>
  ({ ask, draw, tell, onPress }: SmallGame): void => {
    let wanted: Item;
    // The items in the order of their buttons, so that the place of a press leads back to its
    // item.
    let shown: readonly Item[];

    function nextTask(): void {
      wanted = pick(items);
      shown = mix(items);
      ask(task(wanted), colour?.(wanted));
      draw(html`${shown.map(button)}`);
    }

    onPress((place, event) => {
      if (isSecondPress(event)) return;
      // If the third button is pressed, `place` is 2 and `shown[2]` is compared with the wanted
      // item.
      const isRight = shown[place] === wanted;
      tell(isRight ? right : wrong);
      // After a wrong press the task and the order of the buttons stay. A new task may ask for the
      // same item again, as each pick is independent.
      if (isRight) nextTask();
    });
    // The first task sets `wanted` and `shown`, which the press handler reads.
    nextTask();
  };

export const playFind = choice({
  items: [
    ["🍎", "яблоко"],
    ["🚗", "машину"],
    ["🐱", "кота"],
    ["⭐", "звезду"],
    ["🌳", "дерево"],
    ["⚽", "мяч"],
  ],
  task: ([picture, name]) => html`Найди ${name}: <span class="picture">${picture}</span>`,
  button: ([picture]) => html`<button type="button"><span class="picture">${picture}</span></button>`,
  right: "Нашлось!",
  wrong: "Посмотри ещё раз.",
});

export const playColors = choice({
  items: [
    { name: "Красный", fill: "#d93636" },
    { name: "Синий", fill: "#2374c4" },
    { name: "Жёлтый", fill: "#f3c72b" },
    { name: "Зелёный", fill: "#218759" },
  ],
  // the youngest players find each colour where it was
  mix: (colours) => colours,
  task: ({ name }) => html`Нажми квадрат такого цвета: ${name}`,
  button: ({ name, fill }) => html`<button type="button" style="--fill: ${fill}">${name}</button>`,
  // Goes to `ask` together with the task, so the wanted colour isn't given by its name alone.
  colour: ({ fill }) => fill,
  right: "Получилось! Следующий цвет.",
  wrong: "Попробуй другой цвет.",
});

export const playShapes = choice({
  items: ["●", "■", "▲", "★"],
  task: (shape) => html`Найди такую же форму: <b data-shape="${shape}">${shape}</b>`,
  button: (shape) => html`<button type="button" data-shape="${shape}">${shape}</button>`,
  right: "Формы совпали!",
  wrong: "Посмотри на форму ещё раз.",
});
