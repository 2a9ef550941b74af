import { html } from "../kit/html";
import { at, type Film, face, leap } from "./film";

/** The film about the dot and the ring of the app's logo. */

const ground = 152;

export const dotFilm: Film = {
  title: "Точка ищет дом",
  seconds: 27,
  lines: [
    [0, "Жила-была точка. Она искала себе дом."],
    [5.5, "«У меня углы, — сказал квадрат. — Ты о них стукнешься»."],
    [12, "«А у меня тесно», — вздохнул треугольник."],
    [17.5, "«А я круглое, как и ты! — сказало кольцо. — Давай дружить?»"],
    [22.5, "С тех пор они всегда рядом."],
  ],
  picture: html`
    <rect width="320" height="200" fill="#cfe0d5"/>
    <g data-part="hills" fill="#b9d3c1"><circle cx="60" cy="250" r="120"/><circle cx="260" cy="270" r="130"/><circle cx="470" cy="250" r="115"/></g>
    <path d="M0 165h320v35H0z" fill="#8fbb9d"/>
    <g data-part="world" stroke="#203d31" stroke-width="2.5" stroke-linejoin="round" stroke-linecap="round">
      <g data-part="square"><rect x="-42" y="-84" width="84" height="84" rx="4" fill="#57a4f2"/>${face(-8, -46, 1.5)}</g>
      <g data-part="triangle"><path d="M0-98 56 0H-56z" fill="#ed8a9c"/>${face(-5, -32, 1.3)}</g>
      <g data-part="ring"><circle cy="-47" r="42" fill="#f4f5ef"/><circle cy="-47" r="29" fill="#cfe0d5"/>${face(-4, -48, 1.3)}</g>
      <g data-part="joy" fill="#f3c72b"><circle cx="-62" cy="-70" r="4"/><circle cx="-40" cy="-108" r="5" fill="#ed8a9c"/><circle cx="0" cy="-122" r="4" fill="#57a4f2"/><circle cx="42" cy="-106" r="5"/><circle cx="64" cy="-68" r="4" fill="#ed8a9c"/></g>
      <g data-part="dot"><circle r="13" fill="#dfff00"/>${face(2, -2, 0.7)}</g>
    </g>`,
  moves: {
    world: [
      [9.2, at(0, 0)],
      [11.2, at(-220, 0)],
      [15.2, at(-220, 0)],
      [17.2, at(-440, 0)],
    ],
    hills: [
      [9.2, at(0, 0)],
      [11.2, at(-50, 0)],
      [15.2, at(-50, 0)],
      [17.2, at(-100, 0)],
    ],
    dot: [
      ...leap(1.2, 1.9, [50, ground], [50, ground], 24),
      ...leap(3, 3.7, [50, ground], [88, ground], 26),
      ...leap(3.8, 4.5, [88, ground], [126, ground], 26),
      ...leap(4.6, 5.3, [126, ground], [164, ground], 26),
      // the dot tries to get in, and bounces back
      ...leap(6.6, 7, [164, ground], [178, ground - 12], 8),
      ...leap(7, 7.6, [178, ground - 12], [146, ground], 12),
      ...leap(9, 10.4, [146, ground], [322, ground], 118),
      ...leap(10.6, 11.3, [322, ground], [352, ground], 26),
      ...leap(14.8, 16.2, [352, ground], [520, ground], 124),
      ...leap(16.4, 17.1, [520, ground], [568, ground], 26),
      ...leap(20.6, 22.2, [568, ground], [686, ground], 118),
      ...leap(23, 23.6, [686, ground], [686, ground], 22),
      ...leap(24.2, 24.8, [686, ground], [686, ground], 22),
    ],
    square: [
      [7, at(234, 165)],
      [7.3, at(234, 165, 4)],
      [7.7, at(234, 165, -4)],
      [8.1, at(234, 165, 4)],
      [8.5, at(234, 165)],
    ],
    triangle: [
      [12.4, at(432, 165)],
      [13.2, at(432, 165, 0, 0.94, 1.06)],
      [14.2, at(432, 165, 0, 1.08, 0.88)],
      [14.8, at(432, 165)],
    ],
    ring: [
      ...leap(18, 18.6, [650, 165], [650, 165], 14),
      ...leap(18.8, 19.4, [650, 165], [650, 165], 14),
      ...leap(23.6, 24.2, [650, 165], [650, 165], 14),
      ...leap(24.8, 25.4, [650, 165], [650, 165], 14),
    ],
    joy: [
      [22.4, { ...at(650, 165, 0, 0), easing: "ease-out" }],
      [23.2, at(650, 165, 0, 1.1)],
      [23.6, at(650, 165)],
    ],
  },
  loops: {},
};
