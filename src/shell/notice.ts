/** The toast: one sentence, gone 5000 ms after the last one if nothing else is said. */
export function createNotice(area: HTMLElement): (text: string, visibleMs?: number) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (text, visibleMs = 5000) => {
    clearTimeout(timer);
    area.textContent = text;
    area.classList.add("visible");
    // over an open dialog only the top layer is seen
    if (area.popover) {
      area.hidePopover();
      area.showPopover();
    }
    timer = setTimeout(() => area.classList.remove("visible"), visibleMs);
  };
}
