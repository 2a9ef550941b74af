import { foldOpenForm } from "../forms/kept-content";

/**
 * Back leads to the page before, as it stood there: to a search with all that it has found. `home` is for people who come
 * from outside.
 */
export function leadBack(home: string): void {
  async function goBack(): Promise<void> {
    if (document.referrer.startsWith(location.origin) && history.length > 1) history.back();
    else location.replace(home);
  }
  window.quilbaBack = async () => {
    if (!foldOpenForm()) await goBack();
  };
  document.querySelector(".top > [data-icon=back]")?.addEventListener("click", (event) => {
    event.preventDefault();
    void goBack();
  });
}
