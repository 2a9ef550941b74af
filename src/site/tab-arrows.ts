import { arrowStep } from "../kit/arrow-step";

/** Opens the tab beside the focused one with the arrow keys, as assistive technology tells its users. */
export function openTabsByArrows(tabs: readonly HTMLElement[]): void {
  for (const [place, tab] of tabs.entries())
    tab.onkeydown = (event) => {
      const step = arrowStep(event);
      const next = step && tabs[(place + step.x + step.y + tabs.length) % tabs.length];
      next?.click();
      next?.focus();
    };
}
