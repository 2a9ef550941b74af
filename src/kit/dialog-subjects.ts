import { uuid } from "./ids";

/**
 * Lets dialogs say what they are about, as a question of `ask` does by itself. One begins at the first button or at the
 * title, and would miss the texts between them.
 */
export function describeDialogs(): void {
  /** A dialog that shows something else has a new title. */
  const known = new WeakSet<Element>();
  document.addEventListener("focusin", ({ target }) => {
    if (!(target instanceof Element)) return;
    const dialog = target.closest("dialog:not(.question)");
    const title = dialog?.querySelector("h2");
    if (!dialog || !title || known.has(title)) return;
    known.add(title);
    // what begins at its title is read from there, unless it is a question
    const start = dialog.querySelector(".dialog-actions") ?? target;
    const texts = [...dialog.querySelectorAll("p:not([aria-live=off]), blockquote")].filter(
      (text) => text.compareDocumentPosition(start) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
    for (const text of texts) text.id ||= uuid();
    dialog.setAttribute("aria-describedby", texts.map(({ id }) => id).join(" "));
  });
}
