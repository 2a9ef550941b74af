import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { createRounds } from "../kit/rounds";
import type { SyncChange } from "./message-queue-controller";

/**
 * Sends what waits as soon as there is a way out. A connection may come back without anybody telling (a VPN), so the
 * visible page also tries by the clock while something waits. A server that is there but takes no message is left alone
 * for longer and longer: only a person, or a network that has really come back, is a reason to try sooner.
 */

export interface MessageQueueRecoveryOptions {
  sync: () => Promise<unknown>;
  hasPending: (owner: string) => Promise<boolean>;
  getOwner: () => string | null;
  /** The page is sending, whoever has asked for it. */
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

  /** The page learns that the server is there also from a run of this queue: that is no reason for the next one. */
  function retry(): void {
    if (pause === undefined && !isSending(getOwner() ?? "")) void attempt();
  }

  /** The line is there again, which ends a first pause. Later ones stay: each try finds the line and the same trouble. */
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
    /** Somebody wants something sent: the next failure begins with a short pause again. */
    endPause,

    /** The server has taken one more piece of a large file: a line that breaks now is a new trouble. */
    moveOn(): void {
      pauseMs = shortestPauseMs;
    },

    /** How a run or an upload has ended, whoever has asked for it. */
    follow({ error, isReached }: Pick<SyncChange, "error" | "isReached">): void {
      // one that had nothing to send says nothing about the server
      if (error === undefined && isReached) endPause();
      // a text and a file that fail together are one trouble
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
