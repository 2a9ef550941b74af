import type { App } from "../app/app";
import { isTold } from "../forms/left-form";
import { elementsOf, type Markup } from "../kit/html";
import { failureText } from "../kit/request-json";

/** Whether the dialog still shows this content, and its conversation is still open. */
export type IsCurrent = () => boolean;

/**
 * The dialog of the page, for menus of the open conversation. `isThere` tells whether that conversation is still open.
 */
export function createThreadDialog({ modal, notice }: Pick<App, "modal" | "notice">, isThere: () => boolean) {
  let dialog: HTMLDialogElement | null = null;
  return {
    /** Replaces the content of the dialog. */
    show(title: string, content: Markup): IsCurrent {
      const shown = modal(title, content);
      dialog = shown;
      const head = shown.querySelector(".modal-head");
      return () => shown.open && head?.isConnected === true && isThere();
    },

    /** Appends to the content, and returns the last new element. */
    add(content: Markup): HTMLElement | undefined {
      const elements = elementsOf(content);
      dialog?.querySelector(".modal-head")?.parentElement?.append(...elements);
      return elements.at(-1);
    },

    close: (): void => dialog?.close(),

    /**
     * Runs `work` for these buttons, one press at a time. A failure is shown unless the dialog has other content by
     * then; it is also shown when the dialog was closed because a panel could not be loaded.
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
            if (!isTold(error) && (isCurrent() || (!dialog?.open && isThere()))) notice(failureText(error));
          } finally {
            disable(false);
          }
        };
    },
  };
}

export type ThreadDialog = ReturnType<typeof createThreadDialog>;
