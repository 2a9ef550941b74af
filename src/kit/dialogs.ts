import { elementOf, html, type Markup } from "./html";

let isDropping = false;

/**
 * The second half of a double click that has opened or closed a dialog would press whatever lies there now: on a phone
 * the links of the bottom bar lie under most answers.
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

/** Shows a dialog of its own over whatever is open. It has a button with `data-close`, and leaves the page when it closes. */
export function openDialog(markup: Markup): HTMLDialogElement {
  const dialog = elementOf(markup) as HTMLDialogElement;
  dialog.addEventListener("close", () => dialog.remove());
  dialog.addEventListener("click", (event) => {
    if (!(event.target instanceof Element) || !event.target.closest("[data-close]")) return;
    // the button of one dialog must not close another one below it
    event.stopPropagation();
    dismiss(dialog);
  });
  dropHalfClicks();
  document.body.append(dialog);
  dialog.showModal();
  return dialog;
}

/** Closes a dialog for the user. It may refuse, or ask first. */
export function dismiss(dialog: HTMLDialogElement): void {
  if (dialog.dispatchEvent(new Event("cancel", { cancelable: true })) && dialog.open) dialog.close();
}

/** The dialog goes with what it was opened for: it looks after each change in the page. */
export function closeWhenGone(dialog: HTMLDialogElement, isCurrent: () => boolean): void {
  const changes = new MutationObserver(() => isCurrent() || dialog.close());
  changes.observe(document.body, { childList: true, subtree: true });
  dialog.addEventListener("close", () => changes.disconnect());
}

/** A press beside the dialog closes it, too. */
export function closeFromOutside(dialog: HTMLDialogElement): void {
  dialog.addEventListener("click", ({ target, clientX: x, clientY: y }) => {
    const { left, right, top, bottom } = dialog.getBoundingClientRect();
    if (target === dialog && (x < left || x > right || y < top || y > bottom)) dismiss(dialog);
  });
}

export interface Question {
  title: string;
  text: string;
  /** The word on the button that agrees. */
  yes: string;
  no?: string;
  /** What is agreed to can't be taken back. */
  isHarmful?: boolean;
  /** What has to be found out first: until it stands there, nobody can agree. */
  finding?: { waiting: string; text: Promise<string> };
  /** What is asked about may be gone before the answer: the question then goes, too. */
  isCurrent?: () => boolean;
}

/** One question at a time. Whatever closes it but the button that agrees means no. */
export async function ask({
  title,
  text,
  yes,
  no = "Отмена",
  isHarmful,
  finding,
  isCurrent,
}: Question): Promise<boolean> {
  if (document.querySelector(".question")) return false;
  const dialog = openDialog(html`<dialog class="question" aria-label="${title}">
    <h2>${title}</h2>
    <p>${text}</p>
    ${finding && html`<p role="status">${finding.waiting}</p>`}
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
