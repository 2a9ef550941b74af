/**
 * Makes a field take a code as people copy it from a letter: "1234 5678". Only its digits stay, as many as the code
 * has. `maxlength` would cut the text before a script sees it, and the last digits would be lost.
 */
export function takeCode(field: HTMLInputElement, length: number): void {
  field.removeAttribute("maxlength");
  field.pattern = `[0-9]{${length}}`;
  field.oninput = () => {
    const digits = (text: string) => text.replace(/\D/g, "").slice(0, length);
    const code = digits(field.value);
    if (code === field.value) return;
    const caret = digits(field.value.slice(0, field.selectionStart ?? undefined)).length;
    field.value = code;
    field.setSelectionRange(caret, caret);
  };
}
