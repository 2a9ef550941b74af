import { html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";
import { bandButtons, playBoard } from "./board-game";

/** The ways out of a cell. `wall` is its bit in the cell's mask, `opposite` the bit of the same wall seen from beyond. */
export const steps = {
  up: { right: 0, down: -1, wall: 1, opposite: 4 },
  right: { right: 1, down: 0, wall: 2, opposite: 8 },
  down: { right: 0, down: 1, wall: 4, opposite: 1 },
  left: { right: -1, down: 0, wall: 8, opposite: 2 },
} as const;

type Direction = keyof typeof steps;

const closed = 15;

/**
 * The walls of a new maze, a mask for each cell, row by row from the top. Between any two cells there is exactly one
 * way, and none leads outside. The same random numbers give the same maze.
 */
export function mazePath(size: number, random: () => number = Math.random): number[] {
  const walls = Array<number>(size * size).fill(closed);
  const way = [0];
  for (let cell = way.at(-1); cell !== undefined; cell = way.at(-1)) {
    const column = cell % size;
    const row = Math.floor(cell / size);
    const open = Object.values(steps).flatMap((step) => {
      const inside = Math.min(column + step.right, row + step.down) >= 0;
      const next = (row + step.down) * size + column + step.right;
      // a cell that was never entered still has all its walls
      const isNew = inside && column + step.right < size && walls[next] === closed;
      return isNew ? [{ ...step, next }] : [];
    });
    const chosen = open[Math.floor(random() * open.length)];
    if (chosen) {
      walls[cell] = (walls[cell] ?? closed) & ~chosen.wall;
      walls[chosen.next] = closed & ~chosen.opposite;
      way.push(chosen.next);
    } else way.pop();
  }
  return walls;
}

const sizes = [5, 7, 9];

interface Walk {
  level: number;
  size: number;
  walls: number[];
  fox: number;
  moves: number;
}

function startLevel(level: number): Walk {
  const size = sizes[level] ?? 5;
  return { level, size, walls: mazePath(size), fox: 0, moves: 0 };
}

function isWalk(kept: unknown): kept is Walk {
  if (!isRecord(kept) || !Array.isArray(kept.walls)) return false;
  const { level, size, walls, fox, moves } = kept;
  const isInside = typeof fox === "number" && fox in walls;
  const isMaze = walls.length === Number(size) ** 2 && walls.every(Number.isInteger);
  return isInside && isMaze && sizes[Number(level)] === size && Number.isInteger(moves);
}

const isHome = ({ size, fox }: Walk) => fox === size * size - 1;

/** The fox one cell on; the same walk when a wall stands there or the house is reached. */
function walkOn(walk: Walk, direction: Direction): Walk {
  const { right, down, wall } = steps[direction];
  if (isHome(walk) || (walk.walls[walk.fox] ?? closed) & wall) return walk;
  return { ...walk, fox: walk.fox + down * walk.size + right, moves: walk.moves + 1 };
}

const sides = ["top", "right", "bottom", "left"];
const arrows: [Direction, sign: string, name: string][] = [
  ["up", "↑", "Вверх"],
  ["left", "←", "Влево"],
  ["down", "↓", "Вниз"],
  ["right", "→", "Вправо"],
];
const keys: Partial<Record<string, Direction>> = {
  ArrowUp: "up",
  ArrowRight: "right",
  ArrowDown: "down",
  ArrowLeft: "left",
};

/** The place of the fox and the open ways, for players who don't see the maze. */
function whereabouts({ size, walls, fox }: Walk): string {
  const open = arrows.filter(([direction]) => !((walls[fox] ?? closed) & steps[direction].wall));
  const place = (cell: number) => `ряд ${Math.floor(cell / size) + 1}, столбец ${(cell % size) + 1}`;
  const ways = open.map(([, , name]) => name.toLowerCase()).join(", ");
  return `Лисёнок: ${place(fox)}. Можно: ${ways}. Домик: ${place(size * size - 1)}.`;
}

function drawWalk(walk: Walk): Markup {
  const { level, size, walls, fox, moves } = walk;
  const home = isHome(walk);
  const cells = walls.map((mask, cell) => {
    const closedSides = sides.filter((_, side) => mask & (1 << side)).join(" ");
    const guest = cell === fox ? html`<span class="fox">🦊</span>` : cell === walls.length - 1 && html`<span>🏠</span>`;
    return html`<i data-walls="${closedSides}">${guest}</i>`;
  });
  return html`<section class="game maze">
  <h1>Лабиринт · уровень ${level + 1}</h1>
  <p>Проведи лисёнка к домику. Стены нельзя пересекать. Нажимай стрелки под полем или на клавиатуре.</p>
  <div class="game-board" style="--size:${size}">${cells}</div>
  ${bandButtons("Новый")}
  ${arrows.map(([direction, sign, name]) => html`<button class="arrow" type="button" data-step="${direction}" aria-label="${name}"${home && html` disabled`}>${sign}</button>`)}
  <p role="status">${home && "Домик найден! "}Ходов: ${moves}</p>
  <p class="unseen" aria-live="polite">${whereabouts(walk)}</p>
  ${home && html`<button class="primary" type="button" data-command="next">Следующий лабиринт</button>`}
</section>`;
}

export function renderMaze(root: HTMLElement, back: () => void): () => void {
  const { life, move } = playBoard(root, back, {
    first: startLevel(0),
    isState: isWalk,
    draw: drawWalk,
    press(walk, { command, step }) {
      if (command === "again") return startLevel(walk.level);
      if (command === "next") return startLevel((walk.level + 1) % sizes.length);
      return step ? walkOn(walk, step as Direction) : walk;
    },
  });
  life.listen(root, "keydown", (event) => {
    const direction = keys[event.key];
    // with these keys the arrows belong to the browser
    if (!direction || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    move((walk) => walkOn(walk, direction));
  });
  root.focus({ preventScroll: true });
  return life.end;
}
