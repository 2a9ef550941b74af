import { orElse, reportFault, unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { isRecord, messageOf } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import * as offlineStore from "../store/offline-store";
import { registerBackgroundMessages } from "./background-message-sync";
import { waitsForNetwork } from "./held-message";
import type { LargeAttachmentProgress, UploadProgress } from "./large-attachment-progress";
import { createMessageOutbox } from "./message-outbox";
import type { MessageQueueChange, MessageQueueController } from "./message-queue-controller";
import { bindMessageQueueRecovery, type MessageQueueRecovery } from "./message-queue-recovery";
import { createMessageQueueView, type QueuedMessageRow, type QueueViewRequest } from "./message-queue-view";
import { isSameChat, isWaiting } from "./queued-message";
import type { QueuedMessageDialogsOptions } from "./queued-message-dialogs";
import type { DeviceStore } from "./stored-list";
import { createTakenBack } from "./taken-back";

export interface OutboxOptions
  extends Pick<QueuedMessageDialogsOptions, "getOwner" | "getChat" | "notice" | "modal" | "cancelLarge"> {
  /** Loads the open conversation anew; nothing happens without one. */
  refreshMessages: () => Promise<void>;
  /** Reads the waiting messages of the open conversation anew. */
  refreshQueuedMessages: () => Promise<void>;
  /** The controller, which reports its changes to `onChange`. */
  controller: MessageQueueController;
  store?: DeviceStore;
}

/** The queue in the app page: when it runs, what the page shows of it, and what the user can do about it. */
export function createOutbox(options: OutboxOptions) {
  const { getOwner, getChat, notice, refreshMessages, refreshQueuedMessages, controller } = options;
  const { store = offlineStore } = options;
  const outbox = createMessageOutbox(store);
  const view = createMessageQueueView({ store });

  const takenBack = createTakenBack({ queue: controller.queue, store, notice });
  /** Undefined until a large file is on its way. */
  let progress: LargeAttachmentProgress | undefined;
  let recovery: MessageQueueRecovery | null = null;

  /** Draws anew what the page shows of the queue. */
  function refresh(): void {
    const owner = getOwner();
    if (owner) takenBack.check(owner).catch(unheard);
    refreshQueuedMessages().catch(unheard);
  }

  function onChange(change: MessageQueueChange): void {
    if (change.type === "cancel-requested") takenBack.remember(change.entry);
    if (change.type === "cancelled") takenBack.tell(change.entry);
    if (change.type === "sync") {
      recovery?.follow(change);
      if (change.error !== undefined) progress?.rest();
      if (change.error !== undefined) void tellTrouble(change);
      else delete findStatus()?.dataset.trouble;
      if (change.result.sent > 0 && getChat()) refreshMessages().catch(unheard);
    }
    if (change.type === "queued" || change.type === "cancel-requested") {
      recovery?.endPause();
      void scheduleQueuedBackground();
    }
    refresh();
  }

  const readWaiting = async (owner: string) => (await controller.queue.read(owner)).filter(isWaiting);
  const hasPending = async (owner: string) => (await readWaiting(owner)).length > 0;

  /** Asks the platform to go on sending when the page is closed. */
  async function scheduleQueuedBackground(): Promise<boolean> {
    const owner = getOwner();
    try {
      return (
        owner !== null && (await hasPending(owner)) && getOwner() === owner && (await registerBackgroundMessages())
      );
    } catch (error) {
      reportFault(error);
      return false;
    }
  }

  /** Why messages still wait. The sentences come with the first failure, from the device. */
  async function explain(error: unknown, otherwise = waitsForNetwork): Promise<string> {
    const texts = await import("./kept-text").catch(orElse(null));
    return texts?.keptText(error) || otherwise;
  }

  const findStatus = () => document.querySelector<HTMLElement>("#syncStatus");

  /**
   * Tells in the open conversation why its messages wait. `data-trouble` keeps the text when the history writes into
   * the same line.
   */
  async function tellTrouble({ owner, error }: { owner: string; error?: unknown }): Promise<void> {
    const text = await explain(error);
    const waiting = await readWaiting(owner).catch(orElse([]));
    const chat = getChat();
    const line = findStatus();
    if (getOwner() !== owner || !line || !chat || !waiting.some((entry) => isSameChat(entry, chat))) return;
    line.dataset.trouble = text;
    line.textContent = line.dataset.trouble;
  }

  /**
   * Sends the waiting messages. If the user has asked (`explicit`), files are tried, too, and a toast tells of a
   * failure.
   */
  async function syncQueuedMessages(explicit = false): Promise<void> {
    const owner = getOwner();
    if (!owner) return;
    // the outcome is reported as a change
    if (!explicit) return controller.send(owner);
    recovery?.endPause();
    controller.queue.endUploadPauses();
    try {
      await controller.sync(owner);
      if (getOwner() === owner && getChat()) await refreshMessages();
    } catch (error) {
      const text = await explain(error, messageOf(error, waitsForNetwork));
      if (getOwner() === owner) notice(text);
    }
  }

  /** Loads the code of the dialogs, which the first screen doesn't need. */
  async function loadDialogs() {
    const { createQueuedMessageDialogs } = await onDemand(import("./queued-message-dialogs"));
    return createQueuedMessageDialogs({
      ...options,
      controller,
      outbox,
      scheduleBackground: scheduleQueuedBackground,
      sync: () => syncQueuedMessages(true),
    });
  }

  async function retry(button: HTMLButtonElement): Promise<void> {
    const text = button.textContent;
    button.disabled = true;
    button.textContent = "Проверяем отправку…";
    await syncQueuedMessages(true);
    button.disabled = false;
    button.textContent = text;
  }

  async function readQueued(
    { owner, address, files }: { owner: string; address: ChatAddress } & Pick<QueueViewRequest, "files">,
    messages: QueueViewRequest["messages"],
  ): Promise<QueuedMessageRow[]> {
    return view.read({ owner, ...address, messages, files, entries: await controller.queue.read(owner) });
  }

  async function paintProgress(report: UploadProgress): Promise<void> {
    const { createLargeAttachmentProgress } = await import("./large-attachment-progress");
    const onMove = () => recovery?.moveOn();
    progress ??= createLargeAttachmentProgress({ queue: controller.queue, getOwner, onMove });
    await progress.paintLargeAttachmentProgress(report);
  }

  return {
    onChange,
    /** Shows how far the upload of a large file is. */
    showProgress: (report: UploadProgress) => void paintProgress(report).catch(unheard),
    scheduleQueuedBackground,
    syncQueuedMessages,

    /** Shows and sends a message that was queued by another screen than the conversation. */
    sendNow(): void {
      refresh();
      void scheduleQueuedBackground();
      void syncQueuedMessages(true);
    },

    /** The functions for the conversation screen. */
    conversation: {
      enqueue: controller.enqueue,
      reconcile: controller.reconcile,
      clearQueuedDrafts: controller.clearQueuedDrafts,
      syncQueue: () => void syncQueuedMessages(),
      outbox,
      readQueued,
      uploadLabel: (id: string) => progress?.largeAttachmentProgressLabel(id) ?? null,
    },

    /** Reads the messages that this device hasn't seen in their conversation yet. */
    readQueue: controller.queue.read,

    /** The actions of buttons, by their data attribute. */
    actions: {
      queueRetry: (_: string, button: HTMLButtonElement) => retry(button),
      queueCancel: async (id: string) => (await loadDialogs()).cancelQueuedMessage(id),
      waitingChat: async (target: string) => (await loadDialogs()).showWaitingChat(target),
      legacySendReview: async () => (await loadDialogs()).reviewLegacySend(),
    },

    /** Starts the triggers of the page. */
    bind() {
      const life = createLifetime();
      const bound = bindMessageQueueRecovery({
        sync: syncQueuedMessages,
        hasPending,
        getOwner,
        isSending: controller.isSending,
      });
      recovery = bound;
      life.own(bound.stop);
      life.listen(window, "pagehide", view.clear);
      const { serviceWorker } = navigator;
      if (serviceWorker) {
        life.listen(serviceWorker, "controllerchange", scheduleQueuedBackground);
        life.listen(serviceWorker, "message", ({ data }) => {
          if (!isRecord(data) || data.type !== "quilba-queue-sync") return;
          refresh();
          if (getOwner() && getChat()) refreshMessages().catch(unheard);
        });
      }
      return {
        /** Sends what an earlier page has left in the queue. To be called when the account is known. */
        resume(): void {
          void scheduleQueuedBackground();
          void bound.run();
          const owner = getOwner();
          if (owner) controller.queue.removeLostFiles(owner).catch(unheard);
          // the dialogs are loaded early, so that a message can be cancelled without a network, too
          setTimeout(() => loadDialogs().catch(unheard), 1000);
        },
        stop: life.end,
      };
    },
  };
}
