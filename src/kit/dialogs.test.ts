import { afterEach, expect, test } from "vitest";
import { openDialog } from "./dialogs";
import { elementOf, html } from "./html";

const below = elementOf(html`<button type="button">Ниже</button>`);
afterEach(() => below.remove());

function press(button: Element | null, detail: number): void {
  button?.dispatchEvent(new MouseEvent("click", { detail, bubbles: true, cancelable: true }));
}

test("a double click that opens or closes a dialog presses nothing of what lies there then", () => {
  let presses = 0;
  document.body.append(below);
  below.onclick = () => {
    presses += 1;
  };
  press(below, 1);
  const dialog = openDialog(html`<dialog><button type="button" data-close>Закрыть</button></dialog>`);
  const close = dialog.querySelector("button");
  press(close, 2);
  expect(dialog.open).toBe(true);
  press(close, 1);
  expect(dialog.open).toBe(false);
  press(below, 2);
  expect(presses).toBe(1);
  press(below, 1);
  press(below, 2);
  expect(presses).toBe(3);
});
