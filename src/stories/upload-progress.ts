/*
 * Shows how far a file has been sent, as a bar and one line of text inside the form. The caller
 * passes its progress events to `update` and reports the end with `done` or `fail`. These share
 * one bar and one line, and do nothing once the line has left the page or the form shows another
 * publication.
 */
import { decimal } from "../kit/formats";
import { elementOf, fill, html } from "../kit/html";

/** The progress of a publication's upload, shown above the button of its form. */

export interface UploadProgressOptions {
  /** False when the form has changed, and shows another publication. */
  isCurrent?: () => boolean;
}

const bytesPerMiB = 1024 * 1024;

export function createUploadProgress(
  form: HTMLFormElement,
  { isCurrent = () => form.isConnected }: UploadProgressOptions = {},
) {
  let block = form.querySelector<HTMLElement>("[data-publication-upload]");
  if (!block) {
    block = elementOf(html`<div role="status" data-progress data-publication-upload></div>`);
    form.insertBefore(block, form.querySelector(":scope > [type=submit]"));
  }
  fill(
    block,
    html`<progress max="100" value="0" aria-label="Загрузка файла"></progress><p>Начинаем загрузку файла…</p>`,
  );
  const bar = block.querySelector("progress") as HTMLProgressElement;
  const line = block.querySelector("p") as HTMLElement;
  const isShown = () => isCurrent() && line.isConnected;

  return {
    update({ loaded, total, lengthComputable }: Pick<ProgressEvent, "loaded" | "total" | "lengthComputable">): void {
      if (!isShown()) return;
      // Without a usable total, the bar loses its value and becomes indeterminate. Setting
      // `bar.value` later makes it determinate again.
      if (!lengthComputable || total <= 0) {
        bar.removeAttribute("value");
        line.textContent = `Передано ${decimal(loaded / bytesPerMiB)} МиБ…`;
        return;
      }
      // The total is above zero here. Rounding can reach 100 early: 995 of 1000 bytes give 99.5,
      // which becomes 100 and already shows the waiting text.
      const percent = Math.min(100, Math.round((loaded / total) * 100));
      bar.value = percent;
      line.textContent =
        percent === 100 ? "Файл передан. Ожидаем подтверждения сервера…" : `Загружаем файл: ${percent}%`;
    },
    done(): void {
      if (!isShown()) return;
      bar.value = 100;
      line.textContent = "Файл загружен. Публикуем…";
    },
    fail(): void {
      if (!isShown()) return;
      bar.remove();
      line.textContent =
        "Подтверждение загрузки не получено. Можно повторить; подготовленный файл сохранён в этом окне.";
    },
  };
}
