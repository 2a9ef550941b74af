/*
 * Draws a message as a PNG and offers it in a dialog with a preview and a save button. Drawing may
 * take a while, so the caller's check decides afterwards whether the dialog may still appear. The
 * preview uses an object URL that lives as long as the dialog is open, while saving uses the
 * picture itself.
 */
import type { App } from "../app/app";
import type { IsCurrent } from "../chats/thread-dialog";
import { html } from "../kit/html";
import { isAbort, messageOf } from "../kit/records";
import { mediaUrl } from "../media/message-media";
import { saveBlob } from "../media/save-blob";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";
import { drawMessageCard } from "./message-card";

/** Shows a message as a picture that the user can save. Fails when its photo can't be loaded. */
export async function exportMessageImage(
  app: Pick<App, "state" | "modal" | "notice" | "getOwner">,
  message: ChatMessage,
  address: ChatAddress,
  isCurrent: IsCurrent,
): Promise<void> {
  const owner = app.getOwner();
  if (!owner) return;
  // An empty name is passed over like a missing one.
  const author = message.name || app.state.me?.profile?.name || "Участник";
  const picture = await drawMessageCard(message, { owner, url: mediaUrl(message, address), author });
  // Checked before the object URL is made, so leaving early has nothing to release.
  if (!isCurrent()) return;
  const url = URL.createObjectURL(picture);
  const dialog = app.modal(
    "Сообщение картинкой",
    html`<div class="message-share"><img class="message-card" src="${url}" alt="Картинка сообщения">
      <p class="hint">Это оформленная копия сообщения. Для снимка экрана используйте обычный скриншот устройства. Видео скачивается отдельно.</p>
      <button class="primary" type="button">Скачать PNG</button></div>`,
  );
  // Without this the browser would keep the picture in memory until the page is unloaded.
  dialog.addEventListener("close", () => URL.revokeObjectURL(url), { once: true });
  const button = dialog.querySelector<HTMLButtonElement>(".message-share > .primary");
  if (!button) return;
  button.onclick = async () => {
    // Blocks a second save while one is running; the button is released after success,
    // cancellation and failure alike.
    button.disabled = true;
    try {
      const isSaved = await saveBlob(picture, `quilba-message-${message.id}.png`, app.notice);
      if (isSaved) app.notice("Сохранено в выбранную вами папку.");
    } catch (error) {
      // Cancelling the save rejects as well, but it is told as a choice of the user and not as an
      // error.
      app.notice(isAbort(error) ? "Сохранение отменено." : messageOf(error));
    }
    button.disabled = false;
  };
}
