import type { Chain } from "../kit/chain";

/** A window that hangs must not hold up the others. */
const patienceMs = 2000;

/**
 * Lets the windows and the worker change records one after another. It is only about fairness: without it, of two busy
 * windows the slower one loses race after race. What is written stays right without any turn.
 */
export function createWindowTurns(name: string): Chain {
  return async (work) => {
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
}
