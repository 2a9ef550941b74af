import { pause } from "../kit/pause";
import { isRecord } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { codeLifeMs } from "../model/code-life";
import { type AuthVerifyResult, readVerifyResult } from "./auth-verify-result";

export interface CallCheckWatchOptions {
  /** Asks the server whether the call has arrived. */
  check: (challenge: string) => Promise<unknown>;
  onConfirmed: (result: AuthVerifyResult) => void | Promise<void>;
  /** Called when the call has arrived, but a PIN or the choice of an account is still missing. */
  onStep?: (result: AuthVerifyResult) => void | Promise<void>;
  onPending?: () => void;
  onError: (error: unknown) => void;
  now?: () => number;
  wait?: (ms: number) => Promise<void>;
  interval?: number;
  lifetime?: number;
}

export const callTimeUp = "Время подтверждения истекло. Запросите новый номер.";

/** Most 4xx statuses are final, while too many requests, a server error or no answer can be temporary. */
const isFinal = (error: unknown): boolean =>
  isRecord(error) && typeof error.status === "number" && error.status < 500 && error.status !== 429;

/** Asks the server again and again until it has registered the user's call. Only the server's answer confirms it. */
export function createCallCheckWatch({
  check,
  onConfirmed,
  onStep,
  onPending = () => {},
  onError,
  now = () => performance.now(),
  wait = pause,
  interval = 3_000,
  lifetime = codeLifeMs,
}: CallCheckWatchOptions) {
  const watches = createTickets();

  /** Passes the answer on to the matching callback. */
  async function passOn(result: AuthVerifyResult): Promise<"confirmed" | "waiting" | "ended"> {
    const needsStep = result.pinRequired || result.accountChoiceRequired;
    if (result.pending) {
      onPending();
      return "waiting";
    }
    if (needsStep && onStep) {
      await onStep(result);
      return "ended";
    }
    if (result.ok && !needsStep) {
      await onConfirmed(result);
      return "confirmed";
    }
    onError(new Error(result.pinRequired ? "Нужен дополнительный PIN" : "Сервис не подтвердил звонок"));
    return "ended";
  }

  return {
    /** Answers true when the call was confirmed. `remainingMs` returns how long the challenge is still valid. */
    async start(challenge: string, { remainingMs = () => Infinity }: { remainingMs?: () => number } = {}) {
      if (!challenge) throw new Error("Нет запроса подтверждения");
      const watch = watches.take();
      const deadline = now() + lifetime;
      const left = () => Math.max(0, Math.min(deadline - now(), remainingMs()));
      while (watch.isCurrent() && left() > 0) {
        try {
          const result = readVerifyResult(await check(challenge));
          if (!watch.isCurrent()) return false;
          if (left() === 0) break;
          const outcome = await passOn(result);
          if (outcome !== "waiting") return outcome === "confirmed";
        } catch (error) {
          if (!watch.isCurrent()) return false;
          onError(error);
          if (isFinal(error)) return false;
        }
        await wait(Math.min(interval, left()));
      }
      if (watch.isCurrent()) onError(new Error(callTimeUp));
      return false;
    },
    stop: watches.expire,
  };
}
