/*
 * Polls `/api/me` while the page is offline and visible. A timer leads to `check`, which sends one
 * request, reports a reachable server and sets the next timer when it ends. `isEnabled`, `timer`
 * and `request` keep this to one timer and one request at a time. The loop ends by itself once a
 * condition fails, so `start` must be called again when the page goes offline or becomes visible
 * later.
 */
import { reportFault } from "../kit/faults";
import { networkFirst } from "../kit/fresh-read";
import type { Fetcher } from "../kit/request-json";

export interface OfflineRecoveryOptions {
  fetcher?: Fetcher;
  isOffline: () => boolean;
  /** Whether the page is visible now. */
  canCheck: () => boolean;
  onReachable: () => void;
  /**
   * Counted from the end of one check to the next one: with the defaults, silent requests begin 9
   * s apart.
   */
  delay?: number;
  timeout?: number;
  setTimer?: (work: () => void, ms: number) => number;
  clearTimer?: (timer: number) => void;
}

/** Asks the server at a steady pace, while the page is offline, whether it is there again. */
export function createOfflineRecovery({
  fetcher = (url, options) => fetch(url, options),
  isOffline,
  canCheck,
  onReachable,
  delay = 5000,
  timeout = 4000,
  setTimer = (work, ms) => window.setTimeout(work, ms),
  clearTimer = (timer) => clearTimeout(timer),
}: OfflineRecoveryOptions) {
  let isEnabled = false;
  let timer: number | null = null;
  let request: AbortController | null = null;

  const isWanted = () => isEnabled && !request && isOffline() && canCheck();

  function schedule(): void {
    if (timer !== null || !isWanted()) return;
    timer = setTimer(() => {
      timer = null;
      void check();
    }, delay);
  }

  async function check(): Promise<void> {
    if (!isWanted()) return;
    const own = new AbortController();
    request = own;
    const { signal } = own;
    const deadline = setTimer(() => own.abort(), timeout);
    // Racing against this promise ends the check at the deadline or at `stop`, even when the
    // fetcher ignores the signal.
    const aborted = new Promise<never>((_, reject) => {
      signal.addEventListener("abort", () => reject(signal.reason));
    });
    try {
      const options: RequestInit = { credentials: "same-origin", cache: "no-store", headers: networkFirst, signal };
      const answer = fetcher("/api/me", options);
      const { status, headers: reply } = await Promise.race([answer, aborted]);
      // a refusal is an answer of the server, too, but a copy from the device isn't
      const isAnswer = status >= 200 && status < 500 && !reply.has("x-quilba-offline");
      // Asked again because the page may have been hidden or come online during the request.
      if (isAnswer && !signal.aborted && isOffline() && canCheck()) onReachable();
    } catch (error) {
      reportFault(error);
      // no answer: the next check follows
    } finally {
      clearTimer(deadline);
      own.abort();
      // Must come before `schedule`, which sets no timer while a request is noted.
      request = null;
      schedule();
    }
  }

  return {
    check,
    start(): void {
      isEnabled = true;
      schedule();
    },
    stop(): void {
      isEnabled = false;
      if (timer !== null) clearTimer(timer);
      timer = null;
      request?.abort();
    },
  };
}
