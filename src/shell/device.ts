import { phoneLayout } from "./phone-layout";

/** Adapts the page to the device: to the on-screen keyboard, the open conversation, the menu and the message field. */

const root = document.documentElement;
const shell = document.querySelector<HTMLElement>(".shell");
const main = document.querySelector<HTMLElement>("#main");
const menu = document.querySelector<HTMLDetailsElement>(".header-actions");

/** The height of the page above the on-screen keyboard. It doesn't depend on the zoom. */
function freeHeight(): number {
  const { height, scale } = window.visualViewport ?? { height: innerHeight, scale: 1 };
  return Math.round(height * scale * 10) / 10;
}

/** Makes the app as high as the space above the on-screen keyboard. */
function fitHeight(): void {
  if (window.visualViewport && matchMedia(phoneLayout).matches)
    root.style.setProperty("--app-height", `${freeHeight()}px`);
  else root.style.removeProperty("--app-height");
  markKeyboard();
}

/** The height without the on-screen keyboard, at the current width of the screen. */
const whole = { width: 0, height: 0 };

/** Hides the bottom bar while the on-screen keyboard is open, which only the height of the page tells. */
function markKeyboard(): void {
  const free = freeHeight();
  if (whole.width !== innerWidth) Object.assign(whole, { width: innerWidth, height: 0 });
  const isWriting = document.activeElement?.matches("input, textarea") === true;
  if (!isWriting || free > whole.height) whole.height = free;
  // the browser's own bars, which also change the height, are lower than 150 px
  root.classList.toggle("keyboard-up", isWriting && whole.height - free > 150);
}

const twoPanes = ".messenger, .feed, .notebook, .calls-page, .calendar";

/** Sets classes for the style sheets. With `:has()` the browser would check the whole page after each new message. */
function markScreen(): void {
  const screen = main?.firstElementChild;
  const messenger = document.querySelector(".messenger");
  shell?.classList.toggle("has-messenger", messenger !== null);
  shell?.classList.toggle("has-market", screen?.matches(".market") === true);
  shell?.classList.toggle("thread-open", messenger?.classList.contains("open") === true);
  // while a screen loads, the head of the page keeps its place
  if (screen && !screen.matches('.starting, [aria-busy="true"]'))
    shell?.classList.toggle("has-panes", screen.matches(twoPanes));
}

function growMessageField(event: Event): void {
  const field = event.target;
  if (!(field instanceof HTMLTextAreaElement) || field.id !== "messageInput") return;
  field.style.setProperty("--demo-message-height", "32px");
  const height = Math.min(84, Math.max(32, field.scrollHeight));
  field.style.setProperty("--demo-message-height", `${height}px`);
}

fitHeight();
window.visualViewport?.addEventListener("resize", fitHeight);
window.addEventListener("resize", fitHeight);

if (main) {
  // the class that tells of an open conversation changes on a child of `main`
  new MutationObserver(markScreen).observe(main, { childList: true, subtree: true, attributeFilter: ["class"] });
  markScreen();
}

document.addEventListener("click", (event) => {
  if (!menu?.open || !(event.target instanceof Element)) return;
  if (!event.target.closest(".header-actions") || event.target.closest(".header-menu :is(a, button)"))
    menu.open = false;
});
document.addEventListener("input", growMessageField);
document.addEventListener("focusin", growMessageField);
// waits, because the focus may move to another field
document.addEventListener("focusout", () => setTimeout(markKeyboard));
if (/android/i.test(navigator.userAgent)) document.body.classList.add("quilba-android");
