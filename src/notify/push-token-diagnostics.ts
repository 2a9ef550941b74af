/*
 * Turns what the shell and the server report into Russian lines for the user. One function covers
 * the phone's push token, the other the delivery by the server, and neither needs the other.
 * Values may be missing or of an unexpected type, so a text confirms something only when its value
 * matches exactly, and otherwise says that it is unconfirmed.
 */
import { googleIsMissing, type IncomingCallDisplayStatus } from "./call-display-status";
import type { NativePushConfig } from "./native-push-registration";

/** Describes, for finding faults, what the shell and the server know about notifications on this phone. */

const stages = new Map<unknown, string>([
  ["requested", "Запрошен адрес фоновых уведомлений; получение ещё не подтверждено."],
  ["firebase-not-initialized", "Firebase не запущен в установленной сборке. Адрес фоновых уведомлений не получен."],
  [
    "token-obtained",
    "Адрес фоновых уведомлений получен. Это ещё не подтверждает регистрацию на сервере или доставку звонка.",
  ],
  ["token-request-failed", "Firebase не выдал адрес фоновых уведомлений. Требуется диагностика телефона."],
  ["token-request-exception", "Запрос адреса фоновых уведомлений завершился ошибкой приложения."],
]);

/**
 * Rejects 0, fractions, NaN and numbers in strings, so what passes can be compared with the clock
 * in milliseconds.
 */
export const isMoment = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/** How far the phone has come in getting its push token. */
export function pushTokenDiagnosticLines(
  { pushTokenStage, pushTokenStageAt: at }: IncomingCallDisplayStatus,
  now = Date.now(),
): string[] {
  const lines = [
    stages.get(pushTokenStage) ?? "Эта сборка ещё не предоставила результат получения адреса фоновых уведомлений.",
  ];
  // A time that is missing or ahead of the clock would give a wrong age, so only the stage is
  // shown.
  if (!isMoment(at) || at > now) return lines;
  lines.push(`Проверка адреса уведомлений: ${new Date(at).toLocaleString("ru-RU")}`);
  // Exactly 15 minutes, 900000 ms, still counts as fresh; one millisecond more adds the warning.
  if (now - at > 15 * 60_000)
    lines.push("Это сохранённый результат старше 15 минут; текущее состояние не подтверждено.");
  return lines;
}

/** Describes how the server notifies phones, as far as this phone supports it. */
export function pushTransportLabel(
  server: NativePushConfig | null | undefined,
  { devicePushConfigured }: IncomingCallDisplayStatus,
  playStatus: number | null,
): string {
  // A status other than 0 comes before everything about the server, since the server's state
  // doesn't help a phone that Google's service can't reach. Both null and 0 go on to the checks
  // below.
  if (playStatus) {
    const advice = googleIsMissing.has(playStatus)
      ? "Другой канал фоновых уведомлений в этой сборке ещё не подключён."
      : "Проверьте состояние сервисов Google. После восстановления повторите проверку.";
    return `Фоновая доставка через Google сейчас недоступна. ${advice}`;
  }
  if (server?.enabled === false) return "Сервис входящих на сервере отключён.";
  // Also covers a missing reply, so below this line `server` is an object with `enabled` true.
  if (server?.enabled !== true) return "Не удалось подтвердить состояние сервиса входящих на сервере.";
  if (devicePushConfigured !== true) return "В этой сборке не подтверждено подключение сервиса уведомлений.";
  if (server.subscribed === true)
    return "Это устройство зарегистрировано для входящих. Проверьте вызов при закрытом приложении.";
  if (server.subscribed === false)
    return "Это устройство ещё не зарегистрировано для входящих. Проверьте подключение уведомлений в QUILBA.";
  // Reached when `subscribed` is neither true nor false, so nothing is claimed about this device.
  return "Сервис входящих на сервере включён. Регистрация именно этого устройства ещё не подтверждена.";
}
