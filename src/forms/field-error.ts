import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { messageOf } from "../kit/records";

/** An error that belongs to one field of a form, or to a group of fields: `createFormRun` shows it there. */
export class FieldError extends Error {
  constructor(
    message: string,
    readonly field: HTMLElement,
  ) {
    super(message);
  }
}

/** Reads the value of a field. What `read` refuses is an error of this field. */
export function readField<Value>(field: HTMLInputElement | HTMLTextAreaElement, read: (text: string) => Value): Value {
  try {
    return read(field.value);
  } catch (error) {
    throw new FieldError(messageOf(error), field);
  }
}

/** Unfolds everything that hides the field. */
export function unfold(field: Element): void {
  for (let part: Element | null | undefined = field; part; part = part.parentElement?.closest("details"))
    if (part instanceof HTMLDetailsElement) part.open = true;
}

/** Puts the reader to this field. */
export function showField(field: HTMLElement): void {
  unfold(field);
  field.focus({ preventScroll: true });
  field.scrollIntoView({ block: "center" });
}

const clearings = new WeakMap<HTMLFormElement, () => void>();

/** Takes away the error that stands at a field of this form. */
export const clearFieldError = (form: HTMLFormElement): void => clearings.get(form)?.();

/** Puts the reader to the field, with the error below it until something is changed or the form is sent again. */
export function showFieldError({ message, field }: FieldError, form: HTMLFormElement): void {
  clearFieldError(form);
  const isGroup = field.matches("fieldset");
  const input = (isGroup && field.querySelector("input")) || field;
  // whoever comes to the field hears the line with it; whoever is there already wouldn't
  const isThere = input === document.activeElement;
  const line = elementOf(
    html`<p id="${uuid()}" class="form-error error"${isThere && html` role="alert"`} data-at-field>${message}</p>`,
  );
  const described = input.getAttribute("aria-describedby");
  input.setAttribute("aria-describedby", [line.id, described].filter(Boolean).join(" "));
  input.ariaInvalid = "true";
  unfold(field);
  if (isGroup) field.append(line);
  else (field.closest("label") ?? field).after(line);
  input.focus({ preventScroll: true });
  line.scrollIntoView({ block: "center" });
  const end = new AbortController();
  function clear(): void {
    line.remove();
    input.ariaInvalid = null;
    if (described) input.setAttribute("aria-describedby", described);
    else input.removeAttribute("aria-describedby");
    end.abort();
  }
  clearings.set(form, clear);
  for (const event of ["input", "submit"]) form.addEventListener(event, clear, { signal: end.signal, capture: true });
}
