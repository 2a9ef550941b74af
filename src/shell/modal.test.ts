/*
 * Checks the shared dialog when its content changes hands: a panel opened in the same moment as
 * another closes, and a menu redrawn under the focus. Each test puts its own dialog into the page
 * and removes it at the end.
 */
import { expect, test } from "vitest";
import { openPanel } from "../forms/panel";
import { html } from "../kit/html";
import { keepFocus } from "../kit/keep-focus";
import { createModal } from "./modal";

test("a panel that opens right after another one has closed lives on", async () => {
  const dialog = document.createElement("dialog");
  const body = document.createElement("div");
  dialog.append(body);
  document.body.append(dialog);
  const app = { modal: createModal(dialog, body), getOwner: () => "anna" };
  const open = () => openPanel(app, { title: "Новая заметка", owner: "anna" });
  const first = open();
  first.close();
  // The `close` event of the first panel is still on its way and will find the dialog open again.
  // If it got through, it would end the second panel as well.
  const second = open();
  // the end of the first one is told only now
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([first.life.ended, second.life.ended, second.isCurrent()]).toEqual([true, false, true]);
  second.close();
  await expect.poll(() => second.life.ended).toBe(true);
  dialog.remove();
});

test("a menu that is drawn anew keeps the focus on the pressed button, another one begins at its title", async () => {
  keepFocus();
  const dialog = document.createElement("dialog");
  const body = document.createElement("div");
  dialog.append(body);
  document.body.append(dialog);
  const modal = createModal(dialog, body);
  const show = (title: string, pin: string) =>
    modal(title, html`<button data-do="mute">Без звука</button><button data-do="pin">${pin}</button>`);
  const focused = () => document.activeElement?.textContent;
  show("Переписка", "Закрепить чат");
  const button = dialog.querySelector("[data-do=pin]") as HTMLButtonElement;
  button.focus();
  // A disabled button loses the focus. The poll waits for that, so the next check proves that the
  // focus was given back.
  button.disabled = true;
  await expect.poll(focused).not.toBe("Закрепить чат");
  // The title is the same, so the button is found again although its words have changed.
  show("Переписка", "Открепить чат");
  await expect.poll(focused).toBe("Открепить чат");
  // Another title moves the focus to the heading at once, without a poll.
  show("Ещё", "Открепить чат");
  expect(focused()).toBe("Ещё");
  dialog.remove();
});
