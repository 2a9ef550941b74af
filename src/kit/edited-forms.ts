import { ask, dismiss } from "./dialogs";
import { pause } from "./pause";

/**
 * Asks the user before an edited form is closed with its dialog, its screen or the page. The browser remembers the
 * initial value of each field, so a form only has to be drawn with the stored values. A form that keeps its text as a
 * draft has `data-draft` and doesn't ask, unless the device couldn't take what was typed last (`data-unkept`).
 */
const asking = 'form:is(:not([data-draft]), [data-unkept]):not([method="dialog"], [role="search"])';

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
const findEditedForms = (place: ParentNode, forms = "form") =>
  [...place.querySelectorAll<HTMLFormElement>(forms)].filter((form) => form.checkVisibility() && isEditedForm(form));

export const hasEditedForm = (place: ParentNode, forms?: string): boolean => findEditedForms(place, forms).length > 0;

/** Whether closing `place` could lose what was typed. */
export const hasUnsavedForm = (place: ParentNode): boolean => hasEditedForm(place, asking);

/** A form is on its way when it says so (`data-sending`), or when what was changed in it can't be changed any more. */
const isOnItsWay = (form: HTMLFormElement): boolean =>
  "sending" in form.dataset || [...form.elements].filter(isEditedField).every((field) => field.matches(":disabled"));

/** Whether all that closing `place` could lose is on its way to the server. */
function isBeingSent(place: ParentNode): boolean {
  const forms = findEditedForms(place, asking);
  return forms.length > 0 && forms.every(isOnItsWay);
}

export const agreesToLoseText = (): Promise<boolean> =>
  ask({
    title: "Закрыть без сохранения?",
    text: "Введённые изменения не сохранятся.",
    yes: "Закрыть",
    no: "Вернуться",
    isHarmful: true,
  });

const agreesNotToWait = (isCurrent: () => boolean): Promise<boolean> =>
  ask({
    title: "Закрыть, не дожидаясь ответа?",
    text: "Изменения ещё отправляются. Если связь прервётся, они пропадут.",
    yes: "Закрыть",
    no: "Подождать",
    isHarmful: true,
    isCurrent,
  });

/** On a good line the answer is there before somebody could read a question. */
const patienceMs = 600;

/** Whether `place` can be closed: no typed text is lost, or the user agrees to that. */
export async function mayClose(place: ParentNode): Promise<boolean> {
  const isSending = () => isBeingSent(place);
  if (!isSending()) return !hasUnsavedForm(place) || agreesToLoseText();
  for (let waitedMs = 0; waitedMs < patienceMs && isSending(); waitedMs += 50) await pause(50);
  if (isSending() && (await agreesNotToWait(isSending))) return true;
  // the answer may have come meanwhile. After a failure the text stands there again, with the reason
  return !hasUnsavedForm(place);
}

/** Asks before a dialog or the page is closed. Screens call `mayClose` themselves. */
export function watchEditedForms(): void {
  document.addEventListener(
    "cancel",
    async (event) => {
      const dialog = event.target;
      if (!(dialog instanceof HTMLDialogElement) || !hasUnsavedForm(dialog)) return;
      event.preventDefault();
      let isClosed = false;
      // a form closes its dialog after its answer, and somebody may open that again for something else
      dialog.addEventListener("close", () => (isClosed = true), { once: true });
      if ((await mayClose(dialog)) && !isClosed) dialog.close();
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
