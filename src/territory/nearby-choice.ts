import { elementsOf, html } from "../kit/html";
import { chooseLocationMode, type LocationMode, locationMode } from "./nearby-location";

const modes: Record<LocationMode, string> = {
  off: "Не использовать локацию",
  once: "Определять при открытии QUILBA",
  always: "Всегда, пока QUILBA открыт",
};

/**
 * Adds the choice whether the app may use the position of the device. The choice belongs to the device and takes
 * effect at once, so the form around it neither saves nor resets it.
 */
export function placeNearbyChoice(box: HTMLElement): { refresh(): void } {
  const parts = elementsOf(
    html`<label>Локация для предложений рядом<select autocomplete="off" aria-label="Локация для предложений рядом">${Object.entries(
      modes,
    ).map(([mode, name]) => html`<option value="${mode}">${name}</option>`)}</select></label>
      <p class="hint">Разрешите локацию, чтобы искать интересные объявления, предложения и акции рядом с вами. В режиме «Всегда» она обновляется, пока приложение открыто. Доступ при закрытом сайте браузер не обеспечивает. Разрешение телефона задаётся в его системном окне; изменить его можно в настройках браузера.</p>
      <p class="hint" role="status"></p>`,
  );
  const [label, , status] = parts as [HTMLElement, HTMLElement, HTMLElement];
  const choice = label.querySelector("select") as HTMLSelectElement;

  function refresh(): void {
    choice.value = locationMode();
    for (const option of choice.options) option.defaultSelected = option.selected;
  }

  for (const event of ["input", "change"]) label.addEventListener(event, (own) => own.stopPropagation());
  choice.onchange = () => {
    status.textContent = "";
    chooseLocationMode(choice.value as LocationMode, status);
    refresh();
  };
  refresh();
  box.append(...parts);
  return { refresh };
}
