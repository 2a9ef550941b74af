import { messageOf } from "../kit/records";

export type ButtonAction = (value: string, button: HTMLButtonElement) => void | Promise<void>;

/**
 * One listener for the buttons of all screens: a button carries the attributes of what it does, and may do several
 * things, in the order of this table. The first failure ends the rest and is shown.
 */
export type ButtonActions = Record<string, ButtonAction>;

/** Answers a function that does what a press on a button with these data attributes would do. */
export function bindButtonActions(
  root: EventTarget,
  actions: ButtonActions,
  notice: (text: string) => void,
): (data: Record<string, string>) => Promise<void> {
  const isMeant = (name: string, { dataset }: HTMLButtonElement) => dataset[name] !== undefined;

  async function run(button: HTMLButtonElement): Promise<void> {
    for (const [name, act] of Object.entries(actions))
      if (isMeant(name, button)) await act(button.dataset[name] ?? "", button);
  }

  root.addEventListener("click", async ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button || button.ariaDisabled || !Object.keys(actions).some((name) => isMeant(name, button))) return;
    // on a slow line the press is seen to be heard; a button that is really disabled would lose the focus
    button.ariaDisabled = "true";
    try {
      await run(button);
    } catch (error) {
      notice(messageOf(error));
    } finally {
      button.ariaDisabled = null;
    }
  });

  return (data) => {
    const button = document.createElement("button");
    Object.assign(button.dataset, data);
    return run(button);
  };
}
