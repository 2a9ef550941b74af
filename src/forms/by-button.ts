/**
 * For a form that tells others something that can't be taken back: Enter in one of its fields sends nothing, since the
 * photos or the place below that field may still be missing. Only the form's own button does.
 */
export function sendByButton(form: HTMLFormElement): void {
  form.addEventListener("keydown", (event) => {
    const isLine = event.target instanceof HTMLInputElement && event.target.type !== "file";
    if (event.key === "Enter" && isLine) event.preventDefault();
  });
}
