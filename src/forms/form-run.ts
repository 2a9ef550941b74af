import { failureTextIn } from "../kit/request-json";
import { FieldError, showFieldError } from "./field-error";

export type FormRecord = Record<string, FormDataEntryValue>;

/**
 * Binds the action of a form: one run at a time, a failure stands at its field, in the form's error line, or in a toast.
 * The record holds the last value of each name. `holds` is for a form that closes after its action, or is drawn anew: a
 * letter typed meanwhile would be neither sent nor kept, so it takes none. With `endsWithForm` closing the form stops the
 * action, and therefore asks first.
 */
export function createFormRun(notice: (text: string) => void, { holds = false, endsWithForm = false } = {}) {
  return (selector: string, action: (fields: FormRecord, form: HTMLFormElement) => Promise<void>): void => {
    const form = document.querySelector<HTMLFormElement>(selector);
    if (!form) throw new Error(`no form ${selector}`);
    form.onsubmit = async (event) => {
      event.preventDefault();
      const submit =
        [...form.elements].find((field): field is HTMLButtonElement => "type" in field && field.type === "submit") ??
        form.querySelector<HTMLButtonElement>("button.primary");
      if (submit?.disabled) return;
      // a line with the role of a status belongs to a tool of the form
      const line = form.querySelector(".form-error:not([role=status])");
      if (submit) submit.disabled = true;
      // closing the screen asks no question about a form that is being sent
      if (!endsWithForm) form.dataset.sending = "";
      if (line) {
        line.textContent = "";
        line.className = "form-error";
      }
      try {
        const running = action(Object.fromEntries(new FormData(form)), form);
        if (holds) form.inert = true;
        await running.finally(() => {
          if (holds) form.inert = false;
        });
      } catch (error) {
        if (error instanceof FieldError && form.isConnected) return showFieldError(error, form);
        const text = failureTextIn(form)(error);
        // the form is out of sight: the user has gone on to another screen
        if (line && form.checkVisibility()) {
          line.textContent = text;
          line.className = "form-error error";
        } else notice(text);
      } finally {
        if (submit) submit.disabled = false;
        delete form.dataset.sending;
      }
    };
  };
}

export type FormRun = ReturnType<typeof createFormRun>;
