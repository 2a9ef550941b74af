import { reportFault } from "../kit/faults";
import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { codeLifeMs } from "../model/code-life";
import { cancelTimer as cancelPageTimer, scheduleTimer } from "./server-pause";

export interface SmsCodeFillOptions {
  device?: QuilbaDevice;
  /** The contact and challenge that the page is confirming. */
  getContext: () => { channel: string; contact: string; challenge: string | null };
  /** Fills in the code; returning false rejects it. */
  onCode: (code: string) => unknown;
  /** "manual" means that the user has to type the code. */
  onState?: (state: "filled" | "manual" | "timeout") => void;
  now?: () => number;
  schedule?: (run: () => void, ms: number) => number;
  cancelTimer?: (timer: number) => void;
  makeAttempt?: () => string;
}

interface Attempt {
  id: string;
  contact: string;
  challenge: string | null;
  code: string | null;
  expires: number;
  timer: number;
}

const randomAttempt = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, "0")).join("");

/**
 * Fills in the code from an SMS inside the Android shell, but only for the request and contact for which it was
 * asked. If the shell can't do that, the user types the code.
 */
export function createSmsCodeFill({
  device = window.QuilbaDevice,
  getContext,
  onCode,
  onState = () => {},
  now = () => performance.now(),
  schedule = scheduleTimer,
  cancelTimer = cancelPageTimer,
  makeAttempt = randomAttempt,
}: SmsCodeFillOptions) {
  let current: Attempt | null = null;

  function cancel(): void {
    if (!current) return;
    const { id, timer } = current;
    current = null;
    cancelTimer(timer);
    askDevice(device, "cancelSmsCode", id);
  }

  function end(state: "manual" | "timeout"): void {
    cancel();
    onState(state);
  }

  const isExpired = (attempt: Attempt) => now() >= attempt.expires;

  /** Whether the page is still confirming the contact of this attempt. */
  function isWanted(attempt: Attempt): boolean {
    const { channel, contact, challenge } = getContext();
    return channel === "phone" && contact === attempt.contact && challenge === attempt.challenge;
  }

  function deliver(attempt: Attempt, code: string): boolean {
    const isGood = !isExpired(attempt) && isWanted(attempt);
    cancel();
    if (!isGood) return false;
    let filled = false;
    try {
      filled = onCode(code) !== false;
    } catch (error) {
      reportFault(error);
      // the page has rejected the code
    }
    onState(filled ? "filled" : "manual");
    return filled;
  }

  return {
    cancel,
    /** Starts listening for the SMS. The returned fields belong into the request for the code. */
    start({ channel, contact, enabled }: { channel: string; contact: string; enabled: boolean }) {
      cancel();
      if (channel !== "phone" || !enabled) return undefined;
      try {
        if (!device?.startSmsCode || device.smsCodeAvailable?.() !== true) {
          onState("manual");
          return undefined;
        }
        const id = makeAttempt();
        if (!/^[0-9a-f]{32}$/.test(id)) throw new Error("no attempt id");
        const attempt: Attempt = { id, contact, challenge: null, code: null, expires: now() + codeLifeMs, timer: 0 };
        attempt.timer = schedule(() => current === attempt && end("timeout"), codeLifeMs);
        current = attempt;
        if (device.startSmsCode(id) !== true) throw new Error("the shell does not listen");
        return { smsAttempt: id };
      } catch (error) {
        reportFault(error);
        end("manual");
        return undefined;
      }
    },
    /** Connects this attempt with the challenge that the server has returned. */
    bind(id: string, challenge: string, contact: string): boolean {
      const attempt = current;
      if (!attempt || isExpired(attempt) || attempt.id !== id || attempt.contact !== contact || !challenge)
        return false;
      attempt.challenge = challenge;
      if (!isWanted(attempt)) {
        cancel();
        return false;
      }
      return attempt.code === null || deliver(attempt, attempt.code);
    },
    /** Takes the detail of the shell's event "quilba-sms-code". */
    receive(detail: unknown): boolean {
      const attempt = current;
      if (!attempt || !isRecord(detail) || detail.attempt !== attempt.id) return false;
      const { state, code } = detail;
      if (isExpired(attempt)) cancel();
      else if (state === "timeout") end("timeout");
      else if (state === "unavailable") end("manual");
      else if (state === "code" && typeof code === "string" && /^(\d{4}|\d{8})$/.test(code) && attempt.code === null) {
        attempt.code = code;
        // the SMS can arrive before the reply with the challenge
        return attempt.challenge === null || deliver(attempt, code);
      }
      return false;
    },
  };
}
