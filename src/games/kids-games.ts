import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { playColors, playFind, playShapes } from "./choice-games";
import { renderConnect } from "./connect-game";
import { renderCups } from "./cups-game";
import { gameHere, isPlaceOfGame, leavePlace, takePlace } from "./game-place";
import { drawGame } from "./game-screen";
import { renderMaze } from "./maze-game";
import { playMemory } from "./memory-game";
import { playOrder } from "./order-game";
import { type SmallGame, smallGame } from "./small-game";
import { playTiles } from "./tiles-game";
import { playLetter, playWord } from "./word-games";

/** «KVI Kids»: games that run on the device. Nothing is sent, and a game ends when one leaves it. */

/** Draws a game into `root` and gives the function that ends it. `back` leads to the menu. */
type RenderGame = (root: HTMLElement, back: () => void, title: string) => () => void;

function showCartoons({ ask, draw }: SmallGame): void {
  ask(html`Откройте нашу библиотеку — просмотр внутри QUILBA.`);
  draw(html`<a class="primary" href="/cartoons.html"><span class="glyph">▶ </span>Открыть библиотеку мультфильмов</a>`);
}

type Game = [id: string, icon: string, title: string, ages: string, render: RenderGame];

const games: Game[] = [
  ["connect", "🔴", "Четыре в ряд", "6–15 · вдвоём", renderConnect],
  ["maze", "🦊", "Лабиринт", "5–15", renderMaze],
  ["cups", "🥤", "Переливай цвета", "6–15", renderCups],
  ["colors", "🎨", "Найди цвет", "1–4 · со взрослым", smallGame("colors", playColors)],
  ["shapes", "●", "Подбери форму", "2–6", smallGame("shapes", playShapes)],
  ["memory", "🃏", "Найди пару", "4–10", smallGame("memory", playMemory)],
  ["tiles", "▦", "Пятнашки", "7–15", smallGame("fifteen", playTiles)],
  ["order", "🔢", "Числа по порядку", "5–10", smallGame("order", playOrder)],
  ["find", "🔎", "Найди предмет", "2–6", smallGame("find", playFind)],
  ["letter", "А", "Пропущенная буква", "5–9", smallGame("letter", playLetter)],
  ["word", "✎", "Угадай слово", "7–15", smallGame("word", playWord)],
  ["cartoons", "▶", "Мультфильмы", "Со взрослым", smallGame("cartoons", showCartoons)],
];

const menuScreen = html`
  <h1>KVI Kids · игры</h1>
  <p class="hint">Возраст — ориентир. В 1–3 года играйте вместе со взрослым короткими занятиями. Без чата, покупок и отправки результатов. Нет таймера и штрафов.</p>
  <nav class="games" aria-label="Выбрать игру">${games.map(
    ([id, icon, title, ages]) =>
      html`<button type="button" data-game="${id}"><span aria-hidden="true">${icon}</span><b>${title}</b><small>${ages}</small></button>`,
  )}</nav>`;

/** Leads from the game that is being played to the menu. */
let toMenu: (() => void) | null = null;

function followBack(): void {
  if (isPlaceOfGame()) return;
  if (toMenu) toMenu();
  // a game that was left by a button still has its entry, also when another tab is open by now: Back passes over it
  else history.back();
}

/** Draws the menu. Answers with a function that ends the game that is being played. */
export function renderKids(root: HTMLElement): () => void {
  let played: string | undefined;
  let endGame: (() => void) | null = null;

  function leaveGame(): void {
    if (endGame) leavePlace();
    endGame?.();
    endGame = null;
    toMenu = null;
  }

  function play([id, , title, , render]: Game): void {
    played = id;
    endGame = render(root, showMenu, title);
    toMenu = showMenu;
    root.scrollIntoView();
  }

  function showMenu(): void {
    leaveGame();
    drawGame(root, menuScreen);
    // the focus returns to the game that was left
    root.querySelector<HTMLElement>(`[data-game="${played}"]`)?.focus();
    for (const game of games) {
      const [id] = game;
      const button = root.querySelector(`[data-game="${id}"]`) as HTMLElement;
      button.onclick = () => {
        takePlace(id);
        play(game);
      };
    }
  }

  const life = createLifetime();
  life.own(leaveGame);
  // the next tab has another name
  life.own(() => Object.assign(root, { role: null, ariaLabel: null }));
  // it outlives this tab; a second listener of the same function is none
  window.addEventListener("popstate", followBack);
  let pressedIn: (() => void) | null = null;
  const dropHalfPress = (event: MouseEvent) => {
    if (event.detail < 2) pressedIn = endGame;
    else if (endGame !== pressedIn) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  // the second half of a double press would hit whatever the next screen has in that place
  life.listen(document, "click", dropHalfPress, { capture: true });
  // a key held down repeats itself: nobody has made these moves
  life.listen(root, "keydown", (event) => {
    if (event.repeat && event.key === "Enter") event.preventDefault();
  });
  window.quilbaBack = async () => (endGame ? showMenu() : location.replace("/#chats"));
  // the page was loaded again during a game
  const interrupted = games.find(([id]) => id === gameHere());
  if (interrupted) play(interrupted);
  else showMenu();
  return life.end;
}
