import { html } from "../kit/html";
import type { App } from "./app";

/** Copies a text, or shows it for copying by hand where the clipboard is refused. */
export const createCopyText =
  ({ notice, modal }: Pick<App, "notice" | "modal">) =>
  async (text: string): Promise<void> => {
    try {
      await navigator.clipboard.writeText(text);
      notice("Скопировано");
    } catch {
      modal(
        "Скопировать текст",
        html`<p class="hint">Выделите текст и скопируйте его.</p><textarea class="copy-area" readonly autocomplete="off" aria-label="Текст">${text}</textarea>`,
      );
    }
  };
