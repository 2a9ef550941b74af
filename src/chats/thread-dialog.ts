import type { App } from "../app/app";
import { elementsOf, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";

/** Holds while this content of the dialog is on the screen, over the conversation that it was opened for. */
export type IsCurrent = () => boolean;

/** The dialog of the page as menus of the open conversation use it. `isThere`: that conversation is still open. */
export function createThreadDialog({ modal, notice }: Pick<App, "modal" | "notice">, isThere: () => boolean) {
  let dialog: HTMLDialogElement | null = null;
  return {
    /** Another content for the dialog. */
    show(title: string, content: Markup): IsCurrent {
      const shown = modal(title, content);
      dialog = shown;
      const head = shown.querySelector(".modal-head");
      return () => shown.open && head?.isConnected === true && isThere();
    },

    /** Puts more below the content. Answers its last element. */
    add(content: Markup): HTMLElement | undefined {
      const elements = elementsOf(content);
      dialog?.querySelector(".modal-head")?.parentElement?.append(...elements);
      return elements.at(-1);
    },

    close: (): void => dialog?.close(),

    /**
     * One run at a time for all these buttons. A failure is told unless the dialog shows something else by then: a panel
     * that could not be loaded has closed it.
     */
    bind(selector: string, isCurrent: IsCurrent, work: (button: HTMLElement) => void | Promise<void>): void {
      const buttons = [...(dialog?.querySelectorAll<HTMLButtonElement>(selector) ?? [])];
      const disable = (disabled: boolean) => {
        for (const button of buttons) button.disabled = disabled;
      };
      for (const button of buttons)
        button.onclick = async () => {
          if (!isCurrent()) return;
          disable(true);
          try {
            await work(button);
          } catch (error) {
            if (isCurrent() || (!dialog?.open && isThere())) notice(messageOf(error));
          } finally {
            disable(false);
          }
        };
    },
  };
}

export type ThreadDialog = ReturnType<typeof createThreadDialog>;
