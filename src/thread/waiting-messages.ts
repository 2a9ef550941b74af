import type { App } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { sameData } from "../kit/same-data";
import { createTickets } from "../kit/ticket";
import type { ChatAddress } from "../model/chat-address";
import type { ChatMessage } from "../model/chat-records";
import type { QueuedMessageRow } from "../outbox/message-queue-view";
import { historyOf } from "./shown-history";

export interface WaitingMessagesOptions {
  app: App;
  /** Reads the messages of a conversation that wait on the device. `files` are local addresses by message. */
  readQueued: (
    conversation: { owner: string; address: ChatAddress; files: ReadonlyMap<string, string> },
    messages: readonly ChatMessage[],
  ) => Promise<QueuedMessageRow[]>;
  draw: (thread: OpenThread) => void;
}

/** Shows messages that the server doesn't have yet, from the moment in which the user sends them. */
export function createWaitingMessages({ app, readQueued, draw }: WaitingMessagesOptions) {
  const reads = createTickets();

  return {
    /** Reads the queue, and shows its messages. */
    async refresh(thread: OpenThread): Promise<void> {
      if (!thread.isOpen()) return;
      const { owner, address } = thread;
      const history = historyOf(thread);
      const ticket = reads.take();
      const reading = readQueued({ owner, address, files: history.files }, app.state.messages);
      // without the device store the conversation can still be read
      const rows = await reading.catch(() => history.queued);
      if (!thread.isOpen() || !ticket.isCurrent() || sameData(rows, history.queued)) return;
      history.queued = rows;
      draw(thread);
    },

    /** Shows a message while the queue is storing it. Returns a function that hides it again. */
    showLeaving(thread: OpenThread, row: QueuedMessageRow, queued: Promise<unknown>): () => void {
      const history = historyOf(thread);
      history.leaving = [...history.leaving, row];
      if (row.localUrl) history.files.set(row.id, row.localUrl);
      // after a refusal the file returns to the composer
      queued.catch(() => history.files.delete(row.id)).catch(unheard);
      draw(thread);
      return () => {
        history.leaving = history.leaving.filter((one) => one !== row);
        if (thread.isOpen()) draw(thread);
      };
    },
  };
}
