import type { PageApp } from "../app/app";
import { elementOf, html } from "../kit/html";
import { followPanel, openPanel, type Panel, type PanelOptions } from "./panel";

/** The panel that stays in the dialog while the next one loads. */
let before: Panel | undefined;

/**
 * The dialog opens with the press, and waits for what it will show. What stands in it already stays until that is there,
 * and goes on when it can't be had. Null: somebody has closed it meanwhile, or opened something else in it.
 */
export async function openLoadedPanel<Data>(
  app: Pick<PageApp, "modal" | "getOwner">,
  options: Omit<PanelOptions, "content">,
  load: () => Promise<Data>,
): Promise<{ panel: Panel; data: Data } | null> {
  // a press ends an earlier one that is still loading
  before?.life.end();
  const title = document.querySelector<HTMLElement>("dialog[open] > #modalBody h2");
  before = title ? followPanel(app, options, title) : undefined;
  const waiting = before ?? openPanel(app, options);
  const line = elementOf(html`<p class="hint" role="status">Открываем…</p>`);
  if (title) title.after(line);
  else waiting.root.append(line);
  try {
    const data = await load();
    if (waiting.isCurrent()) return { panel: title ? openPanel(app, options) : waiting, data };
  } catch (error) {
    if (waiting.isCurrent()) {
      if (!title) waiting.close();
      throw error;
    }
  } finally {
    line.remove();
  }
  // its reader is on another screen by now
  if (!title && !waiting.life.ended) waiting.dialog.close();
  return null;
}
