/*
 * Puts the four operations of a restart peer behind `run`, which hands each the lifecycle's abort
 * signal and turns away overlapping calls.
 */
import { untilAborted } from "../kit/deadline";
import type { RestartPeer } from "./demo-restart-peer";

/**
 * Serves both as the source of the type and as the check at run time.
 */
const restartOperations = ["offerRestart", "answerRestart", "applyRestartAnswer", "confirmStableRestart"] as const;

export type RestartOperation = (typeof restartOperations)[number];

const cancelled = () => Object.assign(new Error("Call restart cancelled"), { name: "AbortError" });

/** Runs the steps of a renegotiation one at a time. Ending it also ends the running step. */
export function createRestartLifecycle(peer: Pick<RestartPeer, RestartOperation>) {
  const life = new AbortController();
  const { signal } = life;
  let isRunning = false;

  return {
    async run<Name extends RestartOperation>(name: Name): Promise<Awaited<ReturnType<RestartPeer[Name]>>> {
      if (signal.aborted) throw cancelled();
      if (!restartOperations.includes(name) || typeof peer[name] !== "function")
        throw new Error("Invalid restart operation");
      // An overlapping call fails at once; it isn't queued.
      if (isRunning) throw new Error("Restart operation already pending");
      isRunning = true;
      const work = () => peer[name]({ signal }) as Promise<Awaited<ReturnType<RestartPeer[Name]>>>;
      try {
        return await untilAborted(signal, work, cancelled);
      } finally {
        // Also reached after an error, so a failed step doesn't block the next.
        isRunning = false;
      }
    },

    // This is final: later runs are rejected as cancelled.
    close: () => life.abort(),
  };
}
