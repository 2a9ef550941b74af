/** The toast: one sentence, gone 5000 ms after the last one. */
export function createNotice(area: HTMLElement): (text: string) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (text) => {
    clearTimeout(timer);
    area.textContent = text;
    area.classList.add("visible");
    // over an open dialog only the top layer is seen
    if (area.popover) {
      area.hidePopover();
      area.showPopover();
    }
    timer = setTimeout(() => area.classList.remove("visible"), 5000);
  };
}
