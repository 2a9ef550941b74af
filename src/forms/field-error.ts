import { elementOf, html } from "../kit/html";

/** An error that belongs to one field of a form, or to a group of fields: `createFormRun` shows it there. */
export class FieldError extends Error {
  constructor(
    message: string,
    readonly field: HTMLElement,
  ) {
    super(message);
  }
}

/** Unfolds everything that hides the field. */
export function unfold(field: Element): void {
  for (let part: Element | null | undefined = field; part; part = part.parentElement?.closest("details"))
    if (part instanceof HTMLDetailsElement) part.open = true;
}

/**
 * Fails at the first field whose own rule is broken. For a form with `novalidate`: the browser's bubble would speak its own
 * language, and can't point into a folded part.
 */
export function checkFields(form: HTMLFormElement): void {
  for (const field of form.elements) {
    const isInput = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    if (isInput && !field.checkValidity()) throw new FieldError(reasonOf(field), field);
  }
}

function reasonOf(field: HTMLInputElement | HTMLTextAreaElement): string {
  const name = field.ariaLabel ?? field.labels?.[0]?.firstChild?.textContent?.trim() ?? "";
  const isEmpty = field.validity.valueMissing && !field.validity.badInput;
  if (isEmpty) return `Заполните поле «${name}».`;
  if (field instanceof HTMLInputElement && field.type === "number")
    return `${name}: нужно число от ${field.min} до ${field.max}.`;
  return field.title || `Проверьте поле «${name}».`;
}

/** Shows the error below its field until something is changed or the form is sent again. */
export function showFieldError({ message, field }: FieldError, form: HTMLFormElement): void {
  const line = elementOf(html`<p class="form-error error" role="alert">${message}</p>`);
  unfold(field);
  if (field.matches("fieldset")) field.append(line);
  else (field.closest("label") ?? field).after(line);
  const input = field.matches("fieldset") ? field.querySelector("input") : field;
  input?.focus({ preventScroll: true });
  line.scrollIntoView({ block: "center" });
  const end = new AbortController();
  const clear = () => {
    line.remove();
    end.abort();
  };
  for (const event of ["input", "submit"]) form.addEventListener(event, clear, { signal: end.signal, capture: true });
}
