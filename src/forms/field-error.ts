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

/** Shows the error below its field until something is changed or the form is sent again. */
export function showFieldError({ message, field }: FieldError, form: HTMLFormElement): void {
  const line = elementOf(html`<p class="form-error error" role="alert">${message}</p>`);
  const section = field.closest("details");
  if (section) section.open = true;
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
