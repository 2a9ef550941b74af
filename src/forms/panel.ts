import type { PageApp } from "../app/app";
import { html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";

/** Something that lives in the one dialog of the page, and knows when its part is over. */
export interface Panel {
  /** The element to draw into. */
  readonly root: HTMLElement;
  readonly dialog: HTMLDialogElement;
  /** The account that the panel was opened for. */
  readonly owner: string;
  /** Ends when the dialog closes or shows something else. */
  readonly life: Lifetime;
  /** Ask this after each wait: the dialog may show something else, for somebody else. */
  isCurrent(): boolean;
  /** Closes the dialog while it still is this panel's. */
  close(): void;
}

export interface PanelOptions {
  title: string;
  content?: Markup;
  owner: string;
  /** Whether the conversation or the screen that the panel belongs to is still there. */
  isThere?: () => boolean;
}

/** Makes a panel of something that stands in the dialog already. */
export function followPanel(
  { getOwner }: Pick<PageApp, "getOwner">,
  { owner, isThere = () => true }: PanelOptions,
  root: HTMLElement,
): Panel {
  const dialog = root.closest("dialog") as HTMLDialogElement;
  const life = createLifetime();
  life.listen(dialog, ["close", "replaced"], life.end);
  const isCurrent = () => !life.ended && dialog.open && root.isConnected && getOwner() === owner && isThere();
  return { root, dialog, owner, life, isCurrent, close: () => isCurrent() && dialog.close() };
}

export function openPanel(app: Pick<PageApp, "modal" | "getOwner">, options: PanelOptions): Panel {
  const dialog = app.modal(options.title, html`<section class="panel">${options.content}</section>`);
  const root = dialog.querySelector<HTMLElement>("section.panel");
  if (!root) throw new Error("a dialog without its panel");
  return followPanel(app, options, root);
}
