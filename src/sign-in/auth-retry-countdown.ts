import { reportFault } from "../kit/faults";
import { deadlineReader, type PauseStore, readPauseRows } from "./auth-retry-storage";
import { cancelTimer, scheduleTimer, serverPauseMs, type TimerOptions } from "./server-pause";

export { browserAuthRetryStorage, createAuthRetryStorage } from "./auth-retry-storage";

export interface AuthRetryCountdownOptions extends TimerOptions {
  now?: () => number;
  /** Called whenever the whole seconds of the shown contact change. */
  onTick?: (seconds: number) => void;
  /** Without storage or key, the countdowns end with the page. */
  storage?: PauseStore;
  storageKey?: string;
}

/** The pauses that the server has asked for, one for each contact. One of them is shown. */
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

  /** If the storage is full or forbidden, the pause is forgotten at the next start. The server still enforces it. */
  function attempt<Result>(work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      reportFault(error);
      return undefined;
    }
  }

  function savePauses(): void {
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

  /** Shows the pause of this contact. */
  function refresh(key = shown): void {
    if (disposed) return;
    stopTimer();
    shown = key;
    const seconds = remaining(key);
    const deadline = deadlines.get(key);
    if (seconds > 0 && deadline !== undefined) {
      const untilDrop = deadline - now() - (seconds - 1) * 1000;
      timer = schedule(() => refresh(key), Math.min(1000, Math.max(1, untilDrop)));
    } else if (deadlines.delete(key)) savePauses();
    onTick(seconds);
  }

  return {
    remaining,
    refresh,
    /**
     * Takes over the pause that a refusal names. Answers false when there is none; then the caller shows the text of
     * the refusal.
     */
    block(key: string, error: unknown): boolean {
      const pause = serverPauseMs(error);
      if (disposed || !key || pause === null) return false;
      deadlines.set(key, Math.max(deadlines.get(key) ?? 0, now() + pause));
      savePauses();
      refresh(key);
      return true;
    },
    clear(key: string): void {
      if (disposed) return;
      deadlines.delete(key);
      if (store?.deleteEntry) attempt(() => store.deleteEntry?.(storageKey, key));
      savePauses();
    },
    dispose(): void {
      disposed = true;
      stopTimer();
    },
  };
}
