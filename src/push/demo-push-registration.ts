import { withDeadline } from "../kit/deadline";
import { createLifetime } from "../kit/lifetime";

/** The scope of the push worker. It holds no pages, because another worker serves them. */
export const demoPushScope = "/demo-push/";

/** The registration of the push worker; null when this browser has none. */
export async function existingDemoPushRegistration(
  container: Pick<ServiceWorkerContainer, "getRegistration">,
  origin: string,
): Promise<ServiceWorkerRegistration | null> {
  const { href } = new URL(demoPushScope, origin);
  const registration = await container.getRegistration(href);
  // without a push worker the browser gives the worker of the pages, whose scope includes this address
  return registration?.scope === href ? registration : null;
}

const notInstalled = () => new Error("Push-worker демо не установлен");

/**
 * Registers the push worker if needed, and waits until it is active. The wait is limited, as its script may never
 * arrive.
 */
export async function activeDemoPushRegistration(
  container: Pick<ServiceWorkerContainer, "register">,
  { timeoutMs = 10_000 }: { timeoutMs?: number } = {},
): Promise<ServiceWorkerRegistration> {
  const life = createLifetime();

  async function activate(): Promise<ServiceWorkerRegistration> {
    const registration = await container
      .register("/demo-push-sw.js", { type: "module", scope: demoPushScope })
      .catch(() => Promise.reject(notInstalled()));
    if (registration.active) return registration;
    const worker = registration.installing ?? registration.waiting;
    if (!worker) throw new Error("Push-worker демо не запущен");
    return new Promise((resolve, reject) => {
      const look = () => {
        if (worker.state === "activated") resolve(registration);
        if (worker.state === "redundant") reject(notInstalled());
      };
      life.listen(worker, "statechange", look);
      look();
    });
  }

  const late = () => new Error("Истекло время запуска push-worker демо");
  return withDeadline(timeoutMs, activate, late).finally(life.end);
}
