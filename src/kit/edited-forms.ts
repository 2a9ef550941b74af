import { ask, dismiss } from "./dialogs";

/**
 * Asks the user before an edited form is closed with its dialog, its screen or the page. The browser remembers the
 * initial value of each field, so a form only has to be drawn with the stored values. A form that keeps its text as a
 * draft has `data-draft` and doesn't ask, unless the device couldn't take what was typed last (`data-unkept`).
 */
const asking = 'form:is(:not([data-draft]), [data-unkept]):not([data-sending], [method="dialog"], [role="search"])';

/** Whether the field has another value than it was drawn with. */
export function isEditedField(field: Element): boolean {
  if (field instanceof HTMLSelectElement) {
    const drawn = [...field.options].findIndex((option) => option.defaultSelected);
    return field.selectedIndex !== Math.max(drawn, 0);
  }
  const isBox = field instanceof HTMLInputElement && ["checkbox", "radio"].includes(field.type);
  if (isBox) return field.checked !== field.defaultChecked;
  const isText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  return isText && field.value !== field.defaultValue;
}

export const isEditedForm = (form: HTMLFormElement): boolean => [...form.elements].some(isEditedField);

/** Hidden forms don't count. */
export const hasEditedForm = (place: ParentNode, forms = "form"): boolean =>
  [...place.querySelectorAll<HTMLFormElement>(forms)].some((form) => form.checkVisibility() && isEditedForm(form));

/** Whether closing `place` would lose typed text. */
export const hasUnsavedForm = (place: ParentNode): boolean => hasEditedForm(place, asking);

export const agreesToLoseText = (): Promise<boolean> =>
  ask({
    title: "Закрыть без сохранения?",
    text: "Введённые изменения не сохранятся.",
    yes: "Закрыть",
    no: "Вернуться",
    isHarmful: true,
  });

/** Whether `place` can be closed: no typed text is lost, or the user agrees to that. */
export const mayClose = async (place: ParentNode): Promise<boolean> =>
  !hasUnsavedForm(place) || (await agreesToLoseText());

/** Asks before a dialog or the page is closed. Screens call `mayClose` themselves. */
export function watchEditedForms(): void {
  document.addEventListener(
    "cancel",
    async (event) => {
      const dialog = event.target;
      if (!(dialog instanceof HTMLDialogElement) || !hasUnsavedForm(dialog)) return;
      event.preventDefault();
      if (await mayClose(dialog)) dialog.close();
    },
    { capture: true },
  );
  document.addEventListener("keydown", (event) => {
    const dialog = [...document.querySelectorAll<HTMLDialogElement>("dialog[open]")].at(-1);
    if (event.key !== "Escape" || event.isComposing || !dialog || !hasUnsavedForm(dialog)) return;
    // browsers close a dialog at the second Escape in a row without a `cancel` event
    event.preventDefault();
    dismiss(dialog);
  });
  window.addEventListener("beforeunload", (event) => {
    if (hasUnsavedForm(document)) event.preventDefault();
  });
}
