/** Why the phone has no push token, and whether another try can help. */
const errors = {
  "firebase-not-initialized": {
    retry: false,
    text: "Firebase не инициализирован в приложении. Нужно проверить установленную Android-сборку.",
  },
  "firebase-auth-error": {
    retry: false,
    text: "Firebase отклонил получение токена устройства. Требуется проверить конфигурацию приложения; повторный вход в аккаунт QUILBA сам по себе это не подтверждает.",
  },
  "google-services-missing": {
    retry: false,
    text: "Сервис получения Google push-токена недоступен. Проверьте наличие и состояние сервисов Google.",
  },
  "permission-denied": {
    retry: false,
    text: "Android запретил доступ при получении push-токена. Проверьте разрешения приложения.",
  },
  "too-many-registrations": {
    retry: false,
    text: "Сервис сообщил о слишком большом количестве регистраций устройства. Не удаляйте данные QUILBA; требуется диагностика.",
  },
  "service-unavailable": {
    retry: true,
    text: "Сервис push-токена временно недоступен. Повторите проверку после восстановления соединения.",
  },
  unavailable: {
    retry: true,
    text: "Не удалось получить push-токен устройства. Точная причина пока не подтверждена.",
  },
};

/**
 * The reasons are the keys of `errors`, so a new entry there extends this type and needs both a
 * `text` and a `retry`.
 */
export type PushTokenReason = keyof typeof errors;

/**
 * Carries both halves of an entry: the text becomes `message`, and `retry` lets a caller decide
 * without reading the text.
 */
export class PushTokenError extends Error {
  readonly retry: boolean;

  constructor(readonly tokenReason: PushTokenReason) {
    super(errors[tokenReason].text);
    this.retry = errors[tokenReason].retry;
  }
}

/**
 * The code can be any value, so only an own key counts: `in` would also accept inherited names
 * such as "toString", which have no text.
 */
const isReason = (code: unknown): code is PushTokenReason => typeof code === "string" && Object.hasOwn(errors, code);

/**
 * Doesn't throw for a code it can't find. "permission-denied" gives `retry` false, while 42 or
 * null becomes "unavailable" with `retry` true.
 */
export const nativePushTokenError = (code: unknown): PushTokenError =>
  new PushTokenError(isReason(code) ? code : "unavailable");
