import { createChain } from "../kit/chain";
import { uuid } from "../kit/ids";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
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
  draw: (thread: OpenThread) => void;
  showPendingSend: (thread: OpenThread) => Promise<void>;
  refreshQueued: (thread: OpenThread) => Promise<void>;
  showNewest: (thread: OpenThread) => Promise<void>;
  syncQueue: () => void;
  renderChatList: () => void;
}

/** The message as it waits, before the queue has even stored it. */
const waitingRow = (sender: string, text: string, replyTo: string | null): QueuedMessageRow => ({
  id: uuid(),
  sender,
  body: text.trim(),
  replyTo,
  created: Date.now(),
  media: null,
  media_mime: "",
  media_name: "",
  queued: true,
  queueStatus: "storing",
  localUrl: null,
});

export function createMessageSending(options: MessageSendingOptions) {
  const { app, device, enqueue, drafts, draw, refreshQueued, renderChatList } = options;
  const inTurn = createChain();

  /** The epoch to write under; the device must belong to this account all along. */
  async function claimDevice(owner: string): Promise<number> {
    const { owner: active, epoch } = await device.offlineIdentity();
    const isOurs = active === owner || (active === null && (await device.activateOfflineOwner(owner, epoch)) === epoch);
    if (!isOurs || app.getOwner() !== owner) throw new Error("Аккаунт изменился. Обновите экран.");
    return epoch;
  }

  /** A press is heard at once: the text goes from the composer into the conversation, and comes back if it is refused. */
  return async (thread: OpenThread, body: string): Promise<void> => {
    const { owner, address, chatName, draft } = thread;
    if (!body.trim()) throw new Error("Напишите сообщение или выберите файл");
    if (!draft.revision || draft.text !== body) {
      draft.revision = uuid();
      draft.text = body;
    }
    const { revision, reply } = draft;
    const row = waitingRow(owner, body, reply?.id ?? null);
    const { id, replyTo } = row;
    // whoever writes faster than the device stores keeps the order of his lines
    const queued = inTurn(async () =>
      enqueue({ owner, epoch: await claimDevice(owner), ...address, chatName, id, body, revision, replyTo }),
    );
    const sent = drafts.clear(thread, queued);
    thread.leaving = [...thread.leaving, row];
    const leave = () => {
      thread.leaving = thread.leaving.filter((one) => one !== row);
      if (thread.isOpen()) draw(thread);
    };
    draw(thread);
    // who reads further up or searches would miss what he has just written, and write it again
    options.showNewest(thread).catch(() => undefined);
    renderChatList();
    try {
      await queued;
    } catch (error) {
      drafts.putBack(thread, sent);
      leave();
      if (thread.isOpen()) await options.showPendingSend(thread);
      throw error;
    }
    if (app.getOwner() !== owner) return;
    await refreshQueued(thread);
    leave();
    if (thread.isOpen()) thread.part("syncStatus").textContent = "Сохранено на устройстве · ожидает отправки";
    options.syncQueue();
  };
}
