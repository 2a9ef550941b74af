/** Says under a form how it goes; an error stands out. */
export function showStatus(line: HTMLElement, text: string, isError = false): void {
  line.textContent = text;
  line.className = isError ? "form-error error" : "hint";
}
