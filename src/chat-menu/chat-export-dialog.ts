/*
 * Saves the open conversation as a text file in two stages. First the whole history is read part
 * by part; only when it is complete is the text made and a save button added to the dialog. Saving
 * waits for a press of that button and can be repeated with the same text. After each wait for the
 * history, `isCurrent` decides whether the dialog and the conversation are still there to be
 * updated.
 */
import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { orElse } from "../kit/faults";
import { html } from "../kit/html";
import { isAbort, messageOf } from "../kit/records";
import { saveBlob } from "../media/save-blob";
import type { ChatMessage } from "../model/chat-records";
import { chatExportFilename, exportChatText } from "./chat-export";
import { collectOpenHistory, isPageLimit } from "./chat-history-index";

/** Every message of the open conversation; null when it can't be read to its first one, or nobody waits. */
async function readWhole(app: App, thread: OpenThread, isCurrent: () => boolean) {
  // Parts are joined once at the end, in the order they were read.
  const messages: ChatMessage[][] = [];
  let before: string | undefined;
  for (;;) {
    const part = await collectOpenHistory(app, thread, { isCurrent, before });
    messages.push(part.messages);
    if (part.complete) return messages.flat();
    // Reaching the page limit only means that another round is needed, from the cursor of this
    // part. Any other incomplete part gives up the export, since a file with a gap would pass for
    // the full history.
    if (!isPageLimit(part)) return null;
    before = part.nextCursor;
  }
}

/** Makes a text file of the open conversation. */
export async function prepareChatExport(app: App, thread: OpenThread): Promise<void> {
  const dialog = app.modal(
    "Экспорт чата",
    html`<div class="message-share" aria-busy="true">
      <p>Текстовая копия. Фото, видео и аудиофайлы в файл не включаются.</p>
      <p role="status">Загружаем полную историю…</p>
    </div>`,
  );
  const box = dialog.querySelector(".message-share") as HTMLElement;
  const status = box.querySelector("[role=status]") as HTMLElement;
  // Also covers a switch to another conversation while the dialog is still open.
  const isCurrent = () => dialog.open && box.isConnected && thread.isOpen();
  const showStatus = (text: string, isFailure = false) => {
    status.textContent = text;
    status.className = isFailure ? "form-error error" : "";
  };

  const messages = await readWhole(app, thread, isCurrent).catch(orElse(null));
  // Nobody is looking any more, so neither an error nor a button is shown.
  if (!isCurrent()) return;
  box.ariaBusy = null;
  if (!messages) return showStatus("Не удалось загрузить всю историю. Проверьте связь и повторите экспорт.", true);
  // `complete` may be stated here because `readWhole` answers with messages only after a complete
  // last part. Messages that arrive later aren't in this text.
  const text = exportChatText({ title: thread.chatName, messages, complete: true });
  showStatus("История загружена. Готов текстовый файл.");

  const button = document.createElement("button");
  button.type = "button";
  button.className = "primary";
  button.textContent = "Сохранить текстовый файл";
  button.onclick = async () => {
    if (!isCurrent()) return;
    // Prevents a second save while the first is under way. The button is enabled again after
    // success, cancellation and failure alike, so the user can retry without loading the history
    // again.
    button.disabled = true;
    try {
      const file = new Blob([text], { type: "text/plain;charset=utf-8" });
      const isSaved = await saveBlob(file, chatExportFilename(thread.chatName), showStatus);
      showStatus(
        isSaved ? "Сохранено в выбранную вами папку." : "Файл передан для скачивания. Проверьте загрузки устройства.",
      );
    } catch (error) {
      // A cancelled save is the user's own choice, so it is reported without the look of an error.
      showStatus(isAbort(error) ? "Сохранение отменено." : messageOf(error), !isAbort(error));
    }
    button.disabled = false;
  };
  box.append(button);
}
