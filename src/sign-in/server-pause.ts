import { isRecord } from "../kit/records";

/** The waits that the server asks for, as they arrive in its refusals and as pages show them. */

export const longestPauseMs = 86_400_000;

/** Calls back once, later; both parts are replaced together. */
export interface TimerOptions {
  schedule?: (run: () => void, ms: number) => number;
  cancel?: (timer: number) => void;
}

export const scheduleTimer = (run: () => void, ms: number): number => window.setTimeout(run, ms);
export const cancelTimer = (timer: number): void => window.clearTimeout(timer);

const isWholeUpTo = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= most;

/** The pause that a refusal names in milliseconds, or null. */
export function exactPauseMs(error: unknown): number | null {
  if (!isRecord(error) || error.status !== 429) return null;
  return isWholeUpTo(error.retryAfterMs, longestPauseMs) ? error.retryAfterMs : null;
}

/** The pause that a refusal names in any way: its field, its header in seconds, or its text. */
export function serverPauseMs(error: unknown): number | null {
  if (!isRecord(error) || error.status !== 429) return null;
  const exact = exactPauseMs(error);
  if (exact !== null) return exact;
  const header = typeof error.retryAfter === "string" && /^\d+$/.test(error.retryAfter) ? error.retryAfter : null;
  const sentence = /Повторный код можно запросить через\s*(\d+)\s*секунд/.exec(String(error.message));
  const seconds = Number(header ?? sentence?.[1]);
  return isWholeUpTo(seconds, longestPauseMs / 1000) ? seconds * 1000 : null;
}

export const wrongCodePause = (seconds: number): string =>
  `Слишком много неверных попыток. Повторите через ${seconds} секунд`;
