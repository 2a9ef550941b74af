import { html, type Markup } from "../kit/html";

/**
 * What is seldom needed, under a heading of its own. `chosen` names a line for what is set in there: the form writes it, so
 * that nobody has to unfold the part to know.
 */
export const fold = (title: string, content: Markup, chosen?: string): Markup =>
  html`<details><summary>${
    chosen ? html`<span>${title}<small data-chosen="${chosen}"></small></span>` : title
  }</summary><fieldset>${content}</fieldset></details>`;
