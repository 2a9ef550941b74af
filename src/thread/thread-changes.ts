import type { OpenThread } from "../chats/open-thread";
import { createChain } from "../kit/chain";
import { unheard } from "../kit/faults";
import type { MessageChange } from "../messages/message-changes";
import type { ChatMessage, ThreadPage } from "../model/chat-records";

/** A change made by hand that the history may not show yet. */
export interface PendingChange {
  /** Of the message. */
  id: string;
  change: MessageChange;
  /** The server has done it: a page that is asked for now brings it along. */
  isConfirmed: boolean;
}

/** The messages as they are after all that was done to them here. */
export function withChanges(messages: ChatMessage[], changes: readonly PendingChange[]): ChatMessage[] {
  return changes.reduce(
    (list, { id, change }) => list.flatMap((message) => (message.id === id ? (change(message) ?? []) : message)),
    messages,
  );
}

/** Forgets the changes that were confirmed before this page was asked for. A copy from the device may be older still. */
export function settleChanges(thread: OpenThread, confirmed: readonly PendingChange[], page: ThreadPage): void {
  const isShown = ({ id, change }: PendingChange) =>
    page.messages.every((message) => message.id !== id || change(message) === message);
  const isOver = (one: PendingChange) => confirmed.includes(one) && (!page.offlineCache || isShown(one));
  if (thread.changes.some(isOver)) thread.changes = thread.changes.filter((one) => !isOver(one));
}

export interface ThreadChangesOptions {
  draw: (thread: OpenThread) => void;
  refresh: (thread: OpenThread) => Promise<void>;
}

/** A slow line keeps nobody waiting: a change is shown at once, and taken back when the server refuses it. */
export function createThreadChanges({ draw, refresh }: ThreadChangesOptions) {
  const inTurn = createChain();

  function show(thread: OpenThread, changes: readonly PendingChange[]): void {
    thread.changes = changes;
    if (thread.isOpen()) draw(thread);
  }

  /** Fails as `save` fails. Two quick changes reach the server in their order. */
  return async (
    thread: OpenThread,
    ids: readonly string[],
    change: MessageChange,
    save: () => Promise<unknown>,
  ): Promise<void> => {
    const pending = ids.map((id): PendingChange => ({ id, change, isConfirmed: false }));
    show(thread, [...thread.changes, ...pending]);
    try {
      await inTurn(save);
    } catch (error) {
      show(
        thread,
        thread.changes.filter((one) => !pending.includes(one)),
      );
      throw error;
    }
    for (const one of pending) one.isConfirmed = true;
    // pages that a button has added are not read again
    thread.loaded = withChanges(thread.loaded, pending);
    thread.plain.older = withChanges(thread.plain.older, pending);
    // a failure here is the next poll's business
    refresh(thread).catch(unheard);
  };
}
