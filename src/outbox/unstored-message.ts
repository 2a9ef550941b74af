import { unheard } from "../kit/faults";
import { statusOf } from "../kit/records";
import type { MessageTransport } from "./message-runs";
import { checkOutgoing, newEntry, type OutgoingMessage } from "./outgoing-message";
import type { QueuedMessage } from "./queued-message";

/** The failure of something that neither the device nor the server has taken. A refusal keeps the server's own reason. */
export function takenNowhere(cause: unknown): unknown {
  const status = statusOf(cause);
  if (status >= 400 && status < 500) return cause;
  const text =
    "На устройстве нет места, чтобы сохранить написанное, а сервер его пока не подтвердил. Освободите память или повторите при подключении.";
  return new Error(text, { cause });
}

/**
 * Sends a message that the device has no room for. Its id is that of every press, so a lost answer costs a repeat, never
 * a second message. Until the server has confirmed it, only its sender has the text.
 */
export async function sendUnstored(
  message: OutgoingMessage,
  { upload, send }: Pick<MessageTransport, "upload" | "send">,
  clearDrafts: (sent: QueuedMessage) => Promise<void>,
): Promise<QueuedMessage> {
  const entry = newEntry(message, checkOutgoing(message));
  const { file } = message;
  try {
    if (file && entry.file) entry.media = await upload(file, { ...entry.file, uploadId: entry.id });
    const { cancelled } = await send(entry);
    entry.status = cancelled ? "cancelled" : "sent";
  } catch (error) {
    throw takenNowhere(error);
  }
  // the device may have an earlier version of the text
  if (entry.status === "sent") await clearDrafts(entry).catch(unheard);
  return entry;
}
