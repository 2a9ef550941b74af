import type { Lifetime } from "./lifetime";

/** The browser asks before the page is left while it does something that would end with it. */
export function askBeforeLeaving(life: Lifetime, isBusy: () => boolean = () => true): void {
  life.listen(window, "beforeunload", (event) => {
    // a page that its account has left goes at once
    if (!document.body.hidden && isBusy()) event.preventDefault();
  });
}
