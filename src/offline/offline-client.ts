import { unheard } from "../kit/faults";
import { followConnectivity } from "./connectivity";
import { showReviewShell } from "./review-shell";
import { createShellRegistration } from "./shell-registration";

/**
 * The page's side of working without a network. It runs before any code of an account: it knows whether the server can
 * be reached, registers the service worker and has the account's data prepared.
 */

const workers = isSecureContext ? navigator.serviceWorker : undefined;
const { isOffline } = followConnectivity(workers);

/** An update can wait until the first screen is there. */
async function watchUpdates(registration: ServiceWorkerRegistration | undefined): Promise<void> {
  if (!registration) return;
  const { watchShellUpdates } = await import("./shell-update-policy");
  watchShellUpdates(registration);
}

/** For what would hold up the first screen on a slow line, and what comes behind it: a new worker fetches the whole shell. */
function onceSettled(work: () => void): void {
  const root = document.documentElement;
  const start = () => {
    clearTimeout(timer);
    observer.disconnect();
    work();
  };
  const timer = setTimeout(start, 20_000);
  const observer = new MutationObserver(start);
  observer.observe(root, { attributeFilter: ["data-quilba-settled"] });
}

if (workers) {
  const registerShell = createShellRegistration({ workers, watchUpdates });
  // another window may have brought a new release while this page had no network
  workers.getRegistration().then(watchUpdates).catch(unheard);
  window.addEventListener("quilba-online", registerShell);
  if (workers.controller) void registerShell();
  else onceSettled(registerShell);
  onceSettled(() => {
    import("./preparation-schedule")
      .then(({ schedulePreparation }) => schedulePreparation({ workers, isOffline }))
      .catch(unheard);
  });
}

showReviewShell();

// in the Android shell the first page has no worker that would answer for its pictures
if (window.QuilbaDevice && !workers?.controller)
  import("./native-offline-media-ui").then(({ bindNativeOfflineMedia }) => bindNativeOfflineMedia(), unheard);
