/*
 * Turns the phone shell's answers about permissions, the call channel, push and background limits
 * into one next step for the user. The public function wraps an ordered chain of checks that stops
 * at the first problem, so a later check may rely on the earlier ones having passed. A reading
 * that is absent or of the wrong type ends in "unknown" instead of being taken as a yes or a no.
 * Nothing is stored between calls; whether the device is registered comes from the caller.
 */
import { reportFault } from "../kit/faults";
import { backgroundDiagnosticLines } from "./background-diagnostics";
import { googleIsUpdating, readDisplayStatus } from "./call-display-status";

/**
 * The dialog picks its button label by `step` and shows `text` as the status line. The checks
 * below don't return "optout" or "connection" and don't set `waiting`.
 */
export interface CallSetupState {
  step:
    | "optout"
    | "notifications"
    | "fullscreen"
    | "channel"
    | "push-service"
    | "background"
    | "registration"
    | "configured"
    | "connection"
    | "unknown";
  text: string;
  /** The user was sent to Android's settings. */
  waiting?: true;
}

/** Finds the first thing that is missing for calls to ring on a locked screen. */
export function nativeCallSetupState(
  device: QuilbaDevice,
  { registered = false }: { registered?: boolean } = {},
): CallSetupState {
  // Calls into the shell can throw, and a status that can't be parsed does too. Either becomes an
  // ordinary "unknown" state, so callers need no error handling of their own.
  try {
    return findMissing(device, registered);
  } catch (error) {
    reportFault(error);
    return { step: "unknown", text: "Не удалось прочитать настройки входящих. Повторите проверку." };
  }
}

function findMissing(device: QuilbaDevice, isRegistered: boolean): CallSetupState {
  const unknown = (text: string): CallSetupState => ({ step: "unknown", text });
  if (!device.notificationsAllowed) return unknown("Не удалось проверить Android-разрешения. Обновите приложение.");
  const isAllowed = device.notificationsAllowed();
  // A strict type check, because a shell that answers with the string "true" would otherwise pass
  // as allowed.
  if (typeof isAllowed !== "boolean") return unknown("Android не сообщил состояние уведомлений.");
  if (!isAllowed)
    return {
      step: "notifications",
      text: "Уведомления выключены. Без них входящий на закрытом экране не подключён.",
    };
  if (!device.incomingCallDisplayStatus) return unknown("Эта сборка не сообщает состояние полноэкранных входящих.");

  const status = readDisplayStatus(device);
  if (typeof status.fullScreenAllowed !== "boolean")
    return unknown("Android не подтвердил состояние полноэкранного вызова.");
  if (!status.fullScreenAllowed) return { step: "fullscreen", text: "Разрешите полноэкранный входящий звонок." };

  const { callChannelConfigured, callChannelAllowed, callChannelHighPriority } = status;
  // An explicit false in any of the three sends the user to the channel settings. An undefined
  // value isn't matched here and falls through to the next check.
  if ([callChannelConfigured, callChannelAllowed, callChannelHighPriority].includes(false))
    return { step: "channel", text: "Проверьте канал входящих звонков, звук и высокий приоритет." };
  // `callChannelConfigured` is left out, so a shell that doesn't report it can still pass if the
  // other two are true.
  if (callChannelAllowed !== true || callChannelHighPriority !== true)
    return unknown("Приоритет канала входящих ещё не подтверждён.");

  const { devicePushConfigured, googlePlayServicesStatus: google } = status;
  if (devicePushConfigured === false)
    return {
      step: "push-service",
      text: "В этой сборке не настроены фоновые уведомления. Нужно обновление приложения; повторное включение разрешений не исправит подключение.",
    };
  // This must come before the comparisons with known codes: an undefined or fractional status
  // would otherwise reach `google !== 0` and be reported as an unavailable service.
  if (devicePushConfigured !== true || !Number.isInteger(google) || Number(google) < 0)
    return unknown("Служба фоновых уведомлений не сообщила достоверное состояние. Повторите проверку.");
  if (googleIsUpdating.has(google))
    return {
      step: "push-service",
      text: "Служба уведомлений Google требует обновления или ещё обновляется. После восстановления проверьте подключение снова.",
    };
  // Zero is the one status that lets the chain go on. For example, 18 is caught by the set above
  // and asks for an update, while 7 ends here as unavailable.
  if (google !== 0)
    return {
      step: "push-service",
      text: "Служба уведомлений Google недоступна на этом устройстве. Другой канал в этой сборке ещё не подключён; входящие при закрытом приложении не подтверждены.",
    };

  if (typeof status.backgroundRestricted !== "boolean")
    return unknown("Android не сообщил состояние фоновой работы приложения.");
  if (status.backgroundRestricted)
    return {
      step: "background",
      text: "Android ограничивает работу QUILBA в фоне. Откройте настройки приложения и разрешите фоновую работу; затем вернитесь для повторной проверки.",
    };

  const background = backgroundDiagnosticLines(status).join(" ");
  // Registration is looked at last, so `registered: true` can't hide a permission that has been
  // withdrawn since.
  if (isRegistered)
    return {
      step: "configured",
      text: `Разрешения проверены, регистрация устройства подтверждена. ${background} Реальный звонок проверяется отдельно.`,
    };
  return {
    step: "registration",
    text: `Разрешения есть. Нужно подтвердить подключение устройства к серверу. ${background}`,
  };
}
