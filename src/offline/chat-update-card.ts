import { fill, html } from "../kit/html";

/** A card about a new version lives at the end of the chat list, and nowhere else. */

export function placeChatUpdateCard(card: HTMLElement, page: Document = document): boolean {
  const list = page.querySelector(".inbox");
  if (!list) card.remove();
  else if (list.lastElementChild !== card) list.append(card);
  return list !== null;
}

export function styleChatUpdateCard(card: HTMLElement, label: HTMLElement, button: HTMLButtonElement): void {
  card.classList.add("chat-update");
  button.type = "button";
  fill(button, html`<span class="glyph">↻ </span>Обновить QUILBA`);
  card.append(button, label);
}
