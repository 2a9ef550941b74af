import { isRecord } from "../kit/records";
import { type MessageNotificationTarget, parseMessageNotificationRoute } from "./message-notification-route";

interface ShownNotification {
  target: MessageNotificationTarget | null;
  close: () => void;
}

/** What the device has announced and nobody has pressed or wiped away. */
export async function shownNotifications(): Promise<ShownNotification[]> {
  const workers = await navigator.serviceWorker.getRegistrations();
  const shown = (await Promise.all(workers.map((worker) => worker.getNotifications()))).flat();
  return shown.map((notification) => ({
    target: isRecord(notification.data) ? parseMessageNotificationRoute(notification.data.target) : null,
    close: () => notification.close(),
  }));
}

/** The messages that the device has announced leave its screen with the account that they were for; without one, all. */
export async function forgetNotifications(owner?: string): Promise<void> {
  for (const { target, close } of await shownNotifications())
    if (owner === undefined || target?.owner === owner) close();
}
