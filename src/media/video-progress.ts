import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";

/**
 * Covers the app while a video is prepared. `show` takes the progress from 0 to 1; `cancelled` fails when the user
 * cancels.
 */
export function openVideoProgress(life: Lifetime): { show: (share: number) => void; cancelled: Promise<never> } {
  const title = "Подготовка видео";
  const dialog = openDialog(html`<dialog aria-label="${title}">
    <h2>${title}</h2>
    <p>Сжатие на устройстве. Оставьте приложение открытым; обработка может длиться столько же, сколько видео.</p>
    <div class="progress"><progress max="100" value="0" aria-label="${title}"></progress><span>0%</span></div>
    <button class="secondary" type="button">Отменить</button>
  </dialog>`);
  life.own(() => {
    dialog.close();
    dialog.remove();
  });
  const bar = dialog.querySelector("progress") as HTMLProgressElement;
  const words = dialog.querySelector("span") as HTMLElement;
  return {
    show(share) {
      const percent = Math.min(100, Math.round(share * 100));
      if (bar.value === percent) return;
      bar.value = percent;
      words.textContent = `${percent}%`;
    },
    cancelled: new Promise((_, reject) => {
      const cancel = (event: Event) => {
        event.preventDefault();
        reject(new Error("Подготовка отменена"));
      };
      dialog.querySelector("button")?.addEventListener("click", cancel);
      // the second Back in a row closes the dialog without a "cancel" event
      for (const type of ["cancel", "close"]) dialog.addEventListener(type, cancel);
    }),
  };
}
