import type { PageApp } from "../app/app";
import { openPanel } from "../forms/panel";
import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";

/** The audience that new statuses start with on this device, and the entry of the header menu for choosing it. */

export type StoryAudience = "all" | "contacts";

const keyOf = (owner: string) => `quilba-demo-story-audience:${owner}`;

export function storyAudience(owner: string, storage?: Pick<Storage, "getItem">): StoryAudience {
  try {
    return (storage ?? localStorage).getItem(keyOf(owner)) === "contacts" ? "contacts" : "all";
  } catch (error) {
    reportFault(error);
    return "all";
  }
}

/** Fails when the browser keeps nothing. */
export function saveStoryAudience(owner: string, audience: StoryAudience): void {
  localStorage.setItem(keyOf(owner), audience);
}

export interface HeaderContextOptions {
  getOwner: () => string | null;
  openAudience: (owner: string | null) => void;
  document?: Document;
}

/** Adds the entry, which only the screen of statuses shows. The result must be called with each new route. */
export function createDemoHeaderContext({ getOwner, openAudience, document: page = document }: HeaderContextOptions) {
  const menu = page.querySelector(".header-menu");
  const disclosure = menu?.closest("details");
  if (!menu || !disclosure) return () => undefined;

  const entry = elementOf(
    html`<div data-demo-context-menu="1" hidden><button type="button" data-icon="stories">Конфиденциальность Stories</button></div>`,
  );
  entry.querySelector("button")?.addEventListener("click", () => {
    disclosure.open = false;
    // closing the dialog gives the focus back, and this entry is hidden by then
    disclosure.querySelector("summary")?.focus();
    openAudience(getOwner());
  });
  // next to the menu's entry for general privacy
  const neighbour = menu.querySelector('[data-route="privacy"]');
  if (neighbour) neighbour.after(entry);
  else menu.append(entry);

  let shown = "chats";
  return (route: string): void => {
    // drawing the same screen again must not close an open menu
    if (route !== shown) disclosure.open = false;
    shown = route;
    entry.hidden = route !== "stories";
  };
}

const names: [StoryAudience, string][] = [
  ["all", "Все участники"],
  ["contacts", "Мои контакты"],
];

/** «Конфиденциальность Stories»: the audience that the form of a new status starts with on this device. */
export function openStoryAudience(app: Pick<PageApp, "modal" | "getOwner" | "notice">, owner: string | null): void {
  if (!owner) return;
  const chosen = storyAudience(owner);
  const content = html`<form><label>Кто увидит новые Stories на этом устройстве:<select name="audience" autocomplete="off">${names.map(([value, name]) => html`<option value="${value}"${value === chosen && html` selected`}>${name}</option>`)}</select></label>
    <p class="hint">Выбор отдельных исключений ещё не подключён.</p><button type="submit">Сохранить</button></form>`;
  const panel = openPanel(app, { title: "Конфиденциальность Stories", content, owner });
  const form = panel.root.querySelector("form") as HTMLFormElement;
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    if (!panel.isCurrent()) return;
    try {
      saveStoryAudience(owner, new FormData(form).get("audience") === "contacts" ? "contacts" : "all");
    } catch (error) {
      reportFault(error);
      app.notice("Не удалось сохранить настройку.");
      return;
    }
    panel.close();
    app.notice("Аудитория новых Stories сохранена на этом устройстве.");
  });
}
