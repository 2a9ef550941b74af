/** Shows how the work of a form goes; an error stands out. */
export function showStatus(line: HTMLElement, text: string, isError = false): void {
  line.textContent = text;
  line.className = isError ? "form-error error" : "hint";
}
