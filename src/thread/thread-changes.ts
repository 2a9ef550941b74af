import type { OpenThread } from "../chats/open-thread";
import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import type { MessageChange } from "../messages/message-changes";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import { historyOf, type PendingChange, type ShownHistory } from "./shown-history";

/** The messages as they are after all that was done to them here. */
export function withChanges(messages: ChatMessage[], changes: readonly PendingChange[]): ChatMessage[] {
  return changes.reduce(
    (list, { id, change }) => list.flatMap((message) => (message.id === id ? (change(message) ?? []) : message)),
    messages,
  );
}

/** Forgets the changes that were confirmed before this page was asked for. A copy from the device may be older still. */
export function settleChanges(history: ShownHistory, confirmed: readonly PendingChange[], page: ThreadPage): void {
  const isShown = ({ id, change }: PendingChange) =>
    page.messages.every((message) => message.id !== id || change(message) === message);
  const isOver = (one: PendingChange) => confirmed.includes(one) && (!page.offlineCache || isShown(one));
  if (history.changes.some(isOver)) history.changes = history.changes.filter((one) => !isOver(one));
}

export interface ThreadChangesOptions {
  draw: (thread: OpenThread) => void;
  refresh: (thread: OpenThread) => Promise<void>;
}

/** A slow line keeps nobody waiting: a change is shown at once, and taken back when the server refuses it. */
export function createThreadChanges({ draw, refresh }: ThreadChangesOptions) {
  const inTurn = createChain();

  function show(thread: OpenThread, changes: readonly PendingChange[]): void {
    historyOf(thread).changes = changes;
    if (thread.isOpen()) draw(thread);
  }

  /** Fails as `save` fails. Two quick changes reach the server in their order. */
  return async (
    thread: OpenThread,
    ids: readonly string[],
    change: MessageChange,
    save: () => Promise<unknown>,
  ): Promise<void> => {
    const history = historyOf(thread);
    const pending = ids.map((id): PendingChange => ({ id, change, isConfirmed: false }));
    show(thread, [...history.changes, ...pending]);
    try {
      await inTurn(save);
    } catch (error) {
      show(
        thread,
        history.changes.filter((one) => !pending.includes(one)),
      );
      throw error;
    }
    for (const one of pending) one.isConfirmed = true;
    // pages that a button has added are not read again
    history.loaded = withChanges(history.loaded, pending);
    history.plain.older = withChanges(history.plain.older, pending);
    // a failure here is the next poll's business
    refresh(thread).catch(unheard);
  };
}
