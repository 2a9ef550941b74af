import { type AuthPauseControllerOptions, createAuthPauseController, type PauseState } from "./auth-pause-controller";
import { exactPauseMs, wrongCodePause } from "./server-pause";

/** The pause after too many wrong codes, as a page shows it. */
export interface VerificationPauseState {
  /** The whole seconds left; null until the server has confirmed them. */
  seconds: number | null;
  confirmed: boolean;
  /** Whether entering a code is blocked. */
  blocked: boolean;
  /** Whether the server can be asked about the pause. */
  canCheck: boolean;
  message: string;
}

export interface AuthVerificationPauseOptions extends Omit<AuthPauseControllerOptions, "onState"> {
  onState: (state: VerificationPauseState) => void;
}

export function createAuthVerificationPause({ onState, ...options }: AuthVerificationPauseOptions) {
  let selectedKey: string | null = null;
  let known = false;
  const controller = createAuthPauseController({ ...options, onState: (pause) => onState(describe(pause)) });

  function describe({ confirmed: trusted, remainingMs, hasChallenge }: PauseState): VerificationPauseState {
    const confirmed = known && trusted;
    const seconds = confirmed ? Math.ceil((remainingMs ?? 0) / 1000) : null;
    return {
      seconds,
      confirmed,
      blocked: known && hasChallenge && seconds !== 0,
      canCheck: known && hasChallenge,
      message: messageFor(seconds, hasChallenge),
    };
  }

  function messageFor(seconds: number | null, hasChallenge: boolean): string {
    if (!known) return "";
    if (!hasChallenge) return "Состояние паузы проверит сервер при следующей попытке.";
    if (seconds === null) return "Проверьте оставшееся время паузы.";
    return seconds > 0 ? wrongCodePause(seconds) : "Серверная пауза закончилась. Если код истёк, запросите новый.";
  }

  const canAsk = () => known && controller.snapshot().hasChallenge;

  return {
    /** `savedPause` tells that an earlier page has stored a pause for this contact. */
    select(key: string | null, challenge: string | null, { savedPause = false } = {}): void {
      selectedKey = key;
      known = savedPause;
      controller.select(key, challenge);
    },
    /** Takes over the pause in a refusal for the selected contact. Answers false when there is none. */
    block(key: string, error: unknown): boolean {
      const pause = exactPauseMs(error);
      if (key !== selectedKey || pause === null) return false;
      known = true;
      if (!controller.acceptRemaining(pause)) controller.tick();
      return true;
    },
    async check(): Promise<boolean> {
      return canAsk() ? controller.reconcile() : false;
    },
    invalidate(): void {
      if (known) controller.invalidate();
    },
    /** Call this after a time in which the device may have slept. */
    async resume(): Promise<boolean> {
      if (!known) return false;
      controller.invalidate();
      return controller.reconcile();
    },
    tick: controller.tick,
    dispose: controller.dispose,
  };
}
