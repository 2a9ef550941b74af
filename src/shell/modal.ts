import { fill, html, type Markup } from "../kit/html";

/** The one dialog of the page. A second call replaces the content of the open dialog. */
export function createModal(
  dialog: HTMLDialogElement,
  body: HTMLElement,
): (title: string, content: Markup) => HTMLDialogElement {
  let isTaken = false;
  // the event comes a moment after the end: whoever has opened the dialog anew by then must not take it for his own
  dialog.addEventListener("close", (event) => {
    if (dialog.open) event.stopImmediatePropagation();
    else isTaken = false;
  });

  return (title, content) => {
    // whoever had drawn into it learns that his part is over
    if (isTaken) dialog.dispatchEvent(new Event("replaced"));
    isTaken = true;
    body.classList.remove("market-detail");
    fill(
      body,
      html`<div class="modal-head"><h2 tabindex="-1" autofocus>${title}</h2><button data-close type="button" aria-label="Закрыть">×</button></div>${content}`,
    );
    // the pressed button has gone with the old content
    if (dialog.open) body.querySelector("h2")?.focus();
    else {
      dialog.showModal();
      // Chromium goes to the place at which the last content was left
      dialog.scrollTop = 0;
    }
    return dialog;
  };
}
