import { expect, test } from "vitest";
import { elementOf, html } from "../kit/html";
import { animateFilm } from "./film";
import { boatFilm } from "./film-boat";
import { dotFilm } from "./film-dot";
import { seedFilm } from "./film-seed";

/** A wrong name or a step out of order would leave a part in the corner, or stop the whole page. */
test.each([dotFilm, seedFilm, boatFilm])("in «$title» every part has a plan, and every plan a part", (film) => {
  const { picture, moves, loops, lines, seconds } = film;
  const root = elementOf(html`<div><svg viewBox="0 0 320 200">${picture}</svg><i class="film-time"></i>
    <div class="film-words">${lines.map(([, text]) => html`<p>${text}</p>`)}</div></div>`);
  document.body.append(root);
  const parts = new Set([...root.querySelectorAll<SVGElement>("[data-part]")].map((part) => part.dataset.part));
  expect([...parts].sort()).toEqual(["eyes", ...Object.keys(moves), ...Object.keys(loops)].sort());

  const [clock, ...others] = animateFilm(root, film);
  expect(clock.effect?.getComputedTiming().endTime).toBe(seconds * 1000);
  for (const animation of [clock, ...others]) animation.currentTime = seconds * 500;
  const seen = [...root.querySelectorAll(".film-words > p")].filter((line) => getComputedStyle(line).opacity === "1");
  expect(seen).toHaveLength(1);
  root.remove();
});
