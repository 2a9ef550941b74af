import { isRecord } from "../kit/records";
import { parseMessageNotificationRoute } from "./message-notification-route";

/** Somebody leaves the device for good: the messages that it has announced to him leave its screen, too. */
export async function forgetNotifications(owner: string): Promise<void> {
  const workers = await navigator.serviceWorker.getRegistrations();
  const shown = (await Promise.all(workers.map((worker) => worker.getNotifications()))).flat();
  for (const notification of shown) {
    const target = isRecord(notification.data) && parseMessageNotificationRoute(notification.data.target);
    if (target && target.owner === owner) notification.close();
  }
}
