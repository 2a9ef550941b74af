import { html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";
import { bandButtons, playBoard } from "./board-game";

/** Four in a row, for two at one screen. The board has 7 columns and 6 rows, its places are counted row by row from the top. */

const columns = 7;
const rows = 6;

/** 0 is an empty place, 1 a red disc, 2 a yellow one. */
export type Disc = 0 | 1 | 2;

/** Rows and columns to the next place of a line: right, down, and down to either side. */
const directions = [
  [0, 1],
  [1, 0],
  [1, 1],
  [1, -1],
] as const;

/** Who has four in a row on a board given row by row from the top; 0: nobody yet. */
export function connectWinner(board: readonly Disc[]): Disc {
  for (const [cell, disc] of board.entries()) {
    if (disc === 0) continue;
    const row = Math.floor(cell / columns);
    const column = cell % columns;
    for (const [down, right] of directions) {
      const end = column + 3 * right;
      if (row + 3 * down >= rows || end < 0 || end >= columns) continue;
      if ([1, 2, 3].every((step) => board[cell + step * (down * columns + right)] === disc)) return disc;
    }
  }
  return 0;
}

interface Match {
  board: Disc[];
  turn: 1 | 2;
  /** The place of the disc that fell last. */
  last?: number;
}

const newMatch = (): Match => ({ board: Array<Disc>(columns * rows).fill(0), turn: 1 });

const isMatch = (kept: unknown): kept is Match =>
  isRecord(kept) &&
  Array.isArray(kept.board) &&
  kept.board.length === columns * rows &&
  kept.board.every((disc) => [0, 1, 2].includes(disc)) &&
  (kept.turn === 1 || kept.turn === 2);

/** The lowest empty place of a column. */
const freePlace = (board: readonly Disc[], column: number) =>
  board.findLastIndex((disc, place) => disc === 0 && place % columns === column);

function drop({ board, turn }: Match, column: number): Match {
  const last = freePlace(board, column);
  return { board: board.map((disc, place) => (place === last ? turn : disc)), turn: turn === 1 ? 2 : 1, last };
}

/** What lies in a column, for players who don't see it. */
function discsIn(board: readonly Disc[], column: number): string {
  const discs = board.filter((disc, place) => disc !== 0 && place % columns === column).reverse();
  return discs.length > 0
    ? `Снизу вверх: ${discs.map((disc) => (disc === 1 ? "красная" : "жёлтая")).join(", ")}`
    : "Пусто";
}

function drawMatch({ board, turn, last }: Match): Markup {
  const winner = connectWinner(board);
  const isFull = !board.includes(0);
  const drops = Array.from({ length: columns }, (_, column) => {
    const isClosed = winner !== 0 || board[column] !== 0;
    return html`<button type="button" data-column="${column}" style="grid-column:${column + 1}/${column + 2}" aria-label="Опустить фишку в столбец ${column + 1}" aria-describedby="column${column}"${isClosed && html` disabled`}>↓</button><span id="column${column}" hidden>${discsIn(board, column)}</span>`;
  });
  const discs = board.map(
    (disc, place) =>
      html`<i data-disc="${disc}"${place === last && html` class="last" style="--row:${Math.floor(place / columns)}"`}></i>`,
  );
  const status = winner
    ? `${winner === 1 ? "Красные" : "Жёлтые"} победили!`
    : isFull
      ? "Ничья!"
      : `Ход: ${turn === 1 ? "красные" : "жёлтые"}`;
  return html`<section class="game connect">
  <h1>Четыре в ряд · вдвоём</h1>
  <p>Играйте вдвоём на одном экране. Нажми стрелку над столбцом: фишка падает вниз. Собери четыре своего цвета по горизонтали, вертикали или диагонали.</p>
  <div class="game-board">${drops}${discs}</div>
  <p role="status" data-disc="${winner || (isFull ? 0 : turn)}">${status}</p>
  ${bandButtons("Новая партия")}
</section>`;
}

export const renderConnect = (root: HTMLElement, back: () => void): (() => void) =>
  playBoard(root, back, {
    first: newMatch(),
    isState: isMatch,
    draw: drawMatch,
    press(match, { command, column }, { detail }) {
      if (command === "again") return newMatch();
      // the second half of a double press would be the other player's move
      return column && detail < 2 ? drop(match, Number(column)) : match;
    },
  }).life.end;
