import { fill, html, type Markup } from "../kit/html";

/** The shared dialog of the page. A call while it is open replaces its content. */
export function createModal(
  dialog: HTMLDialogElement,
  body: HTMLElement,
): (title: string, content: Markup) => HTMLDialogElement {
  let isTaken = false;
  // the event arrives late: if the dialog is already open again, it must not reach the new content
  dialog.addEventListener("close", (event) => {
    if (dialog.open) event.stopImmediatePropagation();
    else isTaken = false;
  });

  return (title, content) => {
    // tells the owner of the old content to clean up
    if (isTaken) dialog.dispatchEvent(new Event("replaced"));
    isTaken = true;
    const isSameMenu = dialog.ariaLabel === title;
    body.classList.remove("market-detail");
    dialog.ariaLabel = title;
    fill(
      body,
      html`<div class="modal-head"><h2 tabindex="-1" autofocus>${title}</h2><button data-close type="button" aria-label="Закрыть">×</button></div>${content}`,
    );
    // The focus has disappeared with the old content. In the same menu `keepFocus` gives it to the same button, whose new
    // words are heard then.
    if (dialog.open) {
      if (!isSameMenu) body.querySelector("h2")?.focus();
    } else {
      dialog.showModal();
      // Chromium keeps the scroll position of the old content
      dialog.scrollTop = 0;
    }
    return dialog;
  };
}
