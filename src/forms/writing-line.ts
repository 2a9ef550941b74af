import { watchCutText } from "./cut-text-notice";

/** With a mouse there are real keys; drawn ones have no other way to a new line. */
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
  // the keyboard stays open for the next message, and whoever came by the Tab key goes back to the field
  submit?.addEventListener("mousedown", (event) => event.preventDefault());
  submit?.addEventListener("click", () => {
    if (submit === document.activeElement) field.focus();
  });
}
