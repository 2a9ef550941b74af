import { openDialog } from "../kit/dialogs";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import type { KeptFields } from "./kept-fields";
import { type ShownVersion, versionList } from "./version-list";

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

export interface OfferedVersions<Values extends object> {
  /** The line that says how the form does. The way to the versions stands behind it. */
  status: HTMLElement;
  kept: Pick<KeptFields<Values>, "versions" | "restore">;
  /** On the button. */
  label: string;
  /** Above the versions. */
  title: string;
  /** How somebody tells one from another. */
  nameOf: (values: Values) => string;
}

/** What other windows have left of a form, behind a button. */
export function offerVersions<Values extends object>({ status, kept, label, title, nameOf }: OfferedVersions<Values>) {
  const button = elementOf(html`<button class="text-button" type="button">${label}</button>`);

  async function open(): Promise<void> {
    const versions = await kept.versions();
    const [current] = versions;
    if (!current || !button.isConnected) return;
    const shown = versions.map(({ revision, value }) => ({ revision, text: nameOf(value), label: "Восстановить" }));
    openVersions(title, shown, async (revision) => {
      await kept.restore(revision, current.revision);
      status.textContent = "Версия формы восстановлена. Другие копии сохранены.";
    });
  }

  button.onclick = () =>
    open().catch((error: unknown) => {
      status.textContent = messageOf(error);
    });
  status.after(button);
}
