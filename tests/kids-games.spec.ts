/*
 * Plays the children's games in a real browser. Each game has a script that reads the task from
 * the page and works out the answer, and each kind of player supplies its own way to press a
 * button, so the same scripts run by touch, mouse and keyboard. A separate test throws random one-
 * and two-finger gestures at the tile puzzle and checks after each that it can still be solved.
 */
import type { Locator, Page } from "@playwright/test";
import { neighbours } from "../src/games/tile-rules";
import { canBeSolved } from "../src/games/tile-testing";
import { createDice } from "./dice";
import { expect, test } from "./service";

/**
 * Looks inside the navigation, so a button of the same name elsewhere on the page isn't taken.
 */
async function openGame(page: Page, title: string): Promise<void> {
  await page.getByRole("navigation", { name: "Выбрать игру" }).getByRole("button", { name: title }).click();
}

/**
 * The scripts press through this and so don't know which player they serve.
 */
type Press = (button: Locator) => Promise<void>;

/** Goes on from where the focus is: nobody has to begin at the top after each move. */
const byKeyboard: Press = async (button) => {
  const isThere = () => button.evaluate((element) => element === document.activeElement);
  for (let steps = 0; !(await isThere()); steps++) {
    // Allows 24 presses of Tab; if the focus hasn't arrived by then, the test fails instead of
    // circling forever.
    expect(steps, "the keyboard doesn't get there").toBeLessThan(24);
    await button.page().keyboard.press("Tab");
  }
  await button.page().keyboard.press("Enter");
};

/**
 * From the clue on the page to its answer. A clue that is added to the games needs a line here
 * too.
 */
const words: Record<string, string> = {
  "Домашний любимец, который мяукает": "КОТ",
  "Здание, где живут": "ДОМ",
  "Много деревьев вместе": "ЛЕС",
  "Белые хлопья зимой": "СНЕГ",
  "Вода, которая течёт": "РЕКА",
  "В ней читают истории": "КНИГА",
};

/** How each game is played to its end, and what it says then. */
const games: [title: string, end: string, play: (page: Page, press: Press) => Promise<void>][] = [
  ["Найди цвет", "Получилось! Следующий цвет.", pressWanted(": ")],
  ["Подбери форму", "Формы совпали!", pressWanted(": ")],
  ["Найди предмет", "Нашлось!", pressWanted(": ")],
  [
    "Числа по порядку",
    "Все числа собраны!",
    async (page, press) => {
      for (let number = 1; number <= 9; number++) await press(item(page, String(number)));
    },
  ],
  [
    "Найди пару",
    "Все пары найдены!",
    async (page, press) => {
      // The pictures are read before the start button is pressed, while they are there to be
      // memorised. Equal ones are then pressed one after the other: for A, B, A, B the places are
      // 0, 2, 1, 3.
      const cards = await page.locator("#kidsBoard button").allTextContents();
      await press(page.getByRole("button", { name: "Запомнил(а) — начать" }));
      for (const picture of new Set(cards))
        for (const [place, card] of cards.entries())
          if (card === picture) await press(page.locator("#kidsBoard button").nth(place));
    },
  ],
  [
    "Пропущенная буква",
    "Верно!",
    async (page, press) => {
      // The place of the gap picks the letter: in "К_Т" it is 1, and "КОТ" has "О" there.
      const task = (await page.locator("#kidsInstruction b").textContent()) ?? "";
      const word = words[(await page.locator("#kidsClue").textContent()) ?? ""] ?? "";
      await write(page, press, word.charAt(task.indexOf("_")));
    },
  ],
  [
    "Угадай слово",
    "Верно!",
    async (page, press) =>
      write(page, press, words[(await page.locator("#kidsInstruction").textContent()) ?? ""] ?? ""),
  ],
  [
    "Пятнашки",
    "Пятнашки собраны!",
    async (page, press) => {
      // with this chance the gap goes up and down at the right edge, and ends two moves from home
      await page.evaluate(() => {
        Math.random = () => 0;
      });
      // The shuffle has to run after the chance is fixed. The gap then stands where 8 belongs,
      // with 8 and 12 each one row too low: pressing 8 moves it up, and 12 follows into the place
      // it left.
      await press(page.getByRole("button", { name: "Заново" }));
      for (const tile of [8, 12]) await press(page.getByRole("button", { name: `Клетка ${tile}`, exact: true }));
    },
  ],
];

const item = (page: Page, text: string) => page.locator("#kidsBoard button").getByText(text, { exact: true });

/**
 * Called while the list of games above is being built. That works because a function declaration
 * is hoisted; as a const it would fail when the module loads.
 */
function pressWanted(before: string) {
  return async (page: Page, press: Press) => {
    // Three rounds, with the task read anew in each, since a right answer brings the next one.
    // What follows the separator is the name to press: "…: круг" gives "круг".
    for (let round = 0; round < 3; round++) {
      const task = await page.locator("#kidsInstruction").textContent();
      const name = task?.split(before)[1]?.trim() ?? "";
      await press(page.locator("#kidsBoard button", { hasText: name }));
    }
  };
}

async function write(page: Page, press: Press, answer: string): Promise<void> {
  // Puts the focus into the field before typing. For the keyboard player this also sends Enter
  // while the field is still empty.
  await press(page.locator("#kidsBoard input"));
  // Typed in small letters although the answers are kept in capitals, so the game has to accept
  // either.
  await page.keyboard.type(answer.toLowerCase());
  await press(page.getByRole("button", { name: "Проверить" }));
}

const players: [name: string, width: number, height: number, press: Press][] = [
  ["a finger", 360, 640, (button) => button.tap()],
  ["a finger on a turned phone", 640, 360, (button) => button.tap()],
  ["a mouse", 1280, 800, (button) => button.click()],
  ["the keyboard alone", 1280, 800, byKeyboard],
];

for (const [name, width, height, press] of players)
  test.describe(() => {
    // Touch is switched on by the word "finger" in the name, and tap() fails without it, so a new
    // touch player needs that word as well.
    test.use({ viewport: { width, height }, hasTouch: name.includes("finger") });
    test(`every small game is played to its end with ${name}`, async ({ page, service }) => {
      await page.goto(`${service.address}/interactive.html?tab=kids`);
      for (const [title, end, play] of games) {
        await press(page.locator("[data-game]", { hasText: title }));
        await play(page, press);
        await expect(page.locator("#kidsFeedback")).toHaveText(end);
        // Back to the list, where the next game is chosen; the page isn't reloaded between games.
        await press(page.getByRole("button", { name: "← Игры" }));
      }
    });
  });

test.describe(() => {
  test.use({ viewport: { width: 360, height: 640 }, hasTouch: true });
  test("clumsy fingers never make the tiles unsolvable", async ({ page, service }) => {
    await page.goto(`${service.address}/interactive.html?tab=kids`);
    await openGame(page, "Пятнашки");
    const board = page.locator("#kidsBoard");
    // Measured once: the gestures below rely on the board staying where it is.
    const { x, y, width } = (await board.boundingBox()) ?? { x: 0, y: 0, width: 0 };
    // Playwright's own tap can't drag or use two fingers, so raw touch events go through the
    // Chromium protocol.
    const touch = await page.context().newCDPSession(page);
    const dice = createDice(15);
    // The gap has no number in its text and becomes 0.
    const readTiles = async () => (await board.locator("button").allTextContents()).map((text) => Number(text) || 0);
    // Four columns on a square board: place 6 is column 2, row 1, so its middle lies 2.5 and 1.5
    // quarters of the width from the corner. Places from 16 on fall into a fifth row, below the
    // board.
    const middleOf = (place: number) => ({
      x: x + (((place % 4) + 0.5) * width) / 4,
      y: y + ((Math.floor(place / 4) + 0.5) * width) / 4,
    });

    let moves = 0;
    let tiles = await readTiles();
    for (let gesture = 0; gesture < 60; gesture++) {
      const gap = tiles.indexOf(0);
      // one finger or two, mostly beside the gap and into it, but also anywhere on the board and below it
      const from = Array.from({ length: 1 + dice.upTo(2) }, (_, id) => ({
        ...middleOf(dice.chance(0.7) ? dice.pick(neighbours(gap)) : dice.upTo(16)),
        id,
      }));
      const to = from.map(({ id }) => ({ ...middleOf(dice.chance(0.7) ? gap : dice.upTo(20)), id }));
      const send = (type: "touchStart" | "touchMove" | "touchEnd" | "touchCancel", touchPoints: typeof from) =>
        touch.send("Input.dispatchTouchEvent", { type, touchPoints });
      // Fingers land one by one, so the list grows from one point to two. They move together and
      // lift in the same order, the list holding those still down.
      for (const { id } of from) await send("touchStart", from.slice(0, id + 1));
      await send("touchMove", to);
      if (dice.chance(0.1)) await send("touchCancel", []);
      else for (const { id } of to) await send("touchEnd", to.slice(id + 1));
      const before = tiles;
      tiles = await readTiles();
      expect(canBeSolved(tiles), `after gesture ${gesture}: ${tiles}`).toBe(true);
      // Counts gestures that changed the board, however many tiles they moved.
      if (tiles.join() !== before.join()) moves += 1;
    }
    // Without enough real moves, the check for solvability would pass on a board that hardly
    // changed.
    expect(moves).toBeGreaterThan(15);
  });
});
