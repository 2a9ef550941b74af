/*
 * Plays the small games through the page as a child would, pressing what is on screen and reading
 * the texts that come back. Every test shares one root element, which is put back into the body
 * and drawn afresh before each of them, so a test begins at the menu and opens the game it needs.
 * Lookups run again on each call, because a press may redraw the screen. Presses carry a click
 * count, which lets the tests imitate the second half of a double press.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { renderKids } from "./kids-games";

const root = document.createElement("div");
beforeEach(() => {
  document.body.replaceChildren(root);
  // renderKids begins inside a game instead of the menu when gameHere() names one, so the state of
  // the history entry is emptied before it draws.
  history.replaceState(null, "");
  renderKids(root);
});

/**
 * The cast hides a null: a selector that matches nothing is found out by the caller, and the last
 * test relies on that.
 */
const part = (selector: string) => root.querySelector(selector) as HTMLElement;
const textOf = (selector: string) => part(selector).textContent?.trim();
const buttons = () => [...root.querySelectorAll<HTMLButtonElement>("#kidsBoard button")];
const labels = () => buttons().map((button) => button.textContent);
const open = (game: string) => part(`[data-game="${game}"]`).click();

/**
 * The count in `detail` is what renderKids looks at: below 2 a press is a first one, from 2 on the
 * rest of a double press. It has to be cancelable, as a dropped press is stopped with
 * preventDefault. An undefined button is passed over silently, so a wrong name shows only in the
 * expectation that follows.
 */
function press(button: Element | undefined, detail = 1): void {
  button?.dispatchEvent(new MouseEvent("click", { detail, bubbles: true, cancelable: true }));
}
const pressNamed = (name: string, detail?: number) =>
  press(
    buttons().find((button) => button.textContent === name),
    detail,
  );

test("numbers are found in their order, and one can begin again", () => {
  open("order");
  // A wrong number must not move the search on: the loop below still has to begin at 1.
  pressNamed("2");
  expect(textOf("#kidsFeedback")).toBe("Сейчас ищем 1");
  for (let number = 1; number <= 9; number++) pressNamed(String(number));
  expect(textOf("#kidsFeedback")).toBe("Все числа собраны!");
  expect(buttons().every((button) => button.disabled)).toBe(true);
  part("#kidsRestart").click();
  expect(buttons().some((button) => button.disabled)).toBe(false);
  expect(textOf("#kidsFeedback")).toBe("");
});

/**
 * Takes what follows the first ": " in the instruction, which is the label of the button to press.
 */
const wantedColour = () => textOf("#kidsInstruction")?.split(": ")[1] ?? "";

test("the second half of a double press doesn't answer the next task, and each answer is told anew", () => {
  open("colors");
  // Twenty rounds send the second press to each of the four buttons five times, so it also lands
  // on buttons other than the one just pressed.
  for (let round = 0; round < 20; round++) {
    // The praise reads the same in every round, so only a new node shows that it was told again.
    const told = part("#kidsFeedback").firstChild;
    pressNamed(wantedColour());
    expect(part("#kidsFeedback").firstChild).not.toBe(told);
    // No game was opened or left between the two presses, so the click filter in renderKids lets
    // this one through; the game itself has to ignore it.
    press(buttons()[round % 4], 2);
    expect(textOf("#kidsFeedback")).toBe("Получилось! Следующий цвет.");
    expect(labels()).toEqual(["Красный", "Синий", "Жёлтый", "Зелёный"]);
  }
});

test("two cards are a pair only when they are two, and nothing turns while one looks", () => {
  open("memory");
  // The game opens with its pictures showing, so the whole layout can be noted here before the
  // cards are turned over.
  const cards = labels();
  const placesOf = (picture: string | null) => [...cards.keys()].filter((place) => cards[place] === picture);
  press(buttons()[0]);
  expect(labels()).toEqual(cards);
  part("#kidsFeedback button").click();
  expect(labels()).toEqual(Array(8).fill("?"));

  const [first = 0] = placesOf(cards[0] ?? "");
  const other = cards.findIndex((picture) => picture !== cards[first]);
  press(buttons()[first]);
  // The same card pressed twice is one card, not a pair: the feedback must still ask for two.
  press(buttons()[first]);
  expect(textOf("#kidsFeedback")).toBe("Открой две карточки с одинаковыми животными.");
  press(buttons()[other]);
  // With two unlike cards open, a third press must turn nothing until the button in the feedback
  // has closed them.
  const third = cards.findIndex((_, place) => place !== first && place !== other);
  press(buttons()[third]);
  expect(labels().filter((label) => label !== "?")).toHaveLength(2);
  part("#kidsFeedback button").click();
  expect(labels()).toEqual(Array(8).fill("?"));
  expect(textOf("#kidsFeedback")).toBe("");

  // The set holds each picture once and placesOf gives its places, so the cards are pressed pair
  // by pair with no miss.
  for (const picture of new Set(cards)) for (const place of placesOf(picture)) press(buttons()[place]);
  expect(textOf("#kidsFeedback")).toBe("Все пары найдены!");
});

test("an answer counts however it is written, and a wrong one stays to be mended", () => {
  // A fixed random number makes the chosen word known, so it has to be set before the game opens.
  const random = vi.spyOn(Math, "random").mockReturnValue(0);
  open("letter");
  const field = part("#kidsBoard input") as HTMLInputElement;
  expect(textOf("#kidsInstruction")).toBe("Какая буква пропущена? _ОТ");
  expect(textOf("#kidsClue")).toBe("Домашний любимец, который мяукает");
  field.value = "р";
  pressNamed("Проверить");
  expect(textOf("#kidsFeedback")).toBe("Попробуй ещё раз. Можно попросить взрослого помочь.");
  expect(field.value).toBe("р");
  field.value = " к ";
  pressNamed("Проверить");
  // The field is already empty for the next task here; were this press taken as an answer,
  // "Верно!" would be replaced.
  pressNamed("Проверить", 2);
  expect(textOf("#kidsFeedback")).toBe("Верно!");
  expect(field.value).toBe("");
  random.mockRestore();
});

test("Back leads out of a game to the menu, where the game has the focus", async () => {
  part('[data-game="tiles"]').focus();
  open("tiles");
  expect(document.activeElement).toBe(root);
  // During a game this leads to the menu; called from the menu it would leave the page. The menu
  // button is looked up again afterwards, by the id of the game that was played.
  await window.quilbaBack?.();
  expect(document.activeElement).toBe(part('[data-game="tiles"]'));
});

test("a double press goes one screen on, and presses nothing there", () => {
  press(part('[data-game="order"]'));
  // The first press was made in the menu and this one arrives in a game, so it is stopped before
  // any button hears it. The lines below try the same in the other direction.
  press(buttons()[0], 2);
  expect(textOf("#kidsFeedback")).toBe("");
  press(part("#kidsBack"));
  press(part('[data-game="order"]'), 2);
  expect(part(".game")).toBeNull();
});
