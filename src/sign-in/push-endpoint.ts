import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { existingDemoPushRegistration } from "../push/demo-push-registration";
import { forgetNotifications } from "../push/forget-notifications";

async function readSubscription(): Promise<PushSubscription | null | undefined> {
  if (!navigator.serviceWorker) return undefined;
  const registration = await existingDemoPushRegistration(navigator.serviceWorker, location.origin);
  return registration?.pushManager.getSubscription();
}

/** The address of this browser's push subscription; undefined without one, or when the browser keeps us waiting. */
export async function currentPushEndpoint(): Promise<string | undefined> {
  const read = async () => (await readSubscription())?.endpoint;
  return withDeadline(1500, read, () => new Error("too late")).catch(unheard);
}

/** A browser that has lost its cookie can't tell the server whose pushes it took: it gives up its address itself. */
async function endPushSubscription(): Promise<void> {
  await (await readSubscription())?.unsubscribe();
}

/** Where nobody is signed in, the browser tells nothing: no more pushes, no notifications, no number on the app's icon. */
export async function endNews(): Promise<void> {
  const clearIcon = async () => navigator.clearAppBadge?.();
  await Promise.allSettled([endPushSubscription(), forgetNotifications(), clearIcon()]);
}
