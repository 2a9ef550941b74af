import { failureTextIn } from "../kit/request-json";
import { FieldError, showFieldError } from "./field-error";
import { isTold, longNoticeMs } from "./left-form";

export type FormRecord = Record<string, FormDataEntryValue>;

const closing = "[data-close], [data-cancel]";

/** Holds a form with all that it contains, except the buttons that close it. */
function hold(part: HTMLElement, isHeld: boolean): void {
  if (part.matches(closing)) return;
  if (!part.querySelector(closing)) part.inert = isHeld;
  else for (const child of part.children) hold(child as HTMLElement, isHeld);
}

/**
 * Binds the action of a form: one run at a time, a failure stands at its field, in the form's error line, or in a toast for
 * whoever has closed the form. The record holds the last value of each name. A letter typed meanwhile would be neither sent
 * nor kept, so the form takes none; one with a draft keeps it for the next thing to make, unless it `holds`, because it closes
 * after its action, or is drawn anew. With `endsWithForm` closing the form stops the action, and therefore asks first.
 */
export function createFormRun(
  notice: (text: string, visibleMs?: number) => void,
  { holds = false, endsWithForm = false } = {},
) {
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
      const isHeld = holds || !(endsWithForm || "draft" in form.dataset);
      // before the words of a heading there may be a hidden glyph
      const heading = form.closest("main")?.querySelector("h1")?.lastChild;
      const title = form.closest("dialog")?.ariaLabel ?? heading?.textContent;
      // closing the screen asks another question about a form that is being sent
      if (!endsWithForm) form.dataset.sending = "";
      if (line) {
        line.textContent = "";
        line.className = "form-error";
      }
      try {
        const running = action(Object.fromEntries(new FormData(form)), form);
        if (isHeld) hold(form, true);
        await running.finally(() => {
          if (isHeld) hold(form, false);
        });
      } catch (error) {
        const isShown = form.checkVisibility();
        if (error instanceof FieldError && isShown) return showFieldError(error, form);
        const text = failureTextIn(form)(error);
        if (line && isShown) {
          line.textContent = text;
          line.className = "form-error error";
        } else if (isShown) notice(text);
        // whoever has gone on to something else has to hear what the sentence is about
        else if (!isTold(error)) notice(title ? `«${title}»: ${text}` : text, longNoticeMs);
      } finally {
        if (submit) submit.disabled = false;
        delete form.dataset.sending;
      }
    };
  };
}

export type FormRun = ReturnType<typeof createFormRun>;
