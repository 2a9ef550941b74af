import { html, type Markup } from "./html";
import { findLinks } from "./message-links";

/** The text of a message, with links instead of web addresses. */
export function messageTextHtml(text: string | null | undefined): Markup {
  const source = text ?? "";
  const parts: (string | Markup)[] = [];
  let end = 0;
  for (const { at, address, target } of findLinks(source)) {
    parts.push(
      source.slice(end, at),
      html`<a href="${target}" target="_blank" rel="noopener noreferrer">${address}</a>`,
    );
    end = at + address.length;
  }
  return html`${parts}${source.slice(end)}`;
}
