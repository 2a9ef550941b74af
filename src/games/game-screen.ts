import { elementsOf, type Markup } from "../kit/html";

function takeAttributes(element: Element, fresh: Element): void {
  for (const name of element.getAttributeNames()) if (!fresh.hasAttribute(name)) element.removeAttribute(name);
  for (const { name, value } of fresh.attributes)
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
}

/** The element at each place stays, and takes over what the fresh one there has. */
function patchParts(there: Element, wanted: readonly Node[]): void {
  for (const [place, part] of wanted.entries()) {
    const old = there.childNodes[place];
    if (!old) there.append(part);
    else if (old.isEqualNode(part)) continue;
    else if (old instanceof Element && part instanceof Element && old.nodeName === part.nodeName) {
      takeAttributes(old, part);
      patchParts(old, [...part.childNodes]);
    } else old.replaceWith(part);
  }
  while (there.childNodes.length > wanted.length) there.lastChild?.remove();
}

/**
 * Draws a game anew after each move. The pressed button keeps the focus; when it is disabled or gone, `area` gets it, so
 * that keys still reach the game, and is heard by the name of the game. Texts in fields stay.
 */
export function drawGame(area: HTMLElement, screen: Markup): void {
  const pressed = document.activeElement;
  const wasInside = pressed !== area && area.contains(pressed);
  if (!area.hasAttribute("tabindex")) area.tabIndex = -1;
  patchParts(area, elementsOf(screen));
  const title = area.querySelector("h1");
  if (title) Object.assign(area, { role: "group", ariaLabel: title.textContent });
  if (wasInside && (!area.contains(pressed) || pressed?.matches(":disabled"))) area.focus({ preventScroll: true });
}
