import { html, type Markup } from "../kit/html";

/** A field for four digits that nobody can read on the screen, and no browser keeps. */
export const pinField = (name: string, label: string): Markup =>
  html`<label class="pin-code">${label}<input name="${name}" type="password" inputmode="numeric" pattern="[0-9]{4}" minlength="4" maxlength="4" required autocomplete="off"></label>`;

/** The button that leads from a side screen back to the section. */
export const backButton = (id: string, label: string): Markup =>
  html`<button id="${id}" class="text-button" data-icon="back" type="button">${label}</button>`;
