import type { Panel } from "../forms/panel";
import { failureText } from "../kit/request-json";

export type Presses = Record<string, (value: string, button: HTMLButtonElement) => Promise<void> | void>;

/** Binds the buttons of a dialog by their data attributes, for as long as the panel stands in it. */
export function bindPresses({ dialog, life }: Panel, notice: (text: string) => void, presses: Presses): void {
  life.listen(dialog, "click", async ({ target, detail }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    // the second half of a double click would press what has just taken the place of the button
    if (!button || detail > 1) return;
    try {
      for (const [name, act] of Object.entries(presses)) {
        const value = button.dataset[name];
        if (value !== undefined) await act(value, button);
      }
    } catch (error) {
      notice(failureText(error));
    }
  });
}
