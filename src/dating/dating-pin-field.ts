import { html, type Markup } from "../kit/html";

/** Four digits that nobody reads over one's shoulder, and no browser keeps. */
export const pinField = (name: string, label: string): Markup =>
  html`<label class="pin-code">${label}<input name="${name}" type="password" inputmode="numeric" pattern="[0-9]{4}" minlength="4" maxlength="4" required autocomplete="off"></label>`;
