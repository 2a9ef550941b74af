import { html } from "../kit/html";
import { at, type Film, face } from "./film";

const stars = [
  [34, 30],
  [78, 58],
  [118, 22],
  [160, 50],
  [196, 26],
  [20, 74],
].map(([x = 0, y = 0]) => html`<g transform="translate(${x} ${y})"><circle data-part="star" r="2"/></g>`);

/** Waves of 40 from side to side, with one more that comes in. */
const sea = (top: number) => `M-40 ${top}${"q10-7 20 0t20 0".repeat(10)}V204H-40z`;

export const boatFilm: Film = {
  title: "Кораблик плывёт домой",
  seconds: 29,
  lines: [
    [0, "Кораблик весь день плавал по морю и плывёт домой."],
    [6.5, "Вдруг стемнело. Где же берег?"],
    [12.5, "Маяк проснулся и зажёг свет."],
    [17, "«Сюда, кораблик, сюда!»"],
    [23.5, "Вот и дом. Спокойной ночи!"],
  ],
  picture: html`
    <rect width="320" height="200" fill="#c9dcea"/>
    <g data-part="sun"><circle r="20" fill="#f3c72b" stroke="#203d31" stroke-width="2.5"/></g>
    <g stroke="#203d31" stroke-width="2.5" stroke-linejoin="round" stroke-linecap="round">
      <path d="M222 160q14-26 44-26 34 0 62 30z" fill="#8fbb9d"/>
      <path d="M258 136l5-68h20l5 68z" fill="#f4f5ef"/><path d="M259.8 112l1.6-22h23.2l1.6 22z" fill="#d93636"/><path d="M255 68h36M262 68V50h22v18M259 50l14-13 14 13z" fill="#d93636"/><rect x="262" y="51" width="22" height="16" fill="#f4f5ef"/>
      <path d="M0 0h320v200H0z" data-part="night" fill="#14233f" stroke="none"/>
      <g data-part="far"><path d="${sea(158)}" fill="#4c8fc9"/></g>
      <g data-part="boat"><g data-part="rock"><path d="M0-8V-52M0-50 26-16H0zM-4-44-22-16H-4z" fill="#f4f5ef"/><path d="M-38-10h76L26 12h-52z" fill="#f08c3a"/><g data-part="awake">${face(0, -1, 0.9)}</g><path data-part="asleep" d="M-10-1q3.5 3 7 0M3-1q3.5 3 7 0" fill="none"/></g></g>
      <g data-part="near"><path d="${sea(172)}" fill="#2f74b5"/></g>
      <path d="M0 0h320v200H0z" data-part="dusk" fill="#14233f" stroke="none"/>
      <g data-part="stars" fill="#f4f5ef" stroke="none">${stars}</g>
      <g data-part="moon" fill="#f4f5ef" stroke="none"><path d="M6-18A18 18 0 1 0 18 6 15 15 0 0 1 6-18z"/></g>
      <g data-part="beam" stroke="none"><g data-part="sweep" fill="#ffe98a"><path d="M0 0-290 22v50z" opacity=".5"/></g></g>
      <g data-part="lamp"><rect x="-11" y="-8" width="22" height="16" fill="#ffe98a"/></g>
    </g>`,
  moves: {
    sun: [
      [1, at(70, 44)],
      [8, at(40, 190)],
    ],
    night: [
      [5, { opacity: 0 }],
      [9, { opacity: 0.82 }],
    ],
    // sea and boat stay lighter, or nobody would see them
    dusk: [
      [5, { opacity: 0 }],
      [9, { opacity: 0.3 }],
    ],
    stars: [
      [7.5, { opacity: 0 }],
      [10, { opacity: 1 }],
    ],
    moon: [
      [8, { ...at(110, 76), opacity: 0 }],
      [11, { ...at(110, 52), opacity: 1 }],
    ],
    lamp: [
      [12.6, { ...at(273, 59), opacity: 0 }],
      [13, { ...at(273, 59), opacity: 1 }],
    ],
    beam: [
      [13, { ...at(273, 59, 0, 0), opacity: 1 }],
      [14, { ...at(273, 59), opacity: 1 }],
      [24.5, { ...at(273, 59), opacity: 1 }],
      [26, { ...at(273, 59), opacity: 0.35 }],
    ],
    boat: [
      [0, at(40, 162)],
      [6.5, at(112, 162)],
      [8.5, at(122, 162)],
      [10, at(106, 162, 0, -1, 1)],
      [12, at(100, 162, 0, -1, 1)],
      [14, at(104, 162)],
      [16.5, at(112, 162)],
      [23, at(204, 162)],
    ],
    awake: [
      [25, { opacity: 1 }],
      [25.6, { opacity: 0 }],
    ],
    asleep: [
      [25, { opacity: 0 }],
      [25.6, { opacity: 1 }],
    ],
  },
  loops: {
    far: [
      [0, { ...at(0, 0), easing: "linear" }],
      [6, at(40, 0)],
    ],
    near: [
      [0, { ...at(0, 0), easing: "linear" }],
      [3.6, at(40, 0)],
    ],
    rock: [
      [0, at(0, 0, -4)],
      [1.4, at(0, 3, 4)],
      [2.8, at(0, 0, -4)],
    ],
    star: [
      [0, at(0, 0)],
      [1.2, at(0, 0, 0, 0.5)],
      [2.4, at(0, 0)],
    ],
    sweep: [
      [0, at(0, 0, -3)],
      [2, at(0, 0, 5)],
      [4, at(0, 0, -3)],
    ],
  },
};
