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

/** Puts the reader to this field. */
export function showField(field: HTMLElement): void {
  unfold(field);
  field.focus({ preventScroll: true });
  field.scrollIntoView({ block: "center" });
}

/** Shows the error below its field until something is changed or the form is sent again. */
export function showFieldError({ message, field }: FieldError, form: HTMLFormElement): void {
  form.querySelector("[data-at-field]")?.remove();
  const line = elementOf(html`<p class="form-error error" role="alert" data-at-field>${message}</p>`);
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
