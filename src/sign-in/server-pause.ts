import { inSeconds } from "../kit/formats";
import { isRecord } from "../kit/records";

/** The waiting times that the server asks for, in its refusals and as texts for users. */

export const longestPauseMs = 86_400_000;

/** Functions that call back once after some time. A test replaces both together. */
export interface TimerOptions {
  schedule?: (run: () => void, ms: number) => number;
  cancel?: (timer: number) => void;
}

export const scheduleTimer = (run: () => void, ms: number): number => window.setTimeout(run, ms);
export const cancelTimer = (timer: number): void => window.clearTimeout(timer);

const isWholeUpTo = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= most;

/** The pause in milliseconds that a refusal contains, or null. */
export function exactPauseMs(error: unknown): number | null {
  if (!isRecord(error) || error.status !== 429) return null;
  return isWholeUpTo(error.retryAfterMs, longestPauseMs) ? error.retryAfterMs : null;
}

/** The pause of a refusal, from its field, its header in seconds, or its text. */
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
  `Слишком много неверных попыток. Повторите через ${inSeconds(seconds)}`;
