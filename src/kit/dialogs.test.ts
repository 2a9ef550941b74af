import { expect, test } from "vitest";
import { openDialog } from "./dialogs";
import { html } from "./html";

test("the second half of a double click presses nothing in the dialog that the first one has opened", () => {
  const dialog = openDialog(html`<dialog><button type="button" data-close>Закрыть</button></dialog>`);
  const press = (detail: number) =>
    dialog.querySelector("button")?.dispatchEvent(new MouseEvent("click", { detail, bubbles: true, cancelable: true }));
  press(2);
  expect(dialog.open).toBe(true);
  press(1);
  expect(dialog.open).toBe(false);
});
