import { ask, dismiss } from "./dialogs";

/**
 * A form that was edited asks before it is closed: in a dialog, on a screen, with the whole page. Fields know by themselves
 * what they were drawn with, so drawing them with what is stored is all that a form has to do. One whose text is kept as a
 * draft carries `data-draft`.
 */
const asking = 'form:not([data-draft], [data-sending], [method="dialog"], [role="search"])';

/** Something else stands in it than it was drawn with. */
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

/** Forms that nobody sees any more have nothing to lose. */
export const hasEditedForm = (place: ParentNode, forms = "form"): boolean =>
  [...place.querySelectorAll<HTMLFormElement>(forms)].some((form) => form.checkVisibility() && isEditedForm(form));

/** Something that was typed in `place` would be lost with it. */
export const hasUnsavedForm = (place: ParentNode): boolean => hasEditedForm(place, asking);

/** True when nothing that was typed in `place` is lost, or the user agrees. */
export async function mayClose(place: ParentNode): Promise<boolean> {
  if (!hasUnsavedForm(place)) return true;
  return ask({
    title: "Закрыть без сохранения?",
    text: "Введённые изменения не сохранятся.",
    yes: "Закрыть",
    no: "Вернуться",
    isHarmful: true,
  });
}

/** For dialogs, whatever closes them for the user, and for the page itself. Screens ask `mayClose` when one leaves them. */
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
    // a second Escape in a row closes a dialog without asking anybody
    event.preventDefault();
    dismiss(dialog);
  });
  window.addEventListener("beforeunload", (event) => {
    if (hasUnsavedForm(document)) event.preventDefault();
  });
}
