import type { LegacyOutboxSend } from "./message-outbox";
import type { OutgoingMessage } from "./outgoing-message";

const otherSend = (text: string) => new Error(`Есть прежняя неподтверждённая отправка${text}`);

/**
 * Fails when an older send is unsettled and this is another message. The same message may go out: its old id prevents a
 * double.
 */
export function checkSameSend(message: OutgoingMessage, legacy: LegacyOutboxSend): void {
  if (message.externalFile)
    throw otherSend(". Большое вложение сохранено отдельно; сначала проверьте прежнюю отправку.");
  if (message.replyTo) throw otherSend(" без цитаты. Сначала проверьте её; новый ответ сохранён в черновике.");
  const isSame =
    message.revision === legacy.revision &&
    message.body.trim() === legacy.body.trim() &&
    (message.media ?? null) === legacy.media;
  if (!isSame) throw otherSend(". Сначала проверьте её; новый текст сохранён в черновике.");
}
