import { messageOf, statusOf } from "../kit/records";
import { isFileLost } from "./lost-file";

/** Tells the user why messages still wait. */

/** The sentence for this error; empty when only the network is missing. */
export function keptText(error: unknown): string {
  // a better connection doesn't help when the message itself is refused
  const refused = `${messageOf(error)} Отмените отправку: следующие сообщения ждут.`;
  if (isFileLost(error)) return refused;
  switch (statusOf(error)) {
    case 401:
      return "Сообщения сохранены на устройстве. Для отправки войдите в свой аккаунт.";
    case 403:
    case 404:
    case 410:
      return "Сообщения для недоступного чата сохранены на устройстве. Проверьте доступ к собеседнику или группе.";
    case 413:
    case 415:
      return refused;
    case 429:
      return "Сообщения сохранены на устройстве. Сервер просит подождать перед повторной отправкой.";
    default:
      return "";
  }
}
