import { html, type Markup } from "../kit/html";

/** A short film: a drawn picture whose parts move by a plan. */

/** How a part looks at this second. In between it goes over from one look to the next. */
export type Step = readonly [second: number, look: Keyframe];

export interface Film {
  title: string;
  seconds: number;
  /** The lines to read aloud, each from its second on. */
  lines: readonly (readonly [second: number, text: string])[];
  /** 320 × 200. Each part that moves has its name in `data-part`, and is drawn around the point 0, 0. */
  picture: Markup;
  moves: Record<string, readonly Step[]>;
  /** Movements that repeat; the last step ends a round. Parts of one name take turns. */
  loops: Record<string, readonly Step[]>;
}

/** The look of a part that stands at this point, turned by so many degrees and stretched by so much. */
export const at = (x: number, y: number, turn = 0, width = 1, height = width): Keyframe => ({
  transform: `translate(${x}px, ${y}px) rotate(${turn}deg) scale(${width}, ${height})`,
});

/** A leap from point to point over this height: the part ducks, flies and lands softly. */
export function leap(from: number, to: number, [x, y]: Point, [toX, toY]: Point, height: number): Step[] {
  const pause = (to - from) * 0.15;
  return [
    [from, at(x, y)],
    [from + pause, { ...at(x, y, 0, 1.15, 0.8), easing: "ease-out" }],
    [(from + to) / 2, { ...at((x + toX) / 2, Math.min(y, toY) - height, 0, 0.95, 1.08), easing: "ease-in" }],
    [to - pause, at(toX, toY, 0, 1.15, 0.8)],
    [to, at(toX, toY)],
  ];
}
type Point = readonly [x: number, y: number];

/** Two eyes and a smile. */
export const face = (x: number, y: number, size = 1): Markup =>
  html`<g transform="translate(${x} ${y}) scale(${size})"><g data-part="eyes" fill="#203d31" stroke="none"><circle cx="-7" r="2.6"/><circle cx="7" r="2.6"/></g><path d="M-5 6.5q5 4.5 10 0" fill="none"/></g>`;

const blink: readonly Step[] = [
  [0, at(0, 0)],
  [3, at(0, 0)],
  [3.1, at(0, 0, 0, 1, 0.1)],
  [3.2, at(0, 0)],
];

/** A part keeps its first look until its first step, and its last one to the end. */
function keyframesOf(steps: readonly Step[], seconds: number): Keyframe[] {
  const [first, last] = [steps[0]?.[1] ?? {}, steps.at(-1)?.[1] ?? {}];
  const held: Step[] = [[0, first], ...steps, [seconds, last]];
  return held.map(([second, look]) => ({ easing: "ease-in-out", ...look, offset: second / seconds }));
}

const fadeSeconds = 0.3;
const shown = { opacity: 1 };
const gone = { opacity: 0 };

function stepsOfLine(lines: Film["lines"], index: number): Step[] {
  const [from, next] = [lines[index]?.[0] ?? 0, lines[index + 1]?.[0]];
  const coming: Step[] = from > 0 ? [[from, gone]] : [];
  const going: Step[] =
    next === undefined
      ? []
      : [
          [next - fadeSeconds, shown],
          [next, gone],
        ];
  return [...coming, [from > 0 ? from + fadeSeconds : 0, shown], ...going];
}

/**
 * Makes the browser's animations for all that moves below `root`, paused at the beginning. The first one lasts as long as
 * the film: it moves the line that shows how far the film is.
 */
export function animateFilm(root: Element, film: Film): [clock: Animation, ...Animation[]] {
  const ms = film.seconds * 1000;
  const animatePart = (part: Element, steps: readonly Step[]) =>
    part.animate(keyframesOf(steps, film.seconds), { duration: ms, fill: "both" });
  const partsOf = (name: string) => [...root.querySelectorAll(`[data-part="${name}"]`)];

  const clock = (root.querySelector(".film-time") as Element).animate(
    { transform: ["scaleX(0)", "scaleX(1)"] },
    { duration: ms, fill: "both" },
  );
  const lines = [...root.querySelectorAll(".film-words > *")];
  const animations = [
    ...lines.map((line, index) => animatePart(line, stepsOfLine(film.lines, index))),
    ...Object.entries(film.moves).flatMap(([name, steps]) => partsOf(name).map((part) => animatePart(part, steps))),
    ...Object.entries({ eyes: blink, ...film.loops }).flatMap(([name, steps]) => {
      const round = steps.at(-1)?.[0] ?? 1;
      return partsOf(name).map((part, turn, { length }) =>
        part.animate(keyframesOf(steps, round), {
          duration: round * 1000,
          iterations: Number.POSITIVE_INFINITY,
          delay: (-turn / length) * round * 1000,
        }),
      );
    }),
  ];
  for (const animation of [clock, ...animations]) animation.pause();
  return [clock, ...animations];
}
