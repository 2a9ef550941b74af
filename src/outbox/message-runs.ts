import { unheard } from "../kit/faults";
import { createRounds } from "../kit/rounds";
import { holdsConversation } from "./held-message";
import type { MessageQueue } from "./message-queue";
import type { Delivery, DrainResult } from "./queue-drain";

/** The end of a run, or of an upload that failed. */
export interface RunOutcome {
  result: DrainResult;
  /** Undefined when all went well. */
  error: unknown;
  /** The server had named this account before the error: it is there, and takes no message. */
  isReached: boolean;
}

export type MessageTransport = Delivery & { verify(): Promise<true> };

export interface MessageRunsOptions {
  owner: string;
  queue: Pick<MessageQueue, "read" | "canSend" | "drain" | "nextFile" | "bringUpFile">;
  createTransport: () => MessageTransport;
  /** Heard before anybody who waits for the run. */
  onEnd: (outcome: RunOutcome) => Promise<unknown>;
}

/** While a file fills a slow line for minutes: what others write meanwhile, and what has failed beside it, goes then. */
const besideMs = 10_000;

const nothing: DrainResult = { sent: 0, pending: 0 };

/**
 * How the waiting messages of one account leave: what can go at once in short runs, and beside them the files, one small
 * and one large at a time. Each try begins by asking the server who is signed in: after a broken write the service worker
 * lets nothing out until a read has come through.
 */
export function createMessageRuns({ owner, queue, createTransport, onEnd }: MessageRunsOptions) {
  let sent = 0;
  let isSending = false;
  let last: RunOutcome = { result: nothing, error: undefined, isReached: false };
  /** The server has just taken a file of this account: its message need not ask who is signed in. */
  let proven: MessageTransport | null = null;

  const tell = (outcome: RunOutcome) => onEnd(outcome).catch(unheard);

  async function run(): Promise<RunOutcome> {
    let isReached = false;
    try {
      const entries = await queue.read(owner);
      const pending = entries.filter(({ status }) => status === "pending").length;
      if (!queue.canSend(entries)) return { result: { sent: 0, pending }, error: undefined, isReached };
      const transport = proven ?? createTransport();
      isReached = proven !== null || (await transport.verify());
      proven = null;
      return { result: await queue.drain(owner, transport), error: undefined, isReached };
    } catch (error) {
      return { result: nothing, error, isReached };
    }
  }

  /** Sends what can go. A call during a run asks for one more after it. */
  const send = createRounds(async () => {
    isSending = true;
    last = await run();
    sent += last.result.sent;
    await tell(last);
    isSending = false;
  });

  /** Brings up one file after another: side by side they would all come late. Each is tried once. */
  async function bringUpFiles(isLarge: boolean): Promise<void> {
    const transport = createTransport();
    const tried = new Set<string>();
    const failures: unknown[] = [];
    let sending: Promise<void> | undefined;
    let isReached = false;
    for (;;) {
      const entry = await queue.nextFile(owner, isLarge, tried);
      if (!entry) break;
      tried.add(entry.id);
      try {
        isReached ||= await transport.verify();
        await queue.bringUpFile(owner, entry, transport);
        proven = transport;
        // the next file need not wait for the message of this one
        sending = send();
      } catch (error) {
        await tell({ result: nothing, error, isReached });
        if (!holdsConversation(error)) throw error;
        failures.push(error);
      }
    }
    await sending;
    if (failures.length > 0) throw failures[0];
  }

  /** Whoever comes while files are on their way waits with the others: their failure is no reason to begin anew at once. */
  function createFiles(isLarge: boolean): () => Promise<void> {
    let running: Promise<void> | undefined;
    return async () => {
      running ??= bringUpFiles(isLarge).finally(() => {
        running = undefined;
      });
      return running;
    };
  }
  const files = [createFiles(false), createFiles(true)];

  return {
    isSending: () => isSending,

    /** Resolves when what can go at once has gone; the files follow by themselves. */
    async send(): Promise<void> {
      for (const bringUp of files) bringUp().catch(unheard);
      await send();
    },

    /** Resolves when nothing is on its way any more. `sent`: by whomever meanwhile. */
    async sync(): Promise<DrainResult> {
      const before = sent;
      const beside = setInterval(send, besideMs);
      const [, ...uploads] = await Promise.allSettled([send(), ...files.map((bringUp) => bringUp())]);
      clearInterval(beside);
      // a message that failed beside a file may have gone after it
      if (last.error !== undefined) throw last.error;
      for (const upload of uploads) if (upload.status === "rejected") throw upload.reason;
      return { ...last.result, sent: sent - before };
    },
  };
}
