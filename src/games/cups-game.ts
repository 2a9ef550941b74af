import { html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";
import { bandButtons, playBoard } from "./board-game";

/** Layers of colour in a glass, from the bottom to the top. */
type Glass = number[];

const glassCapacity = 3;

/** Pours all layers of the top colour that fit. Refuses, and changes nothing, where the colours or the room don't allow it. */
export function pour(bottles: Glass[], from: number, to: number, capacity = glassCapacity): boolean {
  const source = bottles[from];
  const target = bottles[to];
  const colour = source?.at(-1);
  if (from === to || !source || !target || colour === undefined || target.length >= capacity) return false;
  if (target.length > 0 && target.at(-1) !== colour) return false;
  while (source.at(-1) === colour && target.length < capacity) {
    source.pop();
    target.push(colour);
  }
  return true;
}

const levels: readonly (readonly Glass[])[] = [
  [[0, 0, 1], [1, 1, 0], [], []],
  [[0, 1, 2], [1, 2, 0], [2, 0, 1], [], []],
  [[0, 1, 0], [2, 1, 2], [1, 2, 0], [], []],
];

/** As somebody hears them who doesn't see the glasses. */
const colours = ["розовый", "голубой", "жёлтый"];

interface Play {
  level: number;
  glasses: Glass[];
  selected: number | null;
  /** The glasses before each pour. */
  history: Glass[][];
}

const startLevel = (level: number): Play => ({
  level,
  glasses: structuredClone(levels[level] ?? []) as Glass[],
  selected: null,
  history: [],
});

const isGlass = (value: unknown): value is Glass =>
  Array.isArray(value) && value.length <= glassCapacity && value.every((colour) => colour in colours);

function isPlay(kept: unknown): kept is Play {
  if (!isRecord(kept) || !Array.isArray(kept.history)) return false;
  const { level, glasses, selected, history } = kept;
  const count = levels[Number(level)]?.length;
  const areGlasses = (value: unknown) => Array.isArray(value) && value.length === count && value.every(isGlass);
  return [glasses, ...history].every(areGlasses) && (selected === null || Number(selected) < Number(count));
}

/** Every colour stands alone in a full glass. */
const isSorted = (glasses: readonly Glass[]) =>
  glasses.every((glass) => glass.length === 0 || (glass.length === glassCapacity && new Set(glass).size === 1));

/** Takes a glass in the hand, or pours the one in the hand into it. */
function pressGlass(play: Play, glass: number): Play {
  const { selected, history } = play;
  if (selected === null) return { ...play, selected: play.glasses[glass]?.length ? glass : null };
  const glasses = structuredClone(play.glasses);
  if (!pour(glasses, selected, glass)) return { ...play, selected: null };
  return { ...play, glasses, selected: null, history: [...history, play.glasses] };
}

function undo(play: Play): Play {
  const glasses = play.history.at(-1);
  return glasses ? { ...play, glasses, selected: null, history: play.history.slice(0, -1) } : play;
}

function drawPlay({ level, glasses, selected, history }: Play): Markup {
  const sorted = isSorted(glasses);
  const isLast = level === levels.length - 1;
  const layers = Array.from({ length: glassCapacity }, (_, layer) => glassCapacity - 1 - layer);
  const hint = selected === null ? "выбери стакан" : "выбери, куда перелить";
  return html`<section class="game cups">
  ${bandButtons("Начать заново")}<button class="secondary" type="button" data-command="undo" data-icon="reply"><span class="glyph">↶ </span>Отменить ход</button>
  <h1>Переливай цвета · уровень ${level + 1}</h1>
  <p>Нажми стакан, затем другой. Перелить можно в пустой стакан или поверх такого же цвета. Собери каждый цвет в отдельном полном стакане.</p>
  <div class="game-board">${glasses.map(
    (glass, index) =>
      html`<button type="button" data-glass="${index}" aria-label="Стакан ${index + 1}" aria-pressed="${index === selected}" aria-describedby="glass${index}">${layers.map((layer) => html`<i data-colour="${glass[layer]}"></i>`)}<span id="glass${index}" hidden>${
        glass.length > 0
          ? `Сверху вниз: ${[...glass]
              .reverse()
              .map((colour) => colours[colour])
              .join(", ")}`
          : "Пусто"
      }</span></button>`,
  )}</div>
  <p role="status">${sorted ? `Уровень пройден! Ходов: ${history.length}` : `Ходов: ${history.length} · ${hint}`}</p>
  ${sorted && html`<button class="primary" type="button" data-command="next">${isLast ? "Все уровни пройдены — играть снова" : "Следующий уровень"}</button>`}
</section>`;
}

export const renderCups = (root: HTMLElement, back: () => void): (() => void) =>
  playBoard(root, back, {
    first: startLevel(0),
    isState: isPlay,
    draw: drawPlay,
    press(play, { command, glass }) {
      if (command === "again") return startLevel(play.level);
      if (command === "undo") return undo(play);
      if (command === "next") return startLevel((play.level + 1) % levels.length);
      return glass ? pressGlass(play, Number(glass)) : play;
    },
  }).life.end;
