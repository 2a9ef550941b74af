import { messageOf } from "../kit/records";
import { type KeptFields, type KeptFieldsOptions, keepFields } from "./kept-fields";

export interface ToldFieldsOptions<Values extends object> extends Omit<KeptFieldsOptions<Values>, "onSaved" | "offer"> {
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
  { status, saved, restored, versions, title, nameOf, ...options }: ToldFieldsOptions<Values>,
): Promise<KeptFields<Values> | null> {
  const { isCurrent = () => form.isConnected } = options;

  function tell(text = ""): void {
    if (text && isCurrent()) status.textContent = text;
  }

  try {
    const kept = await keepFields<Values>(form, {
      ...options,
      offer: { place: (button) => status.after(button), nameOf, label: versions, title, tell },
      onSaved(failure) {
        // a closed form holds nothing that could be lost
        if (!form.hidden) tell(failure ? `Черновик формы: ${messageOf(failure)}` : saved);
      },
    });
    if (kept.isRestored && !form.hidden) tell(restored);
    return kept;
  } catch (error) {
    tell(`Черновик формы недоступен: ${messageOf(error)}`);
    return null;
  }
}
