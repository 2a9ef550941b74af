import { fill, html } from "../kit/html";
import { messageOf } from "../kit/records";

/** Says in the place of a list why that can't be shown. The rest of the screen, as its search, goes on working. */
export function showListFailure(place: HTMLElement, error: unknown, again: () => void): void {
  fill(
    place,
    html`<div class="empty" role="alert"><h2>Не удалось загрузить</h2><p>${messageOf(error, "Не удалось загрузить данные")}</p>
      <button class="primary" type="button">Попробовать снова</button></div>`,
  );
  (place.querySelector("button") as HTMLButtonElement).onclick = again;
}
