import { fill, html } from "../kit/html";
import { messageOf } from "../kit/records";

/** In the place of a list that can't be shown. What stands around it, as the form that it is searched with, still works. */
export function showListFailure(place: HTMLElement, error: unknown, again: () => void): void {
  fill(
    place,
    html`<div class="empty" role="alert"><h2>Не удалось загрузить</h2><p>${messageOf(error, "Не удалось загрузить данные")}</p>
      <button class="primary" type="button">Попробовать снова</button></div>`,
  );
  (place.querySelector("button") as HTMLButtonElement).onclick = again;
}
