import { reportFault } from "../kit/faults";
import { type IncomingCallDisplayStatus, readDisplayStatus } from "./call-display-status";

/** `message` says what was asked for and what to do now. `handled` is false when nothing was missing. */
export type NotificationSetup = { handled: true; message: string } | { handled: false };

function readStatus(device: QuilbaDevice): IncomingCallDisplayStatus {
  try {
    return readDisplayStatus(device);
  } catch (error) {
    reportFault(error);
    throw new Error("Не удалось проверить настройки входящих. Повторите проверку.");
  }
}

/**
 * Asks Android for the first thing that notifications of calls lack. It fails with a text that says what the user
 * can do. The app itself uses the longer way of `native-call-setup`.
 */
export function requestNativeNotificationSetup(device: QuilbaDevice): NotificationSetup {
  if (!device.notificationsAllowed)
    throw new Error("Эта сборка не позволяет проверить разрешение уведомлений. Обновите приложение.");
  if (device.notificationsAllowed() !== true) {
    if (!device.requestNotifications) throw new Error("Откройте настройки уведомлений QUILBA в Android.");
    device.requestNotifications();
    return {
      handled: true,
      message: "Подтвердите уведомления в окне Android. После возвращения проверим подключение.",
    };
  }
  const { fullScreenAllowed, callChannelAllowed, callChannelHighPriority } = readStatus(device);
  if (fullScreenAllowed === false) {
    if (!device.openIncomingCallSettings)
      throw new Error("Разрешите полноэкранные входящие QUILBA в настройках Android.");
    device.openIncomingCallSettings();
    return { handled: true, message: "Разрешите полноэкранные входящие QUILBA и вернитесь в приложение." };
  }
  if (callChannelAllowed === false || callChannelHighPriority === false) {
    if (!device.openSectionNotificationSettings)
      throw new Error("Проверьте звук и приоритет входящих звонков QUILBA в Android.");
    device.openSectionNotificationSettings("chats", "calls");
    return {
      handled: true,
      message: "Разрешите уведомления звонков и высокий приоритет, затем вернитесь в QUILBA.",
    };
  }
  return { handled: false };
}
