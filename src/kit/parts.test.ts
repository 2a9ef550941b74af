/*
 * Puts a button into the document and an input into a separate form, to show that `partsOf`
 * searches only below its root.
 */
import { expect, test } from "vitest";
import { elementOf, html } from "./html";
import { partsOf } from "./parts";

test("finds what stands in its own root, and names what is missing there", () => {
  document.body.append(elementOf(html`<button class="primary"></button>`));
  const form = elementOf(html`<form><input></form>`);
  const part = partsOf(form);
  expect(part("input")).toBe(form.firstChild);
  expect(() => part(".primary")).toThrow(".primary");
});
