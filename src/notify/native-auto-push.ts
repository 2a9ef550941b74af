/*
 * Makes one registration attempt at a time and decides what follows: a retry after a growing
 * delay, a run that was asked for meanwhile, or nothing. Both resume and stop raise the
 * generation, and a run from an older one schedules no retry and reports no result. While connect
 * works, it can ask canSubscribe whether account, opt-out and page still permit the registration.
 * What connect throws is turned into a failure result.
 */
import { reportFault } from "../kit/faults";
import { isRecord, statusOf } from "../kit/records";
import type { CanSubscribe, NativePushResult } from "./native-push-registration";
import { PushTokenError, type PushTokenReason } from "./native-push-token-error";

export interface NativePushFailure {
  registered: false;
  /** Whether another try can help. */
  retry: boolean;
  reason: "signin" | "denied" | "device-token" | "connection";
  /** Why there is no push token. */
  detail?: PushTokenReason;
}

export type AutoConnectResult = NativePushResult | NativePushFailure;

export interface AutoConnectOptions {
  /**
   * An empty answer means there is no account, and the run is skipped.
   */
  readOwner: () => Promise<string>;
  readOptOut: (owner: string) => boolean | Promise<boolean>;
  connect: (account: { owner: string; canSubscribe: CanSubscribe }) => Promise<NativePushResult>;
  isAllowed: () => boolean;
  isVisible?: () => boolean;
  /** While this is true, no attempt starts by itself, because the user is doing the same by hand. */
  isBusy?: () => boolean;
  setBusy: (isBusy: boolean) => void;
  onResult: (result: AutoConnectResult) => void;
  schedule?: (run: () => void, delayMs: number) => number;
  cancel?: (timer: number) => void;
  retryDelays?: readonly number[];
}

/**
 * The status decides first, and neither 401 nor 403 is retried. Other errors, such as a 503, are
 * retried unless they carry retry set to false.
 */
function describe(error: unknown): NativePushFailure {
  const status = statusOf(error);
  const retry = status !== 401 && status !== 403 && !(isRecord(error) && error.retry === false);
  if (status === 401) return { registered: false, retry, reason: "signin" };
  if (status === 403) return { registered: false, retry, reason: "denied" };
  if (error instanceof PushTokenError)
    return { registered: false, retry, reason: "device-token", detail: error.tokenReason };
  return { registered: false, retry, reason: "connection" };
}

const skipped = { skipped: true } as const;

/**
 * Registers the phone for notifications without a press by the user. It keeps trying while the page is visible and
 * Android allows notifications.
 */
export function createNativePushAutoConnect({
  readOwner,
  readOptOut,
  connect,
  isAllowed,
  isVisible = () => true,
  isBusy = () => false,
  setBusy,
  onResult,
  schedule = (run, delayMs) => window.setTimeout(run, delayMs),
  cancel = (timer) => window.clearTimeout(timer),
  retryDelays = [5_000, 15_000, 45_000, 120_000, 300_000],
}: AutoConnectOptions) {
  let isRunning = false;
  let isStopped = false;
  let isWanted = false;
  /** Each run belongs to the generation in which it began. A newer generation cancels it. */
  let generation = 0;
  // The index of the next delay, not a count of tries: it stops at the last delay.
  let retries = 0;
  let timer: number | undefined;

  function isEligible(): boolean {
    try {
      return !isStopped && isVisible() && isAllowed();
    } catch (error) {
      reportFault(error);
      return false;
    }
  }

  function cancelRetry(): void {
    if (timer !== undefined) cancel(timer);
    timer = undefined;
  }

  function retryLater(): void {
    // With the five default delays, an index of 3 waits 120 seconds and moves on to 4, which then
    // stays and gives 300 seconds each time. An empty list gives the index -1 and no delay, so no
    // retry is scheduled.
    const index = Math.min(retries, retryDelays.length - 1);
    const delay = retryDelays[index] ?? 0;
    // Written as a negation so that NaN is turned away as well.
    if (!(delay > 0 && delay < Infinity)) return;
    retries = Math.min(index + 1, retryDelays.length - 1);
    cancelRetry();
    timer = schedule(() => {
      timer = undefined;
      void run();
    }, delay);
  }

  async function run(): Promise<AutoConnectResult | typeof skipped> {
    // A skipped run schedules no retry, so the chain of tries rests until run or resume is called
    // again.
    if (isRunning || !isEligible() || isBusy()) return skipped;
    isRunning = true;
    const ticket = generation;
    const isCurrent = () => ticket === generation && isEligible();
    // Only a run that has set the busy mark clears it. Otherwise a skipped run would erase the
    // mark of an action by hand.
    let holdsBusy = false;
    let result: AutoConnectResult;
    try {
      const owner = await readOwner();
      if (!owner || !isCurrent() || isBusy() || (await readOptOut(owner))) return skipped;
      // Asked again because the state may have changed while the opt-out was read. Nothing is
      // awaited between here and setBusy, so no other action can slip in.
      if (!isCurrent() || isBusy()) return skipped;
      holdsBusy = true;
      setBusy(true);
      const mayGoOn = async () => isCurrent() && !(await readOptOut(owner));
      result = await connect({
        owner,
        // Each await leaves a gap in which the user can sign out or switch notifications off, so
        // the state is checked both before and after the account is read again.
        canSubscribe: async (asked) =>
          asked.owner === owner && (await mayGoOn()) && (await readOwner()) === owner && (await mayGoOn()),
      });
      if (result.registered) {
        retries = 0;
        cancelRetry();
      } else if (isCurrent()) retryLater();
    } catch (error) {
      result = describe(error);
      if (result.retry && isCurrent()) retryLater();
    } finally {
      if (holdsBusy) setBusy(false);
      isRunning = false;
      // This also happens after a skipped run. isRunning is already false here, or the queued run
      // would be skipped too.
      if (isWanted && !isStopped) {
        isWanted = false;
        queueMicrotask(run);
      }
    }
    // An outdated run answers its caller but no longer reaches onResult.
    if (ticket === generation && !isStopped) onResult(result);
    return result;
  }

  // A run that is already inside connect isn't broken off, but its canSubscribe answers false from
  // now on. Later runs are skipped until resume.
  function stop(): void {
    isStopped = true;
    isWanted = false;
    generation += 1;
    cancelRetry();
  }

  async function resume(): Promise<AutoConnectResult | typeof skipped | { queued: true }> {
    isStopped = false;
    generation += 1;
    retries = 0;
    cancelRetry();
    if (!isRunning) return run();
    isWanted = true;
    return { queued: true };
  }

  return { run, stop, resume };
}
