/*
 * Plays the large games of the children's tab to their end by keyboard, mouse and finger, and
 * checks how they get on with reloads, the Back button and the other tabs. The play fixture opens
 * the tab, starts a game and hands over the page; the small locators then find buttons by the
 * names that a screen reader would read. Mazes are solved from the walls in the page, so no maze
 * is written down here, whereas the pours for the colour game are fixed lists that fit its levels.
 */
import type { Page } from "@playwright/test";
import { test as base, expect } from "./service";

/** The three large games, each played to its end. */
const test = base.extend<{ play: (game: string) => Promise<Page> }>({
  // Gives the test a function and not a page, so that one test can start several games in turn.
  // Each call loads the tab anew.
  play: async ({ page, service }, use) => {
    await use(async (game) => {
      await page.goto(`${service.address}/interactive.html?tab=kids`);
      await page.getByRole("button", { name: game }).click();
      return page;
    });
  },
});

const column = (page: Page, number: number) => page.getByRole("button", { name: `Опустить фишку в столбец ${number}` });
const glass = (page: Page, number: number | string) => page.getByRole("button", { name: `Стакан ${number}` });
const said = (page: Page) => page.getByRole("status");
const discs = (page: Page) => page.locator("i:is([data-disc='1'], [data-disc='2'])");

/**
 * For each key: the wall that bars the way, the name of the button on the screen, and the step in
 * columns and rows.
 */
const arrows = {
  ArrowUp: { side: "top", name: "Вверх", right: 0, down: -1 },
  ArrowRight: { side: "right", name: "Вправо", right: 1, down: 0 },
  ArrowDown: { side: "bottom", name: "Вниз", right: 0, down: 1 },
  ArrowLeft: { side: "left", name: "Влево", right: -1, down: 0 },
} as const;
type Arrow = keyof typeof arrows;

/** The way home past the walls that are to be seen. */
async function wayHome(page: Page): Promise<Arrow[]> {
  const cells = await page
    .locator(".game-board > i")
    .evaluateAll((all) => all.map((cell) => cell.getAttribute("data-walls")?.split(" ") ?? []));
  // The board is square: 25 cells make rows of 5.
  const size = Math.sqrt(cells.length);
  const ways = new Map<number, Arrow[]>([[0, []]]);
  // A Map also visits entries that are added during the loop, so it serves both as the queue and
  // as the list of cells already reached. Cells come up in order of distance, which makes the
  // first way to a cell a shortest one.
  for (const [cell, way] of ways)
    for (const arrow of Object.keys(arrows) as Arrow[]) {
      const { side, right, down } = arrows[arrow];
      // In rows of 5, down from cell 6 is 11 and right is 7. Nothing checks the edges here: the
      // outer walls keep the step on the board.
      const next = cell + down * size + right;
      if (!cells[cell]?.includes(side) && !ways.has(next)) ways.set(next, [...way, arrow]);
    }
  return ways.get(cells.length - 1) ?? [];
}

test("two play four in a row by keyboard: each press is one disc, and they go on where they stand", async ({
  play,
}) => {
  const page = await play("Четыре в ряд");
  await column(page, 1).focus();
  await page.keyboard.down("Enter");
  // held down, it repeats
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await expect(discs(page)).toHaveCount(1);
  await expect(said(page)).toHaveText("Ход: жёлтые");
  // Focus stays on the button after each disc, so five more presses fill the six places of the
  // column.
  for (let disc = 2; disc <= 6; disc++) await page.keyboard.press("Enter");
  await expect(column(page, 1)).toBeDisabled();
  // the column is full: the next one is the first button of the game
  await page.keyboard.press("Tab");
  await expect(column(page, 2)).toBeFocused();
});

test("a large game goes on after a reload, until one leaves it", async ({ play }) => {
  // The move to make before the reload, as a locator and its number. The maze is reloaded
  // untouched.
  const moves = { "Четыре в ряд": [column, 3], Лабиринт: null, "Переливай цвета": [glass, 1] } as const;
  for (const [game, move] of Object.entries(moves)) {
    const page = await play(game);
    if (move) await move[0](page, move[1]).click();
    const board = await page.locator(".game").innerText();
    const cells = await page.locator(".game-board").innerHTML();
    await page.reload();
    await expect(page.locator(".game")).toBeVisible();
    // The text covers the turn and the counters, the markup covers where everything stands.
    expect([await page.locator(".game").innerText(), await page.locator(".game-board").innerHTML()]).toEqual([
      board,
      cells,
    ]);
    await page.getByRole("button", { name: "← Игры" }).click();
    await page.reload();
    await expect(page.getByRole("navigation", { name: "Выбрать игру" })).toBeVisible();
  }
});

test("the browser's Back leads out of a game to the others, and from there where one came from", async ({
  page,
  service,
}) => {
  const menu = page.getByRole("navigation", { name: "Выбрать игру" });
  // Puts a known page into the history before the games, to see whether Back really leaves them.
  await page.goto(`${service.address}/cartoons.html`);
  await page.goto(`${service.address}/interactive.html?tab=kids`);
  await menu.getByRole("button", { name: "Лабиринт" }).click();
  await expect(menu).toBeHidden();
  await page.goBack();
  await expect(menu).toBeVisible();
  await menu.getByRole("button", { name: "Пятнашки" }).click();
  // Leaving by the button must not leave an entry of its own behind, or the next Back would stay
  // among the games.
  await page.getByRole("button", { name: "← Игры" }).click();
  await page.goBack();
  await expect(page).toHaveURL(/cartoons/);
});

test("the other tabs stay in reach of a game, and the browser's first Back after it leads on", async ({
  page,
  service,
}) => {
  for (const leaveFirst of [true, false]) {
    await page.goto(`${service.address}/cartoons.html`);
    await page.goto(`${service.address}/interactive.html?tab=kids`);
    await page.getByRole("button", { name: "Лабиринт" }).click();
    if (leaveFirst) await page.getByRole("button", { name: "← Игры" }).click();
    await page.getByRole("button", { name: "Zuru zer" }).click();
    await expect(page.getByRole("button", { name: "Zuru zer" })).toHaveAttribute("aria-pressed", "true");
    await page.goBack();
    await expect(page).toHaveURL(/cartoons/);
  }
});

test("a double press drops no disc of the other player; four in a row end the game", async ({ play }) => {
  const page = await play("Четыре в ряд");
  // The second click of the pair would be yellow's turn, so it has to be ignored.
  await column(page, 4).dblclick();
  await expect(discs(page)).toHaveCount(1);
  // Yellow always answers in column 5. Red, with the first disc already in column 4, gets its
  // fourth there on the last click, when yellow has only three.
  for (const next of [5, 4, 5, 4, 5, 4]) await column(page, next).click();
  await expect(said(page)).toHaveText("Красные победили!");
  await expect(page.locator("[data-column]:enabled")).toHaveCount(0);
  await page.getByRole("button", { name: "Новая партия" }).click();
  await expect(said(page)).toHaveText("Ход: красные");
  await expect(discs(page)).toHaveCount(0);
});

test("the arrow keys lead the fox home through all mazes, and nothing else moves", async ({ play }) => {
  const page = await play("Лабиринт");
  // After the third maze the levels start over: index 3 gives 3 % 3 + 1 = 1, and the size is 5
  // again.
  for (const [level, size] of [5, 7, 9, 5].entries()) {
    await expect(page.getByRole("heading")).toHaveText(`Лабиринт · уровень ${(level % 3) + 1}`);
    await expect(page.locator(".game-board > i")).toHaveCount(size * size);
    // the outer wall
    await page.keyboard.press("ArrowUp");
    // An arrow together with Control is a shortcut and no step. Neither this nor the push against
    // the wall may be counted.
    await page.keyboard.press("Control+ArrowDown");
    await expect(said(page)).toHaveText("Ходов: 0");
    const way = await wayHome(page);
    for (const arrow of way) await page.keyboard.press(arrow);
    // The fox is home already, so this key must change neither the place nor the number of moves.
    await page.keyboard.press("ArrowLeft");
    await expect(said(page)).toHaveText(`Домик найден! Ходов: ${way.length}`);
    await page.getByRole("button", { name: "Следующий лабиринт" }).press("Enter");
  }
});

test.describe("on a turned phone", () => {
  test.use({ viewport: { width: 640, height: 360 }, hasTouch: true, isMobile: true });

  test("a finger leads the fox home by buttons that all stand on the screen, though the text is large", async ({
    play,
  }) => {
    const page = await play("Лабиринт");
    await page.evaluate(() => {
      document.documentElement.style.fontSize = "130%";
    });
    const way = await wayHome(page);
    for (const arrow of way) {
      const button = page.getByRole("button", { name: arrows[arrow].name });
      // Checked before the tap, because tapping scrolls a button into view and would hide that it
      // stood outside the screen.
      await expect(button).toBeInViewport({ ratio: 1 });
      await button.tap();
    }
    await expect(said(page)).toHaveText(`Домик найден! Ходов: ${way.length}`);
    await expect(page.getByRole("button", { name: "Следующий лабиринт" })).toBeInViewport({ ratio: 1 });
  });

  test("a finger that taps twice drops one disc", async ({ play }) => {
    const page = await play("Четыре в ряд");
    await column(page, 7).tap();
    await column(page, 7).tap();
    // Two counted taps would have made it red's turn again.
    await expect(said(page)).toHaveText("Ход: жёлтые");
  });
});

test("colours are sorted through all levels, and each pour can be taken back", async ({ play }) => {
  const page = await play("Переливай цвета");
  const colours = () => page.locator("[data-colour]").evaluateAll((all) => all.map((one) => one.dataset.colour).join());
  const start = await colours();
  // Each pair is one pour: "13" pours from glass 1 into glass 3. Taking a string apart gives its
  // characters, and the number of pairs is the number of moves expected at the end.
  const levels = ["13 21 23", "14 31 23 24 12 31 34", "14 34 23 21 32 13 14"];
  for (const [index, pours] of levels.entries()) {
    for (const [from = "", to = ""] of pours.split(" ")) {
      await glass(page, from).press("Enter");
      await expect(glass(page, from)).toHaveAttribute("aria-pressed", "true");
      await glass(page, to).press("Enter");
      await expect(glass(page, to)).toBeFocused();
    }
    await expect(said(page)).toHaveText(`Уровень пройден! Ходов: ${pours.split(" ").length}`);
    // The last button leads back to the first level, whose colours must then equal those at the
    // start.
    await page.getByRole("button", { name: index < 2 ? "Следующий уровень" : "играть снова" }).press("Enter");
  }
  expect(await colours()).toBe(start);
  // refused: another colour, and the same glass
  for (const number of [1, 2, 1, 1, 1, 3, 2, 1]) await glass(page, number).click();
  await expect(said(page)).toHaveText("Ходов: 2 · выбери стакан");
  // Two moves are taken back; the third press finds nothing to undo and leaves the count at 0.
  for (const left of [1, 0, 0]) {
    await page.getByRole("button", { name: "Отменить ход" }).click();
    await expect(said(page)).toHaveText(`Ходов: ${left} · выбери стакан`);
  }
  expect(await colours()).toBe(start);
});

test.describe("on a first visit over a slow line", () => {
  // the worker would have the code of all tabs
  test.use({ serviceWorkers: "block" });

  test("a game that was left for another tab doesn't go on while that one loads", async ({ play }) => {
    const page = await play("Лабиринт");
    let answer = () => {};
    // The function given to a Promise runs at once, so answer is already the real resolve when the
    // route is set up.
    const asked = new Promise<void>((resolve) => {
      answer = resolve;
    });
    // Holds back the code of the other tab until answer() is called. This has to be in place
    // before that tab is pressed.
    await page.route("**/magic-box.js", async (request) => {
      await asked;
      await request.continue();
    });
    await page.getByRole("button", { name: "← Игры" }).click();
    await page.getByRole("button", { name: "Zuru zer" }).click();
    await expect(said(page)).toHaveText("Загружаем…");
    // The game must be gone during the wait already, not only once the new tab has been drawn.
    await expect(page.locator("[data-game]")).toHaveCount(0);
    answer();
    await expect(page.getByRole("heading").first()).toHaveText("Zuru zer · магическая шкатулка");
  });
});
