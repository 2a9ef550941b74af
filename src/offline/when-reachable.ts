import { reportFault } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import type { Fetcher } from "../kit/request-json";
import { createOfflineRecovery } from "./offline-recovery";

/** For a page that opened without the server: does the work once it can be reached, and again until it succeeds. */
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
  // a network says nothing yet of the server; a page that is just being left would come back by its reload
  life.listen(window, "online", recovery.check);
  recovery.start();
}
