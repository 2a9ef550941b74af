import { announce } from "../kit/announce";
import { unheard } from "../kit/faults";
import { pause } from "../kit/pause";
import { createRounds } from "../kit/rounds";
import { isNativeOffline } from "./connectivity";

/** The origin of the review build, which has a worker of its own. */
const reviewOrigin = "http://127.0.0.1:8769";

export interface ShellRegistrationOptions {
  workers: ServiceWorkerContainer;
  events?: Window;
  isOnline?: () => boolean;
  fetcher?: (url: string, options: RequestInit) => Promise<Response>;
  /** Called with every registration that the page gets. */
  watchUpdates: (registration: ServiceWorkerRegistration) => unknown;
}

/** Waits until `isDone` holds after an event of this type, at most `ms`. */
function settled(target: EventTarget, type: string, isDone: () => boolean, ms: number): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (isDone()) finish();
    };
    const finish = () => {
      clearTimeout(timer);
      target.removeEventListener(type, look);
      resolve();
    };
    const timer = setTimeout(finish, ms);
    target.addEventListener(type, look);
    look();
  });
}

/**
 * Registers the service worker, and lets a new one save its first copies. Failures are silent: when the network is lost
 * during the installation, its return starts another run.
 */
export function createShellRegistration({
  workers,
  events = window,
  isOnline = () => navigator.onLine,
  fetcher = (url, options) => fetch(url, options),
  watchUpdates,
}: ShellRegistrationOptions): () => Promise<void> {
  const register = createRounds(async () => {
    const wasControlled = workers.controller !== null;
    // the native shell notices the network a moment later than the browser
    for (let tries = 0; tries < 20 && isOnline() && isNativeOffline(events); tries += 1) await pause(100);
    if (!isOnline() || isNativeOffline(events)) return;

    const isReview = events.location.origin === reviewOrigin;
    const registration = await workers.register(isReview ? "/demo-shell-sw.js" : "/sw.js", { type: "module" });
    if (isReview) announce(events, "quilba-demo-shell-registration");
    await watchUpdates(registration);
    if (wasControlled) return;

    const worker = registration.installing;
    if (worker) await settled(worker, "statechange", () => ["activated", "redundant"].includes(worker.state), 5000);
    await settled(workers, "controllerchange", () => workers.controller !== null, 3000);
    if (!isOnline() || !workers.controller) return;
    const me = await fetcher("/api/me", { cache: "no-store" });
    if (me.ok) await fetcher("/api/inbox", { cache: "no-store" });
  });

  return async () => {
    if (isOnline() && !events.__quilbaNativeOffline) await register().catch(unheard);
  };
}
