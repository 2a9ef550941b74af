import { reportFault } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import type { Fetcher } from "../kit/request-json";
import { createOfflineRecovery } from "./offline-recovery";

/**
 * Runs `work` once the server can be reached, and again until it succeeds. For pages that were opened without the
 * server.
 */
export function whenReachable(life: Lifetime, work: () => unknown, { fetcher }: { fetcher?: Fetcher } = {}): void {
  let isWaiting = true;
  const recovery = createOfflineRecovery({
    fetcher,
    isOffline: () => isWaiting,
    canCheck: () => !document.hidden,
    onReachable: attempt,
  });

  async function attempt(): Promise<void> {
    if (!isWaiting) return;
    isWaiting = false;
    try {
      await work();
    } catch (error) {
      reportFault(error);
      isWaiting = true;
      recovery.start();
    }
  }

  life.own(recovery.stop);
  life.listen(document, "visibilitychange", recovery.start);
  // the browser's "online" only starts a check: the server may still be away, and a reload would stop a page change
  // that is under way
  life.listen(window, "online", recovery.check);
  recovery.start();
}
