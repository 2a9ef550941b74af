import { cutText } from "./cut-text";
import { elementOf, html, type Markup } from "./html";

let isDropping = false;

/**
 * Ignores the second click of a double click when the first one has opened or closed a dialog. It would press whatever
 * is at that place now: on a phone usually the bottom bar.
 */
function dropHalfClicks(): void {
  if (isDropping) return;
  isDropping = true;
  const findDialog = () => [...document.querySelectorAll("dialog:modal")].at(-1);
  let pressedIn = findDialog();
  document.addEventListener(
    "click",
    (event) => {
      const dialog = findDialog();
      if (event.detail < 2) pressedIn = dialog;
      else if (dialog !== pressedIn) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
    },
    { capture: true },
  );
}

/** Shows a new dialog above all others. A button with `data-close` closes it, and the closed dialog leaves the page. */
export function openDialog(markup: Markup): HTMLDialogElement {
  const dialog = elementOf(markup) as HTMLDialogElement;
  dialog.addEventListener("close", () => dialog.remove());
  dialog.addEventListener("click", (event) => {
    if (!(event.target instanceof Element) || !event.target.closest("[data-close]")) return;
    // keeps the press from also closing a dialog below this one
    event.stopPropagation();
    dismiss(dialog);
  });
  dropHalfClicks();
  document.body.append(dialog);
  dialog.showModal();
  return dialog;
}

/** Closes a dialog as the Escape key does: its `cancel` listeners can prevent it, for example to ask first. */
export function dismiss(dialog: HTMLDialogElement): void {
  if (dialog.dispatchEvent(new Event("cancel", { cancelable: true })) && dialog.open) dialog.close();
}

/** Closes the dialog once `isCurrent` is false, which is checked after each change in the page. */
export function closeWhenGone(dialog: HTMLDialogElement, isCurrent: () => boolean): void {
  const changes = new MutationObserver(() => isCurrent() || dialog.close());
  changes.observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ["open", "disabled", "data-sending"],
  });
  dialog.addEventListener("close", () => changes.disconnect());
}

/** Lets a press outside the dialog close it, too. */
export function closeFromOutside(dialog: HTMLDialogElement): void {
  dialog.addEventListener("click", ({ target, clientX: x, clientY: y }) => {
    const { left, right, top, bottom } = dialog.getBoundingClientRect();
    if (target === dialog && (x < left || x > right || y < top || y > bottom)) dismiss(dialog);
  });
}

const mostSigns = 120;

/** What a question is about, in the words of its row or its author: the dialog covers them, and their beginning is enough. */
export const subject = (words: string, id?: string): Markup =>
  html`<blockquote${id && html` id="${id}"`} dir="auto">${words.length > mostSigns ? `${cutText(words, mostSigns)}…` : words}</blockquote>`;

/** The words that describe a button, and so tell its row from others. */
export const wordsOf = (button: Element): string =>
  (button.getAttribute("aria-describedby") ?? "")
    .split(" ")
    .flatMap((id) => document.getElementById(id)?.textContent.trim() || [])
    .join(" · ");

export interface Question {
  title: string;
  /** What it is about, where neither title nor text say it. */
  about?: string;
  text: string;
  /** The text of the button that agrees. */
  yes: string;
  no?: string;
  /** Marks the button that agrees as dangerous, for actions that can't be undone. */
  isHarmful?: boolean;
  /** A text that still has to be loaded. Until it is shown, the user can't agree. */
  finding?: { waiting: string; text: Promise<string> };
  /** The question closes when this becomes false, for example because its subject was deleted. */
  isCurrent?: () => boolean;
}

/** Asks the user a question. Only the button that agrees means yes. A second question at the same time gets a no. */
export async function ask({
  title,
  about,
  text,
  yes,
  no = "Отмена",
  isHarmful,
  finding,
  isCurrent,
}: Question): Promise<boolean> {
  if (document.querySelector(".question")) return false;
  const dialog =
    openDialog(html`<dialog class="question" aria-label="${title}" aria-describedby="subject question found">
    <h2>${title}</h2>
    ${about && subject(about, "subject")}
    <p id="question">${text}</p>
    ${finding && html`<p id="found" role="status">${finding.waiting}</p>`}
    <form method="dialog" class="dialog-actions"><button class="secondary" value="">${no}</button><button class="primary${isHarmful && html` danger`}" value="yes"${finding && html` disabled`}>${yes}</button></form>
  </dialog>`);
  if (isCurrent) closeWhenGone(dialog, isCurrent);
  void finding?.text.then((found) => {
    dialog.querySelector("[role=status]")?.replaceChildren(found);
    dialog.querySelector("[disabled]")?.removeAttribute("disabled");
  });
  return new Promise((resolve) => {
    dialog.addEventListener("close", () => resolve(dialog.returnValue === "yes"));
  });
}
