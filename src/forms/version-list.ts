import { ask, openDialog } from "../kit/dialogs";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";

export interface ShownVersion {
  revision: string;
  name?: string;
  /** The first words of the version. */
  text?: string;
  /** The label of the button that restores the version. */
  label?: string;
  isLocked?: boolean;
  /** Throws the version away, with all that belongs to it. */
  remove?: () => Promise<unknown>;
}

export interface VersionListOptions {
  versions: readonly ShownVersion[];
  hint?: string;
  /** Puts the chosen version into the form. */
  restore: (revision: string) => Promise<unknown>;
  /** Shows why restoring failed. */
  tell: (text: string) => void;
}

const card = ({ revision, name, text, label = "Восстановить эту версию", isLocked, remove }: ShownVersion) =>
  html`<li class="item">${(name || text) && html`<div>${name && html`<b dir="auto">${name}</b>`}${text && html`<small dir="auto">${text}</small>`}</div>`}
    <button class="text-button" type="button" dir="auto" value="${revision}"${isLocked && html` disabled`}>${label}</button>${remove && html`<button class="text-button danger" type="button" value="${revision}" data-remove>Удалить</button>`}</li>`;

/**
 * The texts that several windows have left of one draft: each can take the place of the one that is being written, which
 * then stays among them. Once it is `disabled`, none can be chosen any more.
 */
export function versionList({ versions, hint, restore, tell }: VersionListOptions): HTMLFieldSetElement {
  const list = elementOf(
    html`<fieldset class="versions">${hint && html`<p class="hint">${hint}</p>`}<ul class="items">${versions.map(card)}</ul></fieldset>`,
  ) as HTMLFieldSetElement;
  let isBusy = false;

  async function remove(button: HTMLButtonElement): Promise<void> {
    const { name, text = "", remove } = versions.find(({ revision }) => revision === button.value) ?? {};
    const isSure = await ask({
      title: "Удалить черновик?",
      text: `${name || text.slice(0, 80) || "Без названия"}. Вернуть его будет нельзя.`,
      yes: "Удалить",
      isHarmful: true,
    });
    if (!isSure) return;
    await remove?.();
    const row = button.closest("li");
    const next = row?.nextElementSibling ?? row?.previousElementSibling;
    row?.remove();
    next?.querySelector("button")?.focus();
  }

  list.onclick = async ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button || isBusy) return;
    isBusy = true;
    const work = "remove" in button.dataset ? remove(button) : restore(button.value);
    await work.catch((error: unknown) => tell(messageOf(error)));
    isBusy = false;
  };
  return list;
}

/** The versions of a draft in a dialog of their own, which closes once one of them stands in the form. */
export function openVersions(
  title: string,
  versions: readonly ShownVersion[],
  restore: (revision: string) => Promise<unknown>,
): void {
  const dialog = openDialog(html`<dialog class="sheet" aria-label="${title}"><h2>${title}</h2>
    <p class="error" role="status"></p><button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  const line = dialog.querySelector("p") as HTMLElement;
  const list = versionList({
    versions,
    async restore(revision) {
      await restore(revision);
      dialog.close();
    },
    tell: (text) => line.replaceChildren(text),
  });
  line.before(list);
}
