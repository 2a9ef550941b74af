/** With a mouse there are real keys; drawn ones have no other way to a new line. */
export const hasKeys = () => matchMedia("(pointer: fine)").matches;

/** In a line in which one writes to others, Enter sends; with Shift it begins a new line. */
export function enterSends(field: HTMLTextAreaElement): void {
  field.onkeydown = (event) => {
    // the key that ends a composition belongs to it; Safari tells that only by the old code
    if (event.key !== "Enter" || event.shiftKey || event.isComposing || event.keyCode === 229 || !hasKeys()) return;
    event.preventDefault();
    if (!event.repeat) field.form?.requestSubmit();
  };
}
