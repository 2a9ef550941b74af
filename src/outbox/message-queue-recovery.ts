import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { createRounds } from "../kit/rounds";
import type { SyncChange } from "./message-queue-controller";

/**
 * Sends waiting messages as soon as the server can be reached. A connection may come back without an event (as with a
 * VPN), so the visible page also tries at intervals while something waits. When the server answers but takes no
 * message, the pauses grow. Only the user, or a network that has really come back, ends a pause early.
 */

export interface MessageQueueRecoveryOptions {
  sync: () => Promise<unknown>;
  hasPending: (owner: string) => Promise<boolean>;
  getOwner: () => string | null;
  /** Whether messages of this account are just being sent. */
  isSending?: (owner: string) => boolean;
  document?: EventTarget & Pick<Document, "visibilityState">;
  window?: EventTarget;
  intervalMs?: number;
}

const shortestPauseMs = 2000;
const longestPauseMs = 60_000;

export function bindMessageQueueRecovery({
  sync,
  hasPending,
  getOwner,
  isSending = () => false,
  document: page = document,
  window: events = window,
  intervalMs = 10_000,
}: MessageQueueRecoveryOptions) {
  const life = createLifetime();
  let pauseMs = shortestPauseMs;
  let pause: ReturnType<typeof setTimeout> | undefined;

  const mayRun = () => !life.ended && page.visibilityState !== "hidden" && getOwner() !== null;

  const send = createRounds(async () => {
    const owner = getOwner();
    if (owner && mayRun() && (await hasPending(owner)) && mayRun() && getOwner() === owner) await sync();
  });

  async function attempt(): Promise<void> {
    // the queue keeps every message: the next round tries again
    if (mayRun()) await send().catch(unheard);
  }

  function endPause(): void {
    clearTimeout(pause);
    pause = undefined;
    pauseMs = shortestPauseMs;
  }

  async function run(): Promise<void> {
    endPause();
    await attempt();
  }

  /**
   * Tries again, unless a pause or a run is on. During a run the page learns that the server is back: that must not
   * start another run.
   */
  function retry(): void {
    if (pause === undefined && !isSending(getOwner() ?? "")) void attempt();
  }

  /**
   * Ends the first, short pause when the server is back. Longer pauses stay: there each try reaches the server and
   * fails again.
   */
  function hearReturn(): void {
    if (pauseMs <= 2 * shortestPauseMs) {
      clearTimeout(pause);
      pause = undefined;
    }
    retry();
  }

  life.listen(events, ["online", "focus", "pageshow"], run);
  life.listen(page, "visibilitychange", run);
  life.listen(events, "quilba-online", hearReturn);
  const timer = setInterval(retry, intervalMs);
  life.own(() => clearInterval(timer));
  life.own(endPause);

  return {
    run,
    /** Called when the user wants something sent: the next failure begins with a short pause again. */
    endPause,

    /**
     * Called when the server has taken one more piece of a large file: the next failure begins with a short pause
     * again.
     */
    moveOn(): void {
      pauseMs = shortestPauseMs;
    },

    /** Called with the outcome of each run and upload. */
    follow({ error, isReached }: Pick<SyncChange, "error" | "isReached">): void {
      // a run that had nothing to send says nothing about the server
      if (error === undefined && isReached) endPause();
      // a text and a file that fail together cause one pause
      if (error === undefined || !isReached || pause !== undefined || life.ended) return;
      pause = setTimeout(() => {
        pause = undefined;
        retry();
      }, pauseMs);
      pauseMs = Math.min(2 * pauseMs, longestPauseMs);
    },
    stop: life.end,
  };
}

export type MessageQueueRecovery = ReturnType<typeof bindMessageQueueRecovery>;
