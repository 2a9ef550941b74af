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

/** Watches for updates, with code that is loaded after the first screen. */
async function watchUpdates(registration: ServiceWorkerRegistration | undefined): Promise<void> {
  if (!registration) return;
  const { watchShellUpdates } = await import("./shell-update-policy");
  watchShellUpdates(registration);
}

/** Runs `work` after the first screen, which it would delay on a slow line: a new worker downloads the whole shell. */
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
  // another window may have installed a new release while this page had no network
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

// the first page in the Android shell has no worker yet that could answer requests for pictures
if (window.QuilbaDevice && !workers?.controller)
  import("./native-offline-media-ui").then(({ bindNativeOfflineMedia }) => bindNativeOfflineMedia(), unheard);
