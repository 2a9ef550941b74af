import { uuid } from "../kit/ids";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import type { App } from "../shell/app";
import type { OfflineStore } from "../store/offline-store";
import type { OpenThread } from "./open-thread";
import type { ThreadDrafts } from "./thread-drafts";

export type ThreadDevice = Pick<OfflineStore, "offlineIdentity" | "activateOfflineOwner">;

export interface MessageSendingOptions {
  app: App;
  device: ThreadDevice;
  /** Resolves when the message is safe on the device; refuses with a sentence. */
  enqueue: (message: OutgoingMessage) => Promise<unknown>;
  drafts: ThreadDrafts;
  drawReply: (thread: OpenThread) => void;
  showPendingSend: (thread: OpenThread) => Promise<void>;
  refreshQueued: (thread: OpenThread) => Promise<void>;
  showNewest: (thread: OpenThread) => void;
  syncQueue: () => void;
}

export function createMessageSending(options: MessageSendingOptions) {
  const { app, device, enqueue, drafts, drawReply, showPendingSend, refreshQueued, showNewest, syncQueue } = options;

  /** The epoch to write under; the device must belong to this account all along. */
  async function claimDevice(owner: string): Promise<number> {
    const { owner: active, epoch } = await device.offlineIdentity();
    const isOurs = active === owner || (active === null && (await device.activateOfflineOwner(owner, epoch)) === epoch);
    if (!isOurs || app.getOwner() !== owner) throw new Error("Аккаунт изменился. Обновите экран.");
    return epoch;
  }

  /** Somebody may go on typing meanwhile: only what was sent leaves the composer. */
  return async (thread: OpenThread, body: string): Promise<void> => {
    const { owner, address, chatName, draft } = thread;
    if (!body.trim()) throw new Error("Напишите сообщение или выберите файл");
    if (!draft.revision || draft.text !== body) {
      draft.revision = uuid();
      draft.text = body;
    }
    const { revision, reply } = draft;
    const epoch = await claimDevice(owner);
    try {
      const queued = enqueue({ owner, epoch, ...address, chatName, body, revision, replyTo: reply?.id ?? null });
      const before = draft.saved;
      draft.saved = queued.then(
        () => true,
        () => before,
      );
      await queued;
    } catch (error) {
      if (thread.isOpen()) await showPendingSend(thread);
      throw error;
    }
    if (app.getOwner() !== owner) return;
    if (draft.reply === reply) {
      draft.reply = null;
      if (thread.isOpen()) drawReply(thread);
    }
    if (draft.revision === revision && draft.text === body) drafts.clear(thread);
    else drafts.goOn(thread, body);
    await refreshQueued(thread);
    if (thread.isOpen()) {
      thread.part("syncStatus").textContent = "Сохранено на устройстве · ожидает отправки";
      // who reads further up would miss what he has just written, and write it again
      showNewest(thread);
    }
    syncQueue();
  };
}
