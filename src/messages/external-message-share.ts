/*
 * Opens a dialog, prepares the messages for sharing while its button is disabled, and hands them
 * over when the user presses it. Preparation yields a pair of functions: `send` is bound to the
 * button and `cancel` to the closing of the dialog. The dialog, its content and the open
 * conversation are checked again after the wait and at each press, so nothing is shared from a
 * conversation that the user has left.
 */
import type { App } from "../app/app";
import { html } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import { partsOf } from "../kit/parts";
import { isAbort, messageOf } from "../kit/records";
import { mediaUrl } from "../media/message-media";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";

/**
 * Shares messages of the open conversation with another app. Attachments are loaded before the button works, because
 * browsers open the chooser only directly after a press.
 */
export async function externalMessageShare(
  app: Pick<App, "modal" | "getOwner">,
  openAddress: () => ChatAddress | null,
  messages: readonly ChatMessage[],
): Promise<void> {
  const owner = app.getOwner();
  const address = openAddress();
  if (!owner || !address) return;
  const dialog = app.modal(
    "Переслать в другое приложение",
    html`<div class="message-share" aria-busy="true">
      <p role="status">Подготавливаем сообщения и вложения…</p>
      <button class="primary" type="button" disabled><span class="glyph">↗ </span>Выбрать приложение</button>
      <p class="hint">Файл будет передан выбранному приложению. Доступные приложения определяет телефон; обычное SMS не передаёт аудиофайлы.</p>
    </div>`,
  );
  const part = partsOf(dialog);
  const [box, status, button] = [part(".message-share"), part("[role=status]"), part<HTMLButtonElement>(".primary")];
  // Compares addresses by identity, so `openAddress` has to return the same object for as long as
  // the conversation stays open.
  const isCurrent = () => dialog.open && box.isConnected && openAddress() === address;
  const showStatus = (text: string, isFailure = false) => {
    status.textContent = text;
    status.className = isFailure ? "form-error error" : "";
  };

  // Calls `send` without awaiting anything first, because the chooser needs a fresh press. The
  // button is disabled meanwhile, so a second press can't start another handover, and works again
  // after success, cancellation or failure.
  async function handOver(send: () => Promise<void>): Promise<void> {
    if (!isCurrent()) return;
    button.disabled = true;
    try {
      await send();
      showStatus("Передано выбранному приложению. Отправку подтвердите в нём.");
    } catch (error) {
      showStatus(isAbort(error) ? "Пересылка отменена." : messageOf(error), !isAbort(error));
    }
    button.disabled = false;
  }

  try {
    const { prepareShare } = await onDemand(import("../media/message-share"));
    const urlFor = (message: ChatMessage) => mediaUrl(message, address);
    const { send, cancel } = await prepareShare(messages, { owner, isCurrent, urlFor });
    // The user may have closed the dialog during preparation. Its close event has then already
    // passed, so a listener added now would not run and `cancel` is called directly.
    if (!isCurrent()) return await cancel();
    dialog.addEventListener("close", cancel, { once: true });
    button.onclick = () => handOver(send);
    button.disabled = false;
    showStatus("Готово. Нажмите кнопку и выберите мессенджер или почту.");
  } catch (error) {
    // After a failed preparation the button stays disabled, as there is nothing to send.
    showStatus(messageOf(error), true);
  } finally {
    box.ariaBusy = null;
  }
}
