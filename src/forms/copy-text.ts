import type { PageApp } from "../app/app";
import { openDialog } from "../kit/dialogs";
import { reportFault } from "../kit/faults";
import { html } from "../kit/html";

/** Copies a text, or shows it for copying by hand where the clipboard is refused: over a form, whose text stays. */
export const createCopyText =
  ({ notice }: Pick<PageApp, "notice">) =>
  async (text: string): Promise<void> => {
    try {
      await navigator.clipboard.writeText(text);
      notice("Скопировано");
    } catch (error) {
      reportFault(error);
      openDialog(html`<dialog class="sheet" aria-label="Скопировать текст"><h2>Скопировать текст</h2>
        <p class="hint">Выделите текст и скопируйте его.</p><textarea class="copy-area" readonly autocomplete="off" aria-label="Текст">${text}</textarea>
        <form method="dialog"><button class="secondary">Закрыть</button></form></dialog>`);
    }
  };
