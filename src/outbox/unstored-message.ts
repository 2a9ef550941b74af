import { statusOf } from "../kit/records";
import type { MessageTransport } from "./message-runs";
import { checkOutgoing, newEntry, type OutgoingMessage } from "./outgoing-message";
import type { QueuedMessage } from "./queued-message";

/**
 * Sends a message that the device has no room for. Its id is that of every press, so a lost answer costs a repeat, never
 * a second message. Until the server has confirmed it, only its sender has the text.
 */
export async function sendUnstored(
  message: OutgoingMessage,
  { upload, send }: Pick<MessageTransport, "upload" | "send">,
): Promise<QueuedMessage> {
  const entry = newEntry(message, checkOutgoing(message));
  const { file } = message;
  try {
    const media = file && entry.file ? await upload(file, { ...entry.file, uploadId: entry.id }) : entry.media;
    const { cancelled } = await send({ ...entry, media });
    return { ...entry, media, deliveredMedia: media, status: cancelled ? "cancelled" : "sent" };
  } catch (cause) {
    const status = statusOf(cause);
    // the server has said why it doesn't take this message
    if (status >= 400 && status < 500) throw cause;
    throw new Error(
      "На устройстве нет места, чтобы сохранить сообщение, а сервер его пока не подтвердил. Освободите память или повторите при подключении.",
      { cause },
    );
  }
}
