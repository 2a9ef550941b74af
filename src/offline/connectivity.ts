import { announce } from "../kit/announce";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { createLineReturns } from "./line-returns";
import { createNetworkControls } from "./network-controls";
import { createOfflineRecovery, type OfflineRecoveryOptions } from "./offline-recovery";

export interface ConnectivityOptions {
  document?: Document;
  events?: Window;
  isOnline?: () => boolean;
  recovery?: (options: OfflineRecoveryOptions) => Pick<ReturnType<typeof createOfflineRecovery>, "start" | "stop">;
  /** The time in ms. */
  now?: () => number;
}

/** A report of an answer may come late. For so long after a loss of the network it doesn't count as its return. */
const stragglerMs = 1000;

export const isNativeOffline = (events: Window): boolean =>
  events.__quilbaNativeOffline === true || askDevice(events.QuilbaDevice, "isOffline") === true;

/** Whether the page counts as offline now. */
export const isPageOffline = (): boolean => document.documentElement.classList.contains("quilba-offline");

/** Whether neither the browser nor the page knows of a lost connection. */
export const seemsOnline = (): boolean => navigator.onLine && !isPageOffline();

/** Asks the server whether it is there, for somebody who can't wait until the page finds that out by itself. */
export async function isReachable(timeout: number): Promise<boolean> {
  let isThere = false;
  const always = () => true;
  const onReachable = () => {
    isThere = true;
  };
  const probe = createOfflineRecovery({ isOffline: always, canCheck: always, onReachable, timeout });
  probe.start();
  await probe.check();
  probe.stop();
  return isThere;
}

/** Resolves when the page doesn't count as offline, which "quilba-online" may tell later. */
export async function whenOnline(): Promise<void> {
  const root = document.documentElement;
  while (isPageOffline())
    await new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => {
        observer.disconnect();
        resolve();
      });
      observer.observe(root, { attributeFilter: ["class"] });
    });
}

/**
 * Follows whether the page can reach the server. Screens read the class on the root, retries wait for "quilba-online".
 */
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
  /** Whether the device itself has spoken of its network since the last return. */
  let isSure = isOffline;
  const returns = createLineReturns({ now, tell: () => announce(events, "quilba-online") });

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
    if (offline && !isOffline) returns.lost();
    isOffline = offline;
    root.classList.toggle("quilba-offline", offline);
    holdControls(offline);
    if (offline) probe.start();
    else probe.stop();
    if (!isBack) return;
    askDevice(events.QuilbaDevice, "networkRestored");
    returns.back(isSure);
    isSure = false;
  }

  const watchAgain = () => {
    if (isOffline) probe.start();
  };
  events.addEventListener("offline", () => {
    lostAt = now();
    isSure = true;
    mark(true);
  });
  events.addEventListener("online", () => {
    lostAt = Number.NEGATIVE_INFINITY;
    isSure = true;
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

/** Follows the connectivity of this page, also by the reports of its service worker. */
export function followConnectivity(workers: ServiceWorkerContainer | undefined = navigator.serviceWorker) {
  const { report, isOffline } = createConnectivity();
  workers?.addEventListener("message", ({ data }) => {
    if (isRecord(data) && data.type === "quilba-network") report(data);
  });
  return { isOffline };
}
