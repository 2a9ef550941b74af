import { phoneLayout } from "./phone-layout";

/** Fits the frame round the screens to the device: the keyboard's room, the open conversation, the menu, the field. */

const root = document.documentElement;
const shell = document.querySelector<HTMLElement>(".shell");
const main = document.querySelector<HTMLElement>("#main");
const menu = document.querySelector<HTMLDetailsElement>(".header-actions");

/** What the on-screen keyboard leaves free of the page. Zoomed in, one sees less of that, but it is no smaller. */
function freeHeight(): number {
  const { height, scale } = window.visualViewport ?? { height: innerHeight, scale: 1 };
  return Math.round(height * scale * 10) / 10;
}

/** The shell is as high as what the on-screen keyboard leaves free. */
function fitHeight(): void {
  if (window.visualViewport && matchMedia(phoneLayout).matches)
    root.style.setProperty("--app-height", `${freeHeight()}px`);
  else root.style.removeProperty("--app-height");
  markKeyboard();
}

/** The free height before somebody began to write, at this width of the screen. */
const whole = { width: 0, height: 0 };

/** The bar of sections makes room for the words while the on-screen keyboard is up. No browser names that moment. */
function markKeyboard(): void {
  const free = freeHeight();
  if (whole.width !== innerWidth) Object.assign(whole, { width: innerWidth, height: 0 });
  const isWriting = document.activeElement?.matches("input, textarea") === true;
  if (!isWriting || free > whole.height) whole.height = free;
  // the browser's own bars, which come and go, are lower than any keyboard
  root.classList.toggle("keyboard-up", isWriting && whole.height - free > 150);
}

/** Classes, because a style that asks what lies deep in the page is worked out again with every message that comes. */
function markMessenger(): void {
  const messenger = document.querySelector(".messenger");
  shell?.classList.toggle("has-messenger", messenger !== null);
  shell?.classList.toggle("thread-open", messenger?.classList.contains("open") === true);
  shell?.classList.toggle("has-feed", main?.firstElementChild?.classList.contains("feed") === true);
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
  // the messenger marks itself on an element right below the screen area
  new MutationObserver(markMessenger).observe(main, { childList: true, subtree: true, attributeFilter: ["class"] });
  markMessenger();
}

document.addEventListener("click", (event) => {
  if (!menu?.open || !(event.target instanceof Element)) return;
  if (!event.target.closest(".header-actions") || event.target.closest(".header-menu :is(a, button)"))
    menu.open = false;
});
document.addEventListener("input", growMessageField);
document.addEventListener("focusin", growMessageField);
// the focus may go on to another field
document.addEventListener("focusout", () => setTimeout(markKeyboard));
if (/android/i.test(navigator.userAgent)) document.body.classList.add("quilba-android");
