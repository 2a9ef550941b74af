import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import type { Fetcher } from "../kit/request-json";
import type { UploadProgress } from "../outbox/large-attachment-progress";
import { createMessageQueue } from "../outbox/message-queue";
import { createMessageQueueController, type MessageQueueControllerOptions } from "../outbox/message-queue-controller";
import { claimDevice } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import { createFileTransport } from "./file-transport";
import type { LargeAttachmentService } from "./large-files";

export interface LargeAttachmentSupportOptions extends Pick<MessageQueueControllerOptions, "onChange"> {
  /** The account that the page shows. */
  getOwner: () => string | null;
  store?: offlineStore.OfflineStore;
  fetcher?: Fetcher;
  onProgress?: (progress: UploadProgress) => void;
}

/**
 * Makes the queue of the app page, which can send large files, too. Their code is loaded with the first such file,
 * since most people open the app to read.
 */
export function createLargeAttachmentSupport(options: LargeAttachmentSupportOptions) {
  const { getOwner, store = offlineStore, fetcher, onChange, onProgress } = options;
  let service: LargeAttachmentService | null = null;

  /** The service for this account. Fails when another account is signed in. */
  async function forOwner(owner: string): Promise<LargeAttachmentService> {
    const { createLargeAttachmentService } = await onDemand(import("./large-attachment-service"));
    const epoch = getOwner() === owner ? await claimDevice(store, owner) : null;
    if (epoch === null || getOwner() !== owner) throw new Error("Аккаунт изменился. Вложение сохранено.");
    if (service?.owner !== owner || service.epoch !== epoch)
      service = createLargeAttachmentService({
        store,
        owner,
        epoch,
        controller,
        currentOwner: getOwner,
        fetcher,
        onProgress: (progress) => onProgress?.({ ...progress, owner }),
      });
    return service;
  }

  const controller = createMessageQueueController({
    store,
    queue: createMessageQueue({
      store,
      largeHistoryReady: async (owner, _epoch, entry) => (await forOwner(owner)).history.remember(entry),
      async releaseLargeReceipt(owner, _epoch, entry, proofPath) {
        const { history, letGo } = await forOwner(owner);
        if (entry.status !== "cancelled") return history.releaseQueueReference(entry, proofPath);
        // this may need the server, and the user doesn't wait for it
        letGo(entry).catch(unheard);
        return true;
      },
    }),
    transportFactory: ({ owner }) => ({
      ...createFileTransport(owner, fetcher),
      uploadExternal: async (file, signal) => (await forOwner(owner)).uploadExternal(file, signal),
    }),
    onChange,
  });

  return { controller, forOwner };
}
