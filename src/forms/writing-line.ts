import { watchCutText } from "./cut-text-notice";

/** A device with a mouse has a real keyboard. On a drawn one Enter is the only way to a new line, and must not send. */
export const hasKeys = () => matchMedia("(pointer: fine)").matches;

/**
 * A line in which one writes to others, and its button, as a hand uses them: Enter sends, and with Shift it begins a new
 * line.
 */
export function bindWritingLine(field: HTMLTextAreaElement, notice: (text: string) => void): void {
  const { form } = field;
  field.onkeydown = (event) => {
    // the key that ends a composition belongs to it; Safari tells that only by the old code
    if (event.key !== "Enter" || event.shiftKey || event.isComposing || event.keyCode === 229 || !hasKeys()) return;
    event.preventDefault();
    if (!event.repeat) form?.requestSubmit();
  };
  watchCutText(field, notice);
  const submit = form?.querySelector("[type=submit]");
  // the field keeps the focus, so that the drawn keyboard stays open for the next message
  submit?.addEventListener("mousedown", (event) => event.preventDefault());
  submit?.addEventListener("click", () => {
    if (submit === document.activeElement) field.focus();
  });
}
