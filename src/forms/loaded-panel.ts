import { html } from "../kit/html";
import type { PageApp } from "../shell/app";
import { openPanel, type Panel, type PanelOptions } from "./panel";

/**
 * The dialog opens with the press, and waits for what it will show. Null: somebody has closed it meanwhile, or opened
 * something else in it.
 */
export async function openLoadedPanel<Data>(
  app: Pick<PageApp, "modal" | "getOwner">,
  options: Omit<PanelOptions, "content">,
  load: () => Promise<Data>,
): Promise<{ panel: Panel; data: Data } | null> {
  const panel = openPanel(app, { ...options, content: html`<p class="hint" role="status">Открываем…</p>` });
  try {
    const data = await load();
    return panel.isCurrent() ? { panel, data } : null;
  } catch (error) {
    if (!panel.isCurrent()) return null;
    panel.close();
    throw error;
  }
}
