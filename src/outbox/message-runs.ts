import { unheard } from "../kit/faults";
import { createRounds } from "../kit/rounds";
import { holdsConversation } from "./held-message";
import { isFileLost } from "./lost-file";
import type { MessageQueue } from "./message-queue";
import type { Delivery, DrainResult } from "./queue-drain";

/** The end of a run, or of an upload that failed. */
export interface RunOutcome {
  result: DrainResult;
  /** The error that ended the run; undefined when all went well. */
  error: unknown;
  /** Whether the server had named this account before the error: then it can be reached, but takes no message. */
  isReached: boolean;
}

export type MessageTransport = Delivery & { verify(): Promise<true> };

export interface MessageRunsOptions {
  owner: string;
  queue: Pick<MessageQueue, "read" | "canSend" | "drain" | "nextFile" | "bringUpFile">;
  createTransport: () => MessageTransport;
  /** Called before those who wait for the run go on. */
  onEnd: (outcome: RunOutcome) => Promise<unknown>;
}

/** How often messages are tried while a long upload runs: new ones from other windows, and those that have failed. */
const besideMs = 10_000;

const nothing: DrainResult = { sent: 0, pending: 0 };

/**
 * Sends the waiting messages of one account in short runs, and uploads files beside them, one small and one large at a
 * time. Each try begins by asking the server who is signed in: after a failed write the service worker blocks all
 * others until a read has succeeded.
 */
export function createMessageRuns({ owner, queue, createTransport, onEnd }: MessageRunsOptions) {
  let sent = 0;
  let isSending = false;
  let last: RunOutcome = { result: nothing, error: undefined, isReached: false };
  /** The transport with which a file was just uploaded. Its message uses it, too, and needn't ask who is signed in. */
  let proven: MessageTransport | null = null;

  let hasLostFile = false;
  /** The upload of the files that the server has lost. */
  let renewing: Promise<void> | undefined;

  const tellEnd = (outcome: RunOutcome) => onEnd(outcome).catch(unheard);

  async function sendOnce(): Promise<RunOutcome> {
    let isReached = false;
    try {
      const entries = await queue.read(owner);
      const pending = entries.filter(({ status }) => status === "pending").length;
      if (!queue.canSend(entries)) return { result: { sent: 0, pending }, error: undefined, isReached };
      const transport = proven ?? createTransport();
      isReached = proven !== null || (await transport.verify());
      proven = null;
      const cancel = transport.cancel;
      const send: Delivery["send"] = async (entry) =>
        transport.send(entry).catch((error: unknown) => {
          hasLostFile ||= isFileLost(error);
          throw error;
        });
      return { result: await queue.drain(owner, { send, cancel }), error: undefined, isReached };
    } catch (error) {
      return { result: nothing, error, isReached };
    }
  }

  /** Sends the messages that can go. A call during a run causes one more run after it. */
  const send = createRounds(async () => {
    isSending = true;
    last = await sendOnce();
    sent += last.result.sent;
    await tellEnd(last);
    isSending = false;
    if (!hasLostFile) return;
    hasLostFile = false;
    renewing = files[0]?.();
    renewing?.catch(unheard);
  });

  /** Uploads one file after another, since side by side all of them would arrive late. Each is tried once. */
  async function bringUpFiles(isLarge: boolean): Promise<void> {
    const transport = createTransport();
    const tried = new Set<string>();
    const failures: unknown[] = [];
    let sending: Promise<void> | undefined;
    let isReached = false;
    for (;;) {
      const entry = await queue.nextFile(owner, isLarge, tried);
      if (!entry && !sending) break;
      if (!entry) {
        await sending;
        sending = undefined;
        // the server may have lost another file, which waits here now
        continue;
      }
      tried.add(entry.id);
      try {
        isReached ||= await transport.verify();
        await queue.bringUpFile(owner, entry, transport);
        proven = transport;
        // the next upload doesn't wait until the message of this file is sent
        sending = send();
      } catch (error) {
        await tellEnd({ result: nothing, error, isReached });
        if (!holdsConversation(error)) throw error;
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  /**
   * Makes a function that uploads files. Calls during a run share its outcome: after a failure it isn't repeated at
   * once.
   */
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

    /** Resolves when the messages that can go at once are sent. The uploads go on. */
    async send(): Promise<void> {
      for (const bringUp of files) bringUp().catch(unheard);
      await send();
    },

    /** Resolves when everything was tried. `sent` counts all messages that were sent meanwhile. */
    async sync(): Promise<DrainResult> {
      const before = sent;
      const beside = setInterval(send, besideMs);
      const [, ...uploads] = await Promise.allSettled([send(), ...files.map((bringUp) => bringUp())]);
      uploads.push(...(await Promise.allSettled([renewing])));
      clearInterval(beside);
      // only the last run counts: a message that failed earlier may have been sent since
      if (last.error !== undefined) throw last.error;
      for (const upload of uploads) if (upload.status === "rejected") throw upload.reason;
      return { ...last.result, sent: sent - before };
    },
  };
}
