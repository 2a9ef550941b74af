/*
 * Gives the page a Back button and one way to close what lies on top. A press first tries the
 * keyboard, then a dialog or an open part, and leaves the screen only if nothing was closed.
 */
import { dismiss } from "../kit/dialogs";
import { closeOpenPart } from "./open-part";

/** The floating Back button and `quilbaDismissDialog`, for every page of the site. */

function dismissTopDialog(): boolean {
  // With several open dialogs the last one in the document counts as the topmost.
  const dialog = [...document.querySelectorAll<HTMLDialogElement>("dialog[open]")].at(-1);
  if (!dialog) return closeOpenPart();
  dismiss(dialog);
  return true;
}

function mountBackButton(): void {
  // Running this again adds no second button.
  if (document.querySelector("#quilbaFloatingNav")) return;
  const nav = document.createElement("nav");
  nav.id = "quilbaFloatingNav";
  nav.setAttribute("aria-label", "Возврат и главная");
  const button = document.createElement("button");
  button.type = "button";
  button.setAttribute("aria-label", "Назад");
  const sign = document.createElement("span");
  sign.setAttribute("aria-hidden", "true");
  sign.textContent = "‹";
  const caption = document.createElement("small");
  caption.textContent = "Назад";
  button.append(sign, caption);
  button.onclick = () => {
    // A result of true ends the press, so one press closes one thing. A missing function counts as
    // nothing closed.
    if (window.quilbaDismissKeyboard?.() || window.quilbaDismissDialog?.()) return;
    if (window.quilbaBack) window.quilbaBack();
    else location.href = "/#chats";
  };
  nav.append(button);
  const bar = document.querySelector(".bottom");
  bar?.classList.add("has-back");
  (bar ?? document.body).append(nav);
}

window.quilbaDismissDialog = dismissTopDialog;
document.addEventListener("keydown", ({ key, isComposing }) => {
  // A modal dialog handles Escape itself, and during composition the key belongs to the input
  // method.
  if (key === "Escape" && !isComposing && !document.querySelector("dialog:modal")) closeOpenPart();
});
mountBackButton();
