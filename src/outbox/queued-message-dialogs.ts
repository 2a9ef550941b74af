import { subject } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import { unnamedAttachment } from "../model/attachment-names";
import type { ChatAddress } from "../model/chat-address";
import { holdsConversation } from "./held-message";
import type { MessageOutbox } from "./message-outbox";
import type { MessageQueueController } from "./message-queue-controller";
import { isSameChat, isWaiting, type QueuedMessage } from "./queued-message";

export interface QueuedMessageDialogsOptions {
  controller: MessageQueueController;
  outbox: Pick<MessageOutbox, "read">;
  getOwner: () => string | null;
  getChat: () => ChatAddress | null;
  notice: (text: string) => void;
  modal: (title: string, body: Markup) => void;
  scheduleBackground: () => Promise<unknown>;
  /** Sends now and tells the user when it fails. */
  sync: () => Promise<void>;
  /** Cancels a message with a large file, and frees the space of the file. */
  cancelLarge: (owner: string, entry: QueuedMessage) => Promise<LargeOutcome>;
}

/** The outcome for the file of a cancelled message. */
export interface LargeOutcome {
  cacheRemoved: boolean;
  /** Set when the file stays because something else needs it. */
  retainedForReferences?: true;
}

function outcomeText({ cacheRemoved, retainedForReferences }: LargeOutcome): string {
  if (cacheRemoved) return "Отправка отменена, локальное вложение очищено";
  if (retainedForReferences) return "Отправка отменена. Файл сохранён в черновиках, избранном или другой отправке";
  return "Отправка отменена. Опубликованный файл ожидает штатной очистки";
}

/** The dialogs in which the user cancels a waiting message, or settles a send of an earlier version. */
export function createQueuedMessageDialogs(options: QueuedMessageDialogsOptions) {
  const { controller, outbox, getOwner, getChat, notice, modal, scheduleBackground, sync, cancelLarge } = options;

  /** Remembers account and conversation. What comes after a wait is shown only if both are still the same. */
  function captureChat() {
    const owner = getOwner();
    const chat = getChat();
    if (!owner || !chat) return null;
    const isCurrent = () => {
      const now = getChat();
      return getOwner() === owner && now !== null && isSameChat(now, chat);
    };
    return { owner, chat, isCurrent };
  }

  /** Runs `act` at a click on the dialog's button, once at a time. */
  function onConfirm(id: string, isCurrent: () => boolean, act: (close: () => void) => Promise<void>): void {
    const button = document.querySelector<HTMLButtonElement>(`#${id}`);
    if (!button) return;
    button.onclick = async () => {
      if (!isCurrent()) return;
      button.disabled = true;
      try {
        await act(() => button.closest("dialog")?.close());
      } catch (error) {
        if (isCurrent()) notice(messageOf(error));
      } finally {
        button.disabled = false;
      }
    };
  }

  /** Cancels these messages: stores the wish for each, then tells the server if it can be reached. */
  async function takeBack(owner: string, entries: readonly QueuedMessage[], close: () => void): Promise<void> {
    for (const entry of entries) await controller.cancel(owner, entry.id, entry);
    close();
    notice("Запрос отмены сохранён. Ожидаем подтверждения сервера.");
    void scheduleBackground();
    try {
      for (const entry of entries) {
        if (entry.externalFile) notice(outcomeText(await cancelLarge(owner, entry)));
        else await controller.flushCancellation(owner, entry.id);
      }
    } catch (error) {
      // without a connection the toast is enough: the queue repeats the request
      if (!holdsConversation(error)) return;
    }
    await sync();
  }

  return {
    async cancelQueuedMessage(id: string): Promise<void> {
      const asked = captureChat();
      if (!asked) return;
      const { owner, chat, isCurrent } = asked;
      const entry = (await controller.queue.read(owner)).find((other) => other.id === id && isSameChat(other, chat));
      if (!isCurrent() || !entry) return;
      modal(
        "Отменить отправку?",
        html`${subject(entry.body || entry.file?.name || unnamedAttachment)}<p>Запрос отмены сохранится и будет выполнен при подключении. Если сообщение уже доставлено, оно будет удалено у участников. Уже прочитанный текст и сохранённые копии отменить невозможно.</p><div class="dialog-actions"><button id="confirmQueuedCancellation" class="primary" type="button">Отменить отправку</button></div>`,
      );
      onConfirm("confirmQueuedCancellation", isCurrent, (close) => takeBack(owner, [entry], close));
    },

    /** Shows the messages that wait for a conversation that can't be opened any more. */
    async showWaitingChat(target: string): Promise<void> {
      const owner = getOwner();
      if (!owner) return;
      const entries = (await controller.queue.read(owner)).filter(
        (entry) => entry.target === target && isWaiting(entry),
      );
      const pending = entries.filter(({ status }) => status === "pending");
      if (getOwner() !== owner || entries.length === 0) return;
      modal(
        entries[0]?.chatName || "Переписка",
        html`${entries.map(
          ({ body, file }) =>
            html`<blockquote class="whole" dir="auto">${body || file?.name || unnamedAttachment}</blockquote>`,
        )}<p>Эта переписка сейчас недоступна. Написанное ждёт на устройстве и уйдёт само, если доступ вернётся.</p><div class="dialog-actions">${
          pending.length > 0 &&
          html`<button id="confirmQueuedCancellation" class="primary" type="button">Отменить отправку</button>`
        }<button class="secondary" type="button" data-close>${pending.length > 0 ? "Оставить" : "Закрыть"}</button></div>`,
      );
      const isCurrent = () => getOwner() === owner;
      onConfirm("confirmQueuedCancellation", isCurrent, (close) => takeBack(owner, pending, close));
    },

    async reviewLegacySend(): Promise<void> {
      const asked = captureChat();
      if (!asked) return;
      const { owner, chat, isCurrent } = asked;
      const older = await outbox.read(owner, chat.scope, chat.target);
      if (older?.status !== "pending" || !isCurrent()) return;
      modal(
        "Прежняя отправка",
        html`<blockquote>${older.body || "Сообщение с вложением"}</blockquote><p>Подтверждение этой отправки не получено. Повторим с прежним номером сообщения, чтобы избежать дубля. Текущий черновик останется.</p><div class="dialog-actions"><button id="confirmLegacySend" class="primary" type="button">Повторить прежнюю отправку</button><button class="secondary" type="button" data-close>Проверить позже</button></div>`,
      );
      onConfirm("confirmLegacySend", isCurrent, async (close) => {
        await controller.reviewLegacy(owner, chat.scope, chat.target);
        close();
        await sync();
      });
    },
  };
}
