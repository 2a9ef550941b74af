import { html, type Markup } from "../kit/html";

export type Choice = readonly [value: string, words: string];

/** A labelled field in which one of the choices is chosen. */
export const choiceField = (label: string, name: string, choices: readonly Choice[], chosen = ""): Markup =>
  html`<label>${label}<select name="${name}" autocomplete="off">${choices.map(
    ([value, words]) => html`<option value="${value}"${value === chosen && html` selected`}>${words}</option>`,
  )}</select></label>`;
