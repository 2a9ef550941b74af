import { elementOf, html } from "../kit/html";
import { openingFailed } from "./message-notification-controller";

/**
 * The bar that offers a pressed notification which can't be opened now. `open` answers whether it has come to that. What
 * this gives shows the bar, or takes it back.
 */
export function createDeferredMessage(
  open: () => Promise<boolean>,
  notice: (text: string) => void,
): (isOffered: boolean) => void {
  let bar: HTMLElement | undefined;

  function createBar(): HTMLElement {
    const bar =
      elementOf(html`<section data-message-notification-pending role="status"><span>Сообщение из уведомления</span>
      <button type="button">Открыть</button><button type="button">Позже</button></section>`);
    const [now, later] = bar.getElementsByTagName("button");
    if (now)
      now.onclick = async () => {
        now.disabled = true;
        const isOpen = await open();
        now.disabled = false;
        if (!isOpen && !bar.hidden) notice(openingFailed);
      };
    if (later)
      later.onclick = () => {
        bar.hidden = true;
      };
    document.querySelector(".shell")?.prepend(bar);
    return bar;
  }

  return function showDeferredMessage(isOffered) {
    if (isOffered) bar ??= createBar();
    if (bar) bar.hidden = !isOffered;
  };
}
