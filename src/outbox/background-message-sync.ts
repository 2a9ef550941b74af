import { withDeadline } from "../kit/deadline";
import { orElse } from "../kit/faults";
import { statusOf } from "../kit/records";
import * as offlineStore from "../store/offline-store";
import { createMessageQueueController, type MessageQueueController } from "./message-queue-controller";

/**
 * Sends waiting messages after the page was closed: the page asks the platform, which then wakes the service worker.
 */

export const MESSAGE_SYNC_TAG = "quilba-message-queue-v1";

interface SyncRegistration extends ServiceWorkerRegistration {
  sync?: { register(tag: string): Promise<void> };
}

export interface BackgroundMessageSyncOptions {
  store?: Pick<typeof offlineStore, "offlineIdentity" | "suspendSnapshots">;
  controller?: Pick<MessageQueueController, "sync">;
}

/** The worker's side. When a run fails, the platform wakes the worker again later. */
export function createBackgroundMessageSync({
  store = offlineStore,
  controller = createMessageQueueController(),
}: BackgroundMessageSyncOptions = {}) {
  return {
    async run() {
      const { owner, epoch } = await store.offlineIdentity();
      if (!owner) return { sent: 0, pending: 0, stopped: true };
      return controller.sync(owner).catch(async (error: unknown) => {
        // the session has ended. The worker's own requests don't pass its fetch handler, which would close the device
        if (statusOf(error) === 401) await store.suspendSnapshots(epoch);
        throw error;
      });
    },
  };
}

/** The page's side. Answers whether the platform will wake the worker. */
export async function registerBackgroundMessages({
  serviceWorker = navigator.serviceWorker,
  timeoutMs = 2000,
}: {
  serviceWorker?: Pick<ServiceWorkerContainer, "ready">;
  timeoutMs?: number;
} = {}): Promise<boolean> {
  if (!serviceWorker) return false;
  const register = async () => {
    const { sync }: SyncRegistration = await serviceWorker.ready;
    await sync?.register(MESSAGE_SYNC_TAG);
    return sync !== undefined;
  };
  return withDeadline(timeoutMs, register, () => new Error("no answer in time")).catch(orElse(false));
}
