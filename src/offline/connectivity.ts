import { announce } from "../kit/announce";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { createNetworkControls } from "./network-controls";
import { createOfflineRecovery, type OfflineRecoveryOptions } from "./offline-recovery";

export interface ConnectivityOptions {
  document?: Document;
  events?: Window;
  isOnline?: () => boolean;
  recovery?: (options: OfflineRecoveryOptions) => Pick<ReturnType<typeof createOfflineRecovery>, "start" | "stop">;
  /** ms */
  now?: () => number;
}

/** An answer that was on its way when the network went may be told of after that. */
const stragglerMs = 1000;

export const isNativeOffline = (events: Window): boolean =>
  events.__quilbaNativeOffline === true || askDevice(events.QuilbaDevice, "isOffline") === true;

/** What the page believes at the moment. */
export const isPageOffline = (): boolean => document.documentElement.classList.contains("quilba-offline");

/** For what can't wait: nothing speaks against a way to the server. */
export const seemsOnline = (): boolean => navigator.onLine && !isPageOffline();

/** Resolves when the page knows of a way to the server: at once, if nothing speaks against it. */
export async function whenOnline(events: EventTarget = window): Promise<void> {
  if (isPageOffline())
    await new Promise((resolve) => events.addEventListener("quilba-online", resolve, { once: true }));
}

/** What the page knows of the way to the server. Every screen reads the class, retries wait for "quilba-online". */
export function createConnectivity({
  document: page = document,
  events = window,
  isOnline = () => navigator.onLine,
  recovery = createOfflineRecovery,
  now = () => performance.now(),
}: ConnectivityOptions = {}) {
  const root = page.documentElement;
  const holdControls = createNetworkControls(page);
  let isOffline = !isOnline() || isNativeOffline(events);
  let lostAt = Number.NEGATIVE_INFINITY;

  const probe = recovery({
    isOffline: () => isOffline,
    canCheck: () => !page.hidden,
    onReachable() {
      events.__quilbaServerReachable = true;
      events.__quilbaNativeOffline = false;
      mark(false);
    },
  });

  /** Takes a `NetworkStateDetail` from a window event or a worker message. */
  function report(detail: unknown): void {
    if (!isRecord(detail)) return;
    if (detail.offline === true || now() - lostAt >= stragglerMs) mark(detail.offline === true, detail.reason);
  }

  function mark(offline: boolean, reason?: unknown): void {
    // a copy was shown while the network read still runs: that proves nothing
    if (reason === "pending" && !offline) return;
    if (offline) events.__quilbaServerReachable = false;
    const isBack = isOffline && !offline;
    isOffline = offline;
    root.classList.toggle("quilba-offline", offline);
    holdControls(offline);
    if (offline) probe.start();
    else probe.stop();
    if (!isBack) return;
    askDevice(events.QuilbaDevice, "networkRestored");
    announce(events, "quilba-online");
  }

  const watchAgain = () => {
    if (isOffline) probe.start();
  };
  events.addEventListener("offline", () => {
    lostAt = now();
    mark(true);
  });
  events.addEventListener("online", () => {
    lostAt = Number.NEGATIVE_INFINITY;
    if (isNativeOffline(events)) probe.start();
    else mark(false);
  });
  events.addEventListener("quilba-local-network", ({ detail }) => report(detail));
  page.addEventListener("visibilitychange", () => (page.hidden ? probe.stop() : watchAgain()));
  events.addEventListener("pagehide", probe.stop);
  events.addEventListener("pageshow", watchAgain);
  if (isOffline) mark(true);

  return { report, isOffline: () => isOffline };
}

/** The connectivity of this page, with what its service worker hears of the network. */
export function followConnectivity(workers: ServiceWorkerContainer | undefined = navigator.serviceWorker) {
  const { report, isOffline } = createConnectivity();
  workers?.addEventListener("message", ({ data }) => {
    if (isRecord(data) && data.type === "quilba-network") report(data);
  });
  return { isOffline };
}
