import { withDeadline } from "../kit/deadline";
import { unheard } from "../kit/faults";
import { existingDemoPushRegistration } from "../push/demo-push-registration";
import { forgetNotifications } from "../push/forget-notifications";

async function readSubscription(): Promise<PushSubscription | null | undefined> {
  if (!navigator.serviceWorker) return undefined;
  const registration = await existingDemoPushRegistration(navigator.serviceWorker, location.origin);
  return registration?.pushManager.getSubscription();
}

/** The address of this browser's push subscription; undefined when there is none or the browser takes too long. */
export async function currentPushEndpoint(): Promise<string | undefined> {
  const readEndpoint = async () => (await readSubscription())?.endpoint;
  return withDeadline(1500, readEndpoint, () => new Error("too late")).catch(unheard);
}

/**
 * Ends the subscription in the browser itself: without a cookie, the server can't know which account it belonged to.
 */
async function endPushSubscription(): Promise<void> {
  await (await readSubscription())?.unsubscribe();
}

/**
 * Removes all notifications when nobody is signed in: the push subscription, the shown ones, and the number on the
 * app's icon.
 */
export async function endNews(): Promise<void> {
  const clearIcon = async () => navigator.clearAppBadge?.();
  await Promise.allSettled([endPushSubscription(), forgetNotifications(), clearIcon()]);
}
