import { withDeadline } from "../kit/deadline";
import { existingDemoPushRegistration } from "../push/demo-push-registration";

async function readSubscription(): Promise<PushSubscription | null | undefined> {
  if (!navigator.serviceWorker) return undefined;
  const registration = await existingDemoPushRegistration(navigator.serviceWorker, location.origin);
  return registration?.pushManager.getSubscription();
}

/** The address of this browser's push subscription; undefined without one, or when the browser keeps us waiting. */
export async function currentPushEndpoint(): Promise<string | undefined> {
  const read = async () => (await readSubscription())?.endpoint;
  return withDeadline(1500, read, () => new Error("too late")).catch(() => undefined);
}

/**
 * Where nobody is signed in, the browser takes no more pushes. A browser that has lost its cookie can't tell the server
 * whose they were: it gives up its address itself.
 */
export async function endPushSubscription(): Promise<void> {
  const subscription = await readSubscription().catch(() => null);
  await subscription?.unsubscribe().catch(() => false);
}
