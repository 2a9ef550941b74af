import { isPhoneNumber } from "../kit/phone-number";
import { isRecord } from "../kit/records";
import { createSmsCodeFill } from "./demo-sms-code-fill";
import { part, say } from "./login-view";
import { createOtpWindow, type OtpWindowState } from "./otp-window";

export interface CodeStepOptions {
  /** What the page asks a code for. */
  getContact: () => { channel: string; contact: string };
  tell: (text: string) => void;
}

/** The code or the call that the login page waits for: its challenge, its field or number, and how long it is good. */
export function createCodeStep({ getContact, tell }: CodeStepOptions) {
  const code = part<HTMLInputElement>("code");
  const dial = part<HTMLAnchorElement>("dial");
  const otp = createOtpWindow({ onState: draw });
  let challenge: string | null = null;
  let ticker = 0;

  const sms = createSmsCodeFill({
    getContext: () => ({ ...getContact(), challenge }),
    onCode(text) {
      if (!otp.accepts(challenge, text) || (code.value && code.value !== text)) return false;
      code.value = text;
      code.dispatchEvent(new Event("input", { bubbles: true }));
      return true;
    },
    onState(state) {
      if (state === "filled") tell("Код из СМС подставлен. Нажмите «Подтвердить».");
      if (state === "timeout") tell("Ожидание автоподстановки закончено. Можно ввести действующий код вручную.");
    },
  });

  function draw({ active, expired, seconds }: OtpWindowState): void {
    const describe = (left: string, over: string) =>
      active ? (expired ? over : `${left} действует ещё ${seconds} сек.`) : "";
    say("codeExpiry", describe("Код", "Код истёк. Вернитесь и запросите новый."));
    say("callExpiry", describe("Подтверждение", "Время подтверждения истекло. Запросите новый номер."));
    part<HTMLButtonElement>("confirmCode").disabled ||= expired;
    if (!expired || !dial.hasAttribute("href")) return;
    dial.removeAttribute("href");
    dial.setAttribute("aria-disabled", "true");
    tell("");
  }

  function begin(reply: Record<string, unknown>, next: string): number {
    const { codeLength } = otp.begin(reply);
    challenge = next;
    code.value = "";
    code.maxLength = codeLength;
    code.pattern = `\\d{${codeLength}}`;
    return codeLength;
  }

  return {
    sms,
    get challenge() {
      return challenge;
    },
    get code() {
      return code.value;
    },
    /** Opens the field for the code that the reply announces; answers how many digits it has. */
    begin,
    /** Shows the number to call. It comes from outside and becomes a link: only a telephone number may. */
    beginCall(reply: Record<string, unknown>, next: string): void {
      if (!isPhoneNumber(reply.callPhone)) throw new Error("Сервис не выдал номер для подтверждения.");
      begin(reply, next);
      say("callNumber", reply.callPhone);
      dial.href = `tel:${reply.callPhone}`;
      dial.removeAttribute("aria-disabled");
    },
    accepts: () => otp.accepts(challenge, code.value),
    isExpired: () => otp.refresh().expired,
    remainingMs: () => otp.refresh().seconds * 1000,
    drop(): void {
      otp.reset();
      sms.cancel();
      dial.removeAttribute("href");
      challenge = null;
      code.value = "";
    },
    startTicker(): void {
      clearInterval(ticker);
      ticker = window.setInterval(otp.refresh, 1000);
    },
    stopTicker: () => clearInterval(ticker),
  };
}

/** The challenge of a reply to a request for a code. */
export function readChallenge(reply: unknown): { reply: Record<string, unknown>; challenge: string } {
  if (!isRecord(reply) || typeof reply.challenge !== "string" || !reply.challenge)
    throw new Error("Сервер не подтвердил запрос входа.");
  return { reply, challenge: reply.challenge };
}
