import { failureText } from "../kit/request-json";

export type ButtonAction = (value: string, button: HTMLButtonElement) => void | Promise<void>;

/**
 * What a press on a button does, by the names of its data attributes. A button with several of them runs the actions in
 * the order of this table, until one fails.
 */
export type ButtonActions = Record<string, ButtonAction>;

/**
 * Handles the presses on all buttons in `root` with one listener. Returns a function that runs the actions for given
 * data attributes without a button.
 */
export function bindButtonActions(
  root: EventTarget,
  actions: ButtonActions,
  notice: (text: string) => void,
): (data: Record<string, string>) => Promise<void> {
  const isMeant = (name: string, { dataset }: HTMLButtonElement) => dataset[name] !== undefined;

  async function runActions(button: HTMLButtonElement): Promise<void> {
    for (const [name, act] of Object.entries(actions))
      if (isMeant(name, button)) await act(button.dataset[name] ?? "", button);
  }

  root.addEventListener("click", async ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button || button.ariaDisabled || !Object.keys(actions).some((name) => isMeant(name, button))) return;
    // shows that the button works and ignores more presses; `disabled` would also take the focus from it
    button.ariaDisabled = "true";
    try {
      await runActions(button);
    } catch (error) {
      notice(failureText(error));
    } finally {
      button.ariaDisabled = null;
    }
  });

  return (data) => {
    const button = document.createElement("button");
    Object.assign(button.dataset, data);
    return runActions(button);
  };
}
