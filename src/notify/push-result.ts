import { elementOf, html } from "../kit/html";

export interface PushResultOptions {
  document?: Document;
  notice: (text: string, visibleMs: number) => void;
}

/** Shows a result as a toast and at the end of the menu, where it can be read later. */
export function reportPushResult(text: string, { document: page = document, notice }: PushResultOptions): void {
  const words = text || "Не удалось проверить уведомления";
  const menu = page.querySelector(".header-menu");
  let line = menu?.querySelector("[data-push-result]");
  if (menu && !line) {
    line = elementOf(html`<small data-push-result role="status"></small>`);
    menu.append(line);
  }
  if (line) line.textContent = words;
  notice(words, 8000);
}
