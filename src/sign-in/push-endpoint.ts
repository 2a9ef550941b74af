import { withDeadline } from "../kit/deadline";

/** The address of this browser's push subscription; undefined without one, or when the browser keeps us waiting. */
export async function currentPushEndpoint(): Promise<string | undefined> {
  const read = async () => {
    const registration = await navigator.serviceWorker?.getRegistration();
    return (await registration?.pushManager.getSubscription())?.endpoint;
  };
  return withDeadline(1500, read, () => new Error("too late")).catch(() => undefined);
}
