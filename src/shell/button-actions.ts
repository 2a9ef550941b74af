import { messageOf } from "../kit/records";

/**
 * One listener for the buttons of all screens: a button carries the attributes of what it does, and may do several
 * things, in the order of this table. The first failure ends the rest and is shown.
 */
export type ButtonActions = Record<string, (value: string, button: HTMLButtonElement) => void | Promise<void>>;

export function bindButtonActions(root: EventTarget, actions: ButtonActions, notice: (text: string) => void): void {
  root.addEventListener("click", async (event) => {
    const button = event.target instanceof Element ? event.target.closest("button") : null;
    if (!button) return;
    try {
      for (const [name, act] of Object.entries(actions)) {
        const value = button.dataset[name];
        if (value !== undefined) await act(value, button);
      }
    } catch (error) {
      notice(messageOf(error, String(error)));
    }
  });
}
