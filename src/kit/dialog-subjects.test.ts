/*
 * Opens dialogs of both kinds and reads their description the way a screen reader would, by
 * following the ids in `aria-describedby` to the texts.
 */
import { expect, test } from "vitest";
import { createModal } from "../shell/modal";
import { describeDialogs } from "./dialog-subjects";
import { openDialog } from "./dialogs";
import { html, type Markup } from "./html";

// One listener on the document serves both tests. It has to be there before a dialog opens,
// because the focus that opening brings sets the description.
describeDialogs();

const readDescription = (dialog: HTMLDialogElement) =>
  (dialog.getAttribute("aria-describedby") ?? "")
    .split(" ")
    .map((id) => document.getElementById(id)?.textContent ?? "")
    .join(" ");

test("a dialog tells what stands above its first button", () => {
  const dialog = openDialog(
    html`<dialog><h2>Нет связи</h2><p>Позвонить по SIM?</p><button data-close>Закрыть</button><p>По тарифу</p><button>Позвонить</button></dialog>`,
  );
  expect(readDescription(dialog)).toBe("Позвонить по SIM?");
  // The second paragraph now stands above the focused button, but the title is already known, so
  // the description stays as it was.
  dialog.querySelector<HTMLElement>("button:last-child")?.focus();
  expect(readDescription(dialog)).toBe("Позвонить по SIM?");
  dialog.close();
});

test("the shared dialog tells a question as a whole, and leaves a long text to whoever reads it", () => {
  const element = document.createElement("dialog");
  const body = document.createElement("div");
  element.append(body);
  document.body.append(element);
  const modal = createModal(element, body);
  const describe = (title: string, content: Markup) => readDescription(modal(title, content));
  const answer = html`<div class="dialog-actions"><button>Удалить</button></div>`;
  // With `dialog-actions` the texts are counted up to the buttons, wherever the focus is. The
  // second content has none, and no paragraph stands before its focused element. Its new title
  // makes the same dialog be described again, which empties the old description.
  expect(describe("Удалить у всех?", html`<p>Копии сохранятся.</p>${answer}`)).toBe("Копии сохранятся.");
  expect(describe("О группе", html`<p>Три дня у Ладоги</p><button>Участники</button>`)).toBe("");
  element.remove();
});
