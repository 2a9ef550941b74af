import type { Page } from "@playwright/test";

/** The text size that the reader has set in the browser, in percent; before the first page is opened. */
export async function enlarge(page: Page, percent: number): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  const fontSizes = { standard: Math.round(0.16 * percent), fixed: Math.round(0.13 * percent) };
  await devtools.send("Page.setFontSizes", { fontSizes });
}

/** Words that lie over other words. What has scrolled under a bar, or was cut off, lies under nothing. */
export const overlaps = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    // what lets a finger through is found like everything else
    const reach = document.createElement("style");
    reach.textContent = "* { pointer-events: auto !important }";
    document.head.append(reach);

    /** Where the words of a part can be; what is cut off ends there. */
    const roomOf = (part: Element) => {
      const { x, y } = part.getBoundingClientRect();
      const { clientLeft, clientTop, clientWidth, clientHeight } = part;
      const style = getComputedStyle(part);
      const top = Number.parseFloat(style.paddingTop);
      const left = Number.parseFloat(style.paddingLeft);
      const width = clientWidth - left - Number.parseFloat(style.paddingRight);
      const height = clientHeight - top - Number.parseFloat(style.paddingBottom);
      return new DOMRect(x + clientLeft + left, y + clientTop + top, width, height);
    };
    const lines: { part: Element; text: string; left: number; right: number; top: number; bottom: number }[] = [];
    /** Letters fill the middle of their line. */
    const add = (part: Element, text: string, { left, right, top, bottom, height }: DOMRect) =>
      lines.push({ part, text, left, right, top: top + height / 4, bottom: bottom - height / 4 });
    const screen = [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;
    for (const part of screen.querySelectorAll("*")) {
      if (!part.checkVisibility({ visibilityProperty: true, opacityProperty: true })) continue;
      if (part.matches("select, textarea, input:not([type=checkbox], [type=radio], [type=range], [type=file])"))
        add(part, part.ariaLabel || part.id || part.outerHTML.slice(0, 60), roomOf(part));
      else
        for (const node of part.childNodes) {
          if (!(node instanceof Text) || !node.data.trim()) continue;
          const range = new Range();
          range.selectNodeContents(node);
          const end = getComputedStyle(part).textOverflow === "ellipsis" ? roomOf(part).right : Infinity;
          for (const box of range.getClientRects()) {
            const width = Math.min(box.right, end) - box.left;
            add(part, node.data.trim().slice(0, 30), new DOMRect(box.x, box.y, width, box.height));
          }
        }
    }

    /** Whether others scroll under it. */
    const isBar = (part: Element | null): boolean =>
      part !== null &&
      part !== screen &&
      (part.matches(".top") || /fixed|sticky/.test(getComputedStyle(part).position) || isBar(part.parentElement));
    const found = new Set<string>();
    lines.forEach((one, index) => {
      for (const other of lines.slice(index + 1)) {
        const [left, right] = [Math.max(one.left, other.left), Math.min(one.right, other.right)];
        const [top, bottom] = [Math.max(one.top, other.top), Math.min(one.bottom, other.bottom)];
        if (one.part === other.part || right - left < 2 || bottom - top < 1) continue;
        const here = document.elementsFromPoint((left + right) / 2, (top + bottom) / 2);
        const [upper, lower] = [one, other].sort((a, b) => here.indexOf(a.part) - here.indexOf(b.part));
        if (!upper || !lower || !here.includes(upper.part) || !here.includes(lower.part)) continue;
        if (isBar(upper.part) && !isBar(lower.part)) continue;
        found.add(`"${upper.text}" over "${lower.text}"`);
      }
    });
    reach.remove();
    return [...found];
  });
