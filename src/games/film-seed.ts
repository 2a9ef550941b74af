import { html } from "../kit/html";
import { at, type Film, face } from "./film";

const petals = Array.from(
  { length: 12 },
  (_, turn) => html`<ellipse cy="-25" rx="7.5" ry="14" transform="rotate(${turn * 30})"/>`,
);
const rays = Array.from({ length: 8 }, (_, turn) => html`<path d="M0-33v-9" transform="rotate(${turn * 45})"/>`);
const drops = [-34, 17, -17, 34, 0].map(
  (x) => html`<g transform="translate(${x} 0)"><path data-part="drop" d="M0 0v9"/></g>`,
);

export const seedFilm: Film = {
  title: "Семечко",
  seconds: 29,
  lines: [
    [0, "Упало в землю семечко. Темно там и тихо."],
    [5.5, "Пришла туча и полила его дождём."],
    [12, "Выглянуло солнце и согрело землю."],
    [17, "Семечко проснулось и потянулось вверх."],
    [23.5, "«Здравствуй, подсолнух!» — прожужжала пчела."],
  ],
  picture: html`
    <rect width="320" height="200" fill="#d3e5f0"/>
    <g fill="#b9d3c1"><circle cx="50" cy="220" r="100"/><circle cx="270" cy="230" r="100"/></g>
    <g stroke="#203d31" stroke-width="2.5" stroke-linejoin="round" stroke-linecap="round">
      <g data-part="sun"><g data-part="rays" fill="none">${rays}</g><circle r="25" fill="#f3c72b"/>${face(0, -2, 1.1)}</g>
      <g data-part="stem"><path d="M0 0Q-7-45 0-92" fill="none" stroke="#203d31" stroke-width="9"/><path d="M0 0Q-7-45 0-92" fill="none" stroke="#4fa36b" stroke-width="4.5"/></g>
      <g data-part="left"><path d="M0 0Q-16-22-42-16-32 6 0 0z" fill="#4fa36b"/></g>
      <g data-part="right"><path d="M0 0Q16-22 42-16 32 6 0 0z" fill="#4fa36b"/></g>
      <g data-part="flower"><g fill="#f3c72b">${petals}</g><circle r="18" fill="#c98a4b"/>${face(0, -2, 1)}</g>
      <path d="M34 157q-1-9-6-14M38 157q1-12 0-19M42 157q2-8 8-12M262 161q-1-9-6-14M266 161q1-12 0-19M270 161q2-8 8-12" fill="none" stroke="#3c8457"/>
      <path d="M-4 158q82-7 164 0t164 0v46H-4z" fill="#a9764a"/>
      <g data-part="seed"><path d="M0-17q13 12 11 23-3 9-11 9T-11 6q-2-11 11-23z" fill="#f4f5ef"/>${face(0, 2, 0.6)}</g>
      <g data-part="cloud"><g data-part="rain" stroke="#2374c4" fill="none" transform="translate(0 24)">${drops}</g><path d="M-40 20a17 17 0 0 1-3-33 24 24 0 0 1 44-9 20 20 0 0 1 30 15 14 14 0 0 1 4 27z" fill="#f4f5ef"/>${face(-3, 1, 1.1)}</g>
      <g data-part="bee"><g data-part="buzz"><ellipse cx="-3" cy="-11" rx="5" ry="8" fill="#f4f5ef" transform="rotate(-18)"/><ellipse cx="5" cy="-11" rx="5" ry="8" fill="#f4f5ef" transform="rotate(14)"/><ellipse rx="13" ry="9" fill="#f3c72b"/><path d="M2-8.5v17M8-7v14" fill="none"/><circle cx="-6" cy="-2" r="1.8" fill="#203d31" stroke="none"/></g></g>
    </g>`,
  moves: {
    seed: [
      [0.8, { ...at(160, 44, -20), easing: "ease-in" }],
      [2.6, at(160, 176, 340)],
      [3.1, at(160, 176, 360)],
      [17, at(160, 176, 360)],
      [17.4, at(160, 176, 360, 1.2)],
      [18, at(160, 176, 360)],
    ],
    cloud: [
      [4.5, at(-70, 52)],
      [7, at(160, 52)],
      [11.5, at(160, 52)],
      [14, at(390, 52)],
    ],
    rain: [
      [7, { opacity: 0 }],
      [7.4, { opacity: 1 }],
      [11, { opacity: 1 }],
      [11.4, { opacity: 0 }],
    ],
    sun: [
      [11.8, at(262, 236)],
      [15, at(262, 46)],
    ],
    stem: [
      [17.8, at(160, 160, 0, 1, 0)],
      [21, at(160, 160)],
    ],
    left: [
      [19.4, at(157, 122, 40, 0)],
      [20.8, at(157, 122)],
    ],
    right: [
      [20, at(157, 108, -40, 0)],
      [21.4, at(157, 108)],
    ],
    flower: [
      [20.8, at(160, 68, -60, 0)],
      [22.2, at(160, 68, 6, 1.12)],
      [22.8, at(160, 68)],
      [25.8, at(160, 68)],
      [26.3, at(160, 68, -7)],
      [26.8, at(160, 68, 7)],
      [27.3, at(160, 68)],
    ],
    bee: [
      [22.6, at(350, 40)],
      [24, at(280, 92)],
      [25.4, at(212, 62)],
    ],
  },
  loops: {
    rays: [
      [0, { ...at(0, 0), easing: "linear" }],
      [12, at(0, 0, 90)],
    ],
    drop: [
      [0, { ...at(0, 0), easing: "linear" }],
      [0.8, at(0, 78)],
    ],
    buzz: [
      [0, at(0, -3)],
      [0.35, at(0, 3)],
      [0.7, at(0, -3)],
    ],
  },
};
