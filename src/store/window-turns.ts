import type { Chain } from "../kit/chain";
import { unheard } from "../kit/faults";

/** A window that hangs must not hold up the others. */
const patienceMs = 2000;

/**
 * Lets the windows and the worker change records one after another. It is only about fairness: without it, of two busy
 * windows the slower one loses race after race. What is written stays right without any turn.
 */
export function createWindowTurns(name: string) {
  let othersAreThrough: Promise<unknown> = Promise.resolve();

  const take: Chain = async (work) => {
    let begun = false;
    try {
      return await navigator.locks.request(name, { signal: AbortSignal.timeout(patienceMs) }, () => {
        begun = true;
        return work();
      });
    } catch (error) {
      if (begun) throw error;
      return work();
    }
  };

  return {
    take,

    /**
     * Runs `work` at once, as somebody who types mustn't wait for a turn. Only the next such work waits, for the
     * windows that were in the middle of a turn when this one ended.
     */
    async jump<Result>(work: () => Promise<Result>): Promise<Result> {
      await othersAreThrough;
      try {
        return await work();
      } finally {
        othersAreThrough = take(async () => undefined).catch(unheard);
      }
    },
  };
}

export type WindowTurns = ReturnType<typeof createWindowTurns>;
