import { isRecord } from "../kit/records";
import { parseMessageNotificationRoute } from "./message-notification-route";

/** The messages that the device has announced leave its screen with the account that they were for; without one, all. */
export async function forgetNotifications(owner?: string): Promise<void> {
  const workers = await navigator.serviceWorker.getRegistrations();
  const shown = (await Promise.all(workers.map((worker) => worker.getNotifications()))).flat();
  for (const notification of shown) {
    const target = isRecord(notification.data) && parseMessageNotificationRoute(notification.data.target);
    if (owner === undefined || (target && target.owner === owner)) notification.close();
  }
}
