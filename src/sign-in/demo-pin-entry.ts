/*
 * Checks a four-digit PIN against the ticket handed to `begin`, and reports the complete state
 * through `onState` after each step. `begin` has to come first, because `submit` answers false
 * without a ticket. A wrong PIN keeps the ticket for another try, while a correct one uses it up.
 * Pending checks and pauses both block `submit`.
 */
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { AuthCall } from "./auth-request";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import { type AuthVerifyResult, notConfirmed, readVerifyResult } from "./auth-verify-result";
import { type TimerOptions, wrongCodePause } from "./server-pause";

export interface PinEntryState {
  /** Whether a PIN has to be entered. */
  visible: boolean;
  pending: boolean;
  /** The whole seconds left of the pause after wrong PINs. */
  seconds: number;
  message: string;
}

export interface PinEntryOptions extends TimerOptions {
  call: AuthCall;
  onState: (state: PinEntryState) => void;
  /** Called after the correct PIN: the user is signed in. */
  onComplete: () => Promise<void>;
  now?: () => number;
}

const pauseKey = "pin";

/** Checks the PIN after a contact was confirmed. PIN and ticket stay in the memory of the page. */
export function createDemoPinEntry({ call, onState, onComplete, ...clock }: PinEntryOptions) {
  const checks = createTickets();
  let ticket = "";
  let pending = false;
  let message = "";
  // Keeps the message about the end of a pause from appearing when a tick reports 0 seconds
  // without a pause before it.
  let wasPaused = false;

  const pause = createAuthRetryCountdown({
    ...clock,
    onTick(seconds) {
      if (seconds > 0) message = wrongCodePause(seconds);
      else if (wasPaused) message = "Пауза закончилась. Введите PIN ещё раз.";
      wasPaused = seconds > 0;
      emit();
    },
  });

  function emit(): void {
    onState({ visible: ticket !== "", pending, seconds: pause.remaining(pauseKey), message });
  }

  function showMessage(text: string): void {
    message = text;
    emit();
  }

  async function checkPin(pin: string): Promise<boolean> {
    const run = checks.take();
    pending = true;
    showMessage("Проверяем PIN…");
    try {
      const result = readVerifyResult(await call("pin-verify", { pinTicket: ticket, pin }));
      // `dispose` may have run during the request; a late success must not call `onComplete`.
      if (!run.isCurrent()) return false;
      if (!result.ok) throw new Error(notConfirmed);
      // Cleared before `onComplete`, so the closing `emit` reports `visible: false` and the same
      // ticket can't be sent again.
      ticket = "";
      message = "";
      await onComplete();
      return true;
    } catch (error) {
      // When the error starts a pause, `onTick` has already set the message with the seconds, and
      // the error's own text would replace it.
      if (run.isCurrent() && !pause.block(pauseKey, error)) message = messageOf(error);
      return false;
    } finally {
      if (run.isCurrent()) {
        pending = false;
        emit();
      }
    }
  }

  return {
    get busy() {
      return pending;
    },
    begin(result: Pick<AuthVerifyResult, "pinRequired" | "pinTicket">): void {
      if (pending) throw new Error("Дождитесь проверки PIN");
      if (!result.pinRequired || !result.pinTicket || result.pinTicket.length > 128)
        throw new Error("Сервер не подтвердил проверку PIN");
      ticket = result.pinTicket;
      showMessage("Введите четырёхзначный PIN аккаунта.");
    },
    async submit(pin: string): Promise<boolean> {
      // The pause is checked before the format, so a malformed PIN doesn't overwrite the countdown
      // message.
      if (!ticket || pending || pause.remaining(pauseKey) > 0) return false;
      if (/^\d{4}$/.test(pin)) return checkPin(pin);
      showMessage("PIN должен состоять из четырёх цифр.");
      return false;
    },
    /** Drops the ticket. Answers false while a PIN is being checked. */
    reset(): boolean {
      if (pending) return false;
      ticket = "";
      showMessage("");
      return true;
    },
    refresh: () => pause.refresh(pauseKey),
    dispose(): void {
      // Makes a running check outdated. Its `finally` then skips the clean-up, which is why
      // `pending` is cleared here.
      checks.expire();
      ticket = "";
      pending = false;
      pause.dispose();
    },
  };
}
