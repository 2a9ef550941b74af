import type { OpenThread } from "../chats/open-thread";
import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import type { MessageChange } from "../messages/message-changes";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import { historyOf, type PendingChange, type ShownHistory } from "./shown-history";

/** Applies the user's changes to the messages. */
export function withChanges(messages: ChatMessage[], changes: readonly PendingChange[]): ChatMessage[] {
  return changes.reduce(
    (list, { id, change }) => list.flatMap((message) => (message.id === id ? (change(message) ?? []) : message)),
    messages,
  );
}

/**
 * Forgets changes that were confirmed before this page was requested. A saved page may be older, so it must contain the
 * change.
 */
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

/** Shows the user's changes at once, and takes them back if the server refuses them. */
export function createThreadChanges({ draw, refresh }: ThreadChangesOptions) {
  const inTurn = createChain();

  function showChanges(thread: OpenThread, changes: readonly PendingChange[]): void {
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
    showChanges(thread, [...history.changes, ...pending]);
    try {
      await inTurn(save);
    } catch (error) {
      showChanges(
        thread,
        history.changes.filter((one) => !pending.includes(one)),
      );
      throw error;
    }
    for (const one of pending) one.isConfirmed = true;
    // older pages of a search are not loaded again, so they keep the change
    history.loaded = withChanges(history.loaded, pending);
    history.plain.older = withChanges(history.plain.older, pending);
    // if this fails, the next poll refreshes the conversation
    refresh(thread).catch(unheard);
  };
}
