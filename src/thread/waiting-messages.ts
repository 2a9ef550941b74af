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
  /** The messages of this conversation that wait on the device. `files`: where the page has some of theirs. */
  readQueued: (
    conversation: { owner: string; address: ChatAddress; files: ReadonlyMap<string, string> },
    messages: readonly ChatMessage[],
  ) => Promise<QueuedMessageRow[]>;
  draw: (thread: OpenThread) => void;
}

/** What the server doesn't have yet stands in the conversation from the press on the button. */
export function createWaitingMessages({ app, readQueued, draw }: WaitingMessagesOptions) {
  const reads = createTickets();

  return {
    /** Shows what the queue holds now. */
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

    /** Shows a message while the queue takes it. Answers how to take it out again. */
    showLeaving(thread: OpenThread, row: QueuedMessageRow, queued: Promise<unknown>): () => void {
      const history = historyOf(thread);
      history.leaving = [...history.leaving, row];
      if (row.localUrl) history.files.set(row.id, row.localUrl);
      // the file stands in the composer again
      queued.catch(() => history.files.delete(row.id)).catch(unheard);
      draw(thread);
      return () => {
        history.leaving = history.leaving.filter((one) => one !== row);
        if (thread.isOpen()) draw(thread);
      };
    },
  };
}
