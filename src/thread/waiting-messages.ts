import type { App } from "../app/app";
import { byOpening, type OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";
import { createRounds } from "../kit/rounds";
import { sameData } from "../kit/same-data";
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
  /** Reads the page of the conversation anew. */
  readPage: (thread: OpenThread) => Promise<void>;
}

const isTakenBack = ({ queueStatus }: QueuedMessageRow) =>
  queueStatus === "cancel_requested" || queueStatus === "cancelled";

/** Shows messages that the server doesn't have yet, from the moment in which the user sends them. */
export function createWaitingMessages({ app, readQueued, draw, readPage }: WaitingMessagesOptions) {
  /** Keeps messages on the screen that have left the queue, until a page is there that was read after that. */
  async function holdArriving(thread: OpenThread, rows: readonly QueuedMessageRow[]): Promise<void> {
    const history = historyOf(thread);
    history.arriving = [...history.arriving, ...rows];
    await readPage(thread).catch(unheard);
    history.arriving = history.arriving.filter((row) => !rows.includes(row));
    if (thread.isOpen()) draw(thread);
  }

  async function showQueued(thread: OpenThread): Promise<void> {
    if (!thread.isOpen()) return;
    const { owner, address } = thread;
    const history = historyOf(thread);
    const reading = readQueued({ owner, address, files: history.files }, app.state.messages);
    // without the device store the conversation can still be read
    const rows = await reading.catch(() => history.queued);
    if (!thread.isOpen() || sameData(rows, history.queued)) return;
    const known = new Set([...rows, ...app.state.messages].map(({ id }) => id));
    const arriving = history.queued.filter((row) => !known.has(row.id) && !isTakenBack(row));
    history.queued = rows;
    if (arriving.length > 0) void holdArriving(thread, arriving);
    draw(thread);
  }

  const reads = byOpening((thread) => ({ refresh: createRounds(() => showQueued(thread)) }));

  return {
    /**
     * Reads the queue, and shows its messages. Resolves only when everything is shown that was in the queue at the call:
     * a message that was hidden before would come a second time, and be read aloud again.
     */
    refresh: (thread: OpenThread): Promise<void> => reads(thread).refresh(),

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
