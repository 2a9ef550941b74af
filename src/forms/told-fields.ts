import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { DraftConflictError } from "../store/draft-store";
import { type KeptFields, type KeptFieldsOptions, keepFields } from "./kept-fields";
import { openVersions } from "./version-list";

export interface ToldFieldsOptions<Values extends object> extends Omit<KeptFieldsOptions<Values>, "onSaved"> {
  /** The line that says how the draft does. The way to its versions stands behind it. */
  status: HTMLElement;
  /** The words after each write. Without them only a failure is told. */
  saved?: string;
  restored: string;
  /** The label of the button that opens the versions. */
  versions: string;
  title?: string;
  /** The words by which somebody tells one version from another. */
  nameOf: (values: Values) => string;
}

/**
 * Keeps the fields of a form, says how that goes, and offers what other windows have left. Null: what was kept can't be
 * read, and the form keeps nothing.
 */
export async function keepToldFields<Values extends object>(
  form: HTMLFormElement,
  { status, saved, restored, versions, title = versions, nameOf, ...options }: ToldFieldsOptions<Values>,
): Promise<KeptFields<Values> | null> {
  const { isCurrent = () => form.isConnected } = options;
  const button = elementOf(html`<button class="text-button" type="button">${versions}</button>`);

  function tell(text = ""): void {
    if (text && isCurrent()) status.textContent = text;
  }

  async function openAll({ versions, restore }: KeptFields<Values>): Promise<void> {
    const found = await versions();
    const [current] = found;
    if (!current || !button.isConnected) return;
    const shown = found.map(({ revision, value }) => ({ revision, text: nameOf(value), label: "Восстановить" }));
    openVersions(title, shown, async (revision) => {
      await restore(revision, current.revision);
      tell("Версия формы восстановлена. Другие копии сохранены.");
    });
  }

  try {
    const kept = await keepFields<Values>(form, {
      ...options,
      onSaved(failure) {
        // a closed form holds nothing that could be lost
        if (form.hidden) return;
        tell(failure ? `Черновик формы: ${messageOf(failure)}` : saved);
        if (failure instanceof DraftConflictError) status.after(button);
      },
    });
    button.onclick = () => openAll(kept).catch((error: unknown) => tell(messageOf(error)));
    if (kept.isRestored && !form.hidden) tell(restored);
    if (kept.hasVersions) status.after(button);
    return kept;
  } catch (error) {
    tell(`Черновик формы недоступен: ${messageOf(error)}`);
    return null;
  }
}
