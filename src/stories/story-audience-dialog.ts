/*
 * Shows a panel with the audience now kept for the owner, and stores the chosen one when the form
 * is submitted. The panel closes only after the save has succeeded.
 */
import type { PageApp } from "../app/app";
import { openPanel } from "../forms/panel";
import { reportFault } from "../kit/faults";
import { html } from "../kit/html";
import { type StoryAudience, saveStoryAudience, storyAudience } from "./demo-header-context";

/**
 * The first of each pair is the stored value, the second is what the reader sees.
 */
const names: [StoryAudience, string][] = [
  ["all", "Все участники"],
  ["contacts", "Мои контакты"],
];

/** «Конфиденциальность Stories»: the audience that the form of a new status starts with on this device. */
export function openStoryAudience(app: Pick<PageApp, "modal" | "getOwner" | "notice">, owner: string | null): void {
  // The setting is read and saved per owner, so without one there is nothing to show.
  if (!owner) return;
  const chosen = storyAudience(owner);
  const content = html`<form><label>Кто увидит новые Stories на этом устройстве:<select name="audience" autocomplete="off">${names.map(([value, name]) => html`<option value="${value}"${value === chosen && html` selected`}>${name}</option>`)}</select></label>
    <p class="hint">Выбор отдельных исключений ещё не подключён.</p><button type="submit">Сохранить</button></form>`;
  const panel = openPanel(app, { title: "Конфиденциальность Stories", content, owner });
  const form = panel.root.querySelector("form") as HTMLFormElement;
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    // The panel may have stopped being current since it was opened, and then nothing is saved.
    if (!panel.isCurrent()) return;
    try {
      saveStoryAudience(owner, new FormData(form).get("audience") === "contacts" ? "contacts" : "all");
    } catch (error) {
      // Returning before the close leaves the choice on screen for another try.
      reportFault(error);
      app.notice("Не удалось сохранить настройку.");
      return;
    }
    panel.close();
    app.notice("Аудитория новых Stories сохранена на этом устройстве.");
  });
}
