/*
 * Feeds real mutation records to the filter and compares the ids that come out, in the order in
 * which the changes were made.
 */
import { expect, test } from "vitest";
import { changedElements } from "./changed-elements";
import { elementOf, html } from "./html";

test("only marked elements that came, went or changed are looked at", () => {
  const card = (name: string) => elementOf(html`<p id="${name}" data-mark><b data-mark id="${name} inner"></b></p>`);
  const page = elementOf(html`<div><i data-mark id="still"></i><i id="changed"></i></div>`);
  const gone = card("gone");
  page.append(gone);
  // The callback can stay empty because `takeRecords` empties the queue before the observer would
  // deliver it.
  const seen = new MutationObserver(() => undefined);
  seen.observe(page, { childList: true, subtree: true, attributes: true });
  const names = () => Array.from(changedElements(seen.takeRecords(), "[data-mark]"), ({ id }) => id);

  page.append("text", document.createElement("hr"));
  expect(names()).toEqual([]);
  gone.remove();
  page.prepend(card("new"));
  // Attribute records aren't matched against the mark, so this element counts even after losing
  // it. Its two records give one name, since the result is a set.
  page.querySelector("#changed")?.removeAttribute("data-mark");
  page.querySelector("#changed")?.setAttribute("title", "");
  expect(names()).toEqual(["gone", "gone inner", "new", "new inner", "changed"]);
});
