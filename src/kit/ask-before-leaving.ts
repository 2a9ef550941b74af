import type { Lifetime } from "./lifetime";

/** Lets the browser ask before the page is closed, while `isBusy`. */
export function askBeforeLeaving(life: Lifetime, isBusy: () => boolean = () => true): void {
  life.listen(window, "beforeunload", (event) => {
    // a hidden page has signed out and must close without a question
    if (!document.body.hidden && isBusy()) event.preventDefault();
  });
}
