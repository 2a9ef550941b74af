import { withDeadline } from "../kit/deadline";
import { existingDemoPushRegistration } from "../push/demo-push-registration";

/** The address of this browser's push subscription; undefined without one, or when the browser keeps us waiting. */
export async function currentPushEndpoint(): Promise<string | undefined> {
  const read = async () => {
    if (!navigator.serviceWorker) return undefined;
    const registration = await existingDemoPushRegistration(navigator.serviceWorker, location.origin);
    return (await registration?.pushManager.getSubscription())?.endpoint;
  };
  return withDeadline(1500, read, () => new Error("too late")).catch(() => undefined);
}
