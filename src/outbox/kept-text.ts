import { messageOf, statusOf } from "../kit/records";

/** Why messages still wait, in words for who has written them. */

export const waitsForNetwork = "Отправка сохранена на устройстве. Повторим при подключении.";

/** Empty when it is the network alone. */
export function keptText(error: unknown): string {
  switch (statusOf(error)) {
    case 401:
      return "Сообщения сохранены на устройстве. Для отправки войдите в свой аккаунт.";
    case 403:
    case 404:
    case 410:
      return "Сообщения для недоступного чата сохранены на устройстве. Проверьте доступ к собеседнику или группе.";
    case 413:
    case 415:
      // no connection mends what is wrong with the message itself
      return `${messageOf(error)} Отмените отправку: следующие сообщения ждут.`;
    case 429:
      return "Сообщения сохранены на устройстве. Сервер просит подождать перед повторной отправкой.";
    default:
      return "";
  }
}
