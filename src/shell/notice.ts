/**
 * Returns the function that shows a short message for 5 seconds. A new message replaces the old one. `after-start` says it
 * to those who don't see it.
 */
export function createNotice(area: HTMLElement): (text: string, visibleMs?: number) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (text, visibleMs = 5000) => {
    clearTimeout(timer);
    area.textContent = text;
    area.classList.add("visible");
    // as a popover the message is visible above an open dialog
    if (area.popover) {
      area.hidePopover();
      area.showPopover();
    }
    timer = setTimeout(() => area.classList.remove("visible"), visibleMs);
  };
}
