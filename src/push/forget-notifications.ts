import { isRecord } from "../kit/records";
import { type MessageNotificationTarget, parseMessageNotificationRoute } from "./message-notification-route";

interface ShownNotification {
  target: MessageNotificationTarget | null;
  close: () => void;
}

/** The notifications that the device still shows. */
export async function shownNotifications(): Promise<ShownNotification[]> {
  const workers = await navigator.serviceWorker.getRegistrations();
  const shown = (await Promise.all(workers.map((worker) => worker.getNotifications()))).flat();
  return shown.map((notification) => ({
    target: isRecord(notification.data) ? parseMessageNotificationRoute(notification.data.target) : null,
    close: () => notification.close(),
  }));
}

/** Removes the shown notifications of an account that leaves the device; without an account all of them. */
export async function forgetNotifications(owner?: string): Promise<void> {
  for (const { target, close } of await shownNotifications())
    if (owner === undefined || target?.owner === owner) close();
}
