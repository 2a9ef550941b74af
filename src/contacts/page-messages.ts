import { unheard } from "../kit/faults";
import { createLargeAttachmentSupport } from "../large-files/large-attachment-support";
import { registerBackgroundMessages } from "../outbox/background-message-sync";
import { waitsForNetwork } from "../outbox/held-message";
import { keptText } from "../outbox/kept-text";
import { bindMessageQueueRecovery } from "../outbox/message-queue-recovery";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import { isWaiting, type QueuedMessage } from "../outbox/queued-message";
import * as offlineStore from "../store/offline-store";

interface Watch {
  entry: QueuedMessage;
  onTrouble: (text: string) => void;
  onEnd: (isSent: boolean) => void;
}

/**
 * Sends messages from the page of contacts in the same way as the app: they are stored on the device first, and stay
 * there until the server has confirmed them.
 */
export function createPageMessages(owner: string) {
  const getOwner = () => owner;
  const watches = new Set<Watch>();
  const { controller } = createLargeAttachmentSupport({
    getOwner,
    onChange: (change) => (change.type === "sync" ? reportOutcomes(change.error) : undefined),
  });
  const { queue } = controller;

  async function hasArrived(entry: QueuedMessage, status: QueuedMessage["status"] | undefined): Promise<boolean> {
    if (status) return status === "sent";
    // another window has removed it: it was sent or cancelled
    return !(await queue.cancellationConfirmed(owner, entry, await offlineStore.offlineEpoch()));
  }

  /** Reports what has become of the watched messages, after each run of the queue. */
  async function reportOutcomes(error?: unknown): Promise<void> {
    if (watches.size === 0) return;
    const entries = await queue.read(owner);
    const isAlone = entries.filter(isWaiting).length === 1;
    for (const watch of watches) {
      const status = entries.find(({ id }) => id === watch.entry.id)?.status;
      if (status === "pending") {
        // the error may belong to a message for another conversation
        if (error !== undefined) watch.onTrouble((isAlone && keptText(error)) || waitsForNetwork);
        continue;
      }
      watches.delete(watch);
      watch.onEnd(await hasArrived(watch.entry, status));
    }
  }

  const recovery = bindMessageQueueRecovery({
    getOwner,
    sync: () => controller.send(owner),
    hasPending: async () => (await queue.read(owner)).some(isWaiting),
    isSending: controller.isSending,
  });
  navigator.serviceWorker?.addEventListener("message", () => reportOutcomes().catch(unheard));

  function sendNow(): void {
    recovery.endPause();
    queue.endUploadPauses();
    void recovery.run();
    // the page may be closed before everything is sent
    void registerBackgroundMessages();
  }

  return {
    enqueue: controller.take,
    sendNow,
    /** Answers true when the server has the message, and false when the user has cancelled it. */
    async send(message: Omit<OutgoingMessage, "owner">, onTrouble: Watch["onTrouble"]): Promise<boolean> {
      const { entry } = await controller.enqueue({ ...message, owner });
      if (!("originalMedia" in entry) || entry.status === "sent") return entry.status === "sent";
      const sent = new Promise<boolean>((onEnd) => watches.add({ entry, onTrouble, onEnd }));
      sendNow();
      return sent;
    },
  };
}

export type PageMessages = ReturnType<typeof createPageMessages>;
