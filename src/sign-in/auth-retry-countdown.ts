import { reportFault } from "../kit/faults";
import { deadlineReader, type PauseStore, readPauseRows } from "./auth-retry-storage";
import { cancelTimer, scheduleTimer, serverPauseMs, type TimerOptions } from "./server-pause";

export { browserAuthRetryStorage, createAuthRetryStorage } from "./auth-retry-storage";

export interface AuthRetryCountdownOptions extends TimerOptions {
  now?: () => number;
  /** The whole seconds left of the contact on display, at the moment when they change. */
  onTick?: (seconds: number) => void;
  /** Without it, or without a key, the countdowns end with the page. */
  storage?: PauseStore;
  storageKey?: string;
}

/** The pauses that the server has asked for, one for each contact; one of them is on display. */
export function createAuthRetryCountdown({
  now = Date.now,
  schedule = scheduleTimer,
  cancel = cancelTimer,
  onTick = () => {},
  storage,
  storageKey = "",
}: AuthRetryCountdownOptions = {}) {
  const store = storageKey ? storage : undefined;
  const countsAt = deadlineReader(now);
  const deadlines = new Map<string, number>(attempt(() => readPauseRows(store?.getItem(storageKey) ?? null, countsAt)));
  let shown = "";
  let timer: number | null = null;
  let disposed = false;

  /** A full or forbidden store loses the pause at the next start; the server still keeps it. */
  function attempt<Result>(work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      reportFault(error);
      return undefined;
    }
  }

  function save(): void {
    if (!store) return;
    const rows = [...deadlines].filter(([key, deadline]) => key.length <= 254 && countsAt(key, deadline) !== null);
    attempt(() => {
      if (rows.length > 0) store.setItem(storageKey, JSON.stringify(rows.slice(-20)));
      else store.removeItem(storageKey);
    });
  }

  function stopTimer(): void {
    if (timer !== null) cancel(timer);
    timer = null;
  }

  const remaining = (key: string): number => Math.max(0, Math.ceil(((deadlines.get(key) ?? 0) - now()) / 1000));

  /** Puts this contact on display. */
  function refresh(key = shown): void {
    if (disposed) return;
    stopTimer();
    shown = key;
    const seconds = remaining(key);
    const deadline = deadlines.get(key);
    if (seconds > 0 && deadline !== undefined) {
      const untilDrop = deadline - now() - (seconds - 1) * 1000;
      timer = schedule(() => refresh(key), Math.min(1000, Math.max(1, untilDrop)));
    } else if (deadlines.delete(key)) save();
    onTick(seconds);
  }

  return {
    remaining,
    refresh,
    /** Takes the pause out of a refusal; false when there is none, so that its text is to be shown. */
    block(key: string, error: unknown): boolean {
      const pause = serverPauseMs(error);
      if (disposed || !key || pause === null) return false;
      deadlines.set(key, Math.max(deadlines.get(key) ?? 0, now() + pause));
      save();
      refresh(key);
      return true;
    },
    clear(key: string): void {
      if (disposed) return;
      deadlines.delete(key);
      if (store?.deleteEntry) attempt(() => store.deleteEntry?.(storageKey, key));
      save();
    },
    dispose(): void {
      disposed = true;
      stopTimer();
    },
  };
}
