import { elementOf, html } from "../kit/html";
import { findLinks } from "../kit/message-links";

/** Adds a caption to `element` as text, with its web addresses as links. */
export function appendStoryCaption(element: Element, text: string, page: Document = element.ownerDocument): void {
  let end = 0;
  for (const { at, address, target } of findLinks(text)) {
    const link = html`<a href="${target}" target="_blank" rel="noopener noreferrer" style="color:inherit">${address}</a>`;
    element.append(text.slice(end, at), page.adoptNode(elementOf(link)));
    end = at + address.length;
  }
  element.append(text.slice(end));
}
