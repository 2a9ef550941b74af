import { elementOf, html, type Markup } from "../kit/html";

const question = (message: string): Markup => html`<dialog class="exit-question" aria-label="Подтверждение выхода">
  <h2>Подтверждение выхода</h2>
  <p>${message}</p>
  <div class="dialog-actions"><button class="secondary" type="button" value="">Отмена</button><button class="primary danger" type="button" value="yes">Выйти</button></div>
</dialog>`;

/** Asks before an exit; one question at a time. Whatever closes the dialog but its red button means no. */
export async function confirmAccountExit({
  doc = document,
  message = "Вы действительно хотите выйти из аккаунта?",
}: {
  doc?: Document;
  message?: string;
} = {}): Promise<boolean> {
  if (doc.querySelector(".exit-question")) return false;
  const dialog = elementOf(question(message)) as HTMLDialogElement;
  const focused = doc.activeElement;
  doc.body.append(dialog);
  try {
    return await new Promise<boolean>((resolve) => {
      dialog.onclose = () => resolve(dialog.returnValue === "yes");
      for (const button of dialog.querySelectorAll("button")) button.onclick = () => dialog.close(button.value);
      dialog.showModal();
      dialog.querySelector("button")?.focus();
    });
  } catch {
    return false; // a question that nobody could see has no answer
  } finally {
    dialog.remove();
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }
}
