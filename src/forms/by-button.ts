/**
 * For a form, or a place with several, that tells others something that can't be taken back: Enter in a field sends
 * nothing, since the photos or the person behind that field may still have to be chosen. Only the form's own button does.
 */
export function sendByButton(place: HTMLElement): void {
  place.addEventListener("keydown", (event) => {
    const isLine = event.target instanceof HTMLInputElement && event.target.type !== "file";
    if (event.key === "Enter" && isLine) event.preventDefault();
  });
}
