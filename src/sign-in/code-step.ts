import { takeCode } from "../forms/code-field";
import { isPhoneNumber } from "../kit/phone-number";
import { isRecord } from "../kit/records";
import { createSmsCodeFill } from "./demo-sms-code-fill";
import { part, say, writeTimeLeft } from "./login-view";
import { createOtpWindow, type OtpWindowState } from "./otp-window";

export interface CodeStepOptions {
  /** The contact for which a code is being requested. */
  getContact: () => { channel: string; contact: string };
  tell: (text: string) => void;
}

/** The step in which the login page waits for a code or a call. It shows the field or the number, and the time left. */
export function createCodeStep({ getContact, tell }: CodeStepOptions) {
  const code = part<HTMLInputElement>("code");
  const dial = part<HTMLAnchorElement>("dial");
  const otp = createOtpWindow({ onState: drawTimeLeft });

  const sms = createSmsCodeFill({
    getContext: () => ({ ...getContact(), challenge: otp.challenge }),
    onCode(text) {
      if (!otp.accepts(otp.challenge, text) || (code.value && code.value !== text)) return false;
      code.value = text;
      code.dispatchEvent(new Event("input", { bubbles: true }));
      return true;
    },
    onState(state) {
      if (state === "filled") tell("Код из СМС подставлен. Нажмите «Подтвердить».");
      if (state === "timeout") tell("Ожидание автоподстановки закончено. Можно ввести действующий код вручную.");
    },
  });

  function drawTimeLeft({ active, expired, seconds }: OtpWindowState): void {
    const describe = (left: string, over: string) =>
      active ? (expired ? over : `${left} действует ещё ${seconds} сек.`) : "";
    const codeLeft = describe("Код", "Код истёк. Вернитесь и запросите новый.");
    const callLeft = describe("Подтверждение", "Время подтверждения истекло. Запросите новый номер.");
    writeTimeLeft(part("codeExpiry"), codeLeft, expired);
    writeTimeLeft(part("callExpiry"), callLeft, expired);
    if (!expired || !dial.hasAttribute("href")) return;
    dial.removeAttribute("href");
    dial.setAttribute("aria-disabled", "true");
    tell("");
  }

  function begin(reply: Record<string, unknown>): number {
    const { codeLength } = otp.begin(reply);
    code.value = "";
    takeCode(code, codeLength);
    return codeLength;
  }

  return {
    sms,
    get challenge() {
      return otp.challenge;
    },
    get code() {
      return code.value;
    },
    /** Opens the field for the announced code, and returns its number of digits. */
    begin,
    /** Shows the number to call. */
    beginCall(reply: Record<string, unknown>): void {
      const callPhone = readCallPhone(reply);
      begin(reply);
      say("callNumber", callPhone);
      dial.href = `tel:${callPhone}`;
      dial.removeAttribute("aria-disabled");
    },
    accepts: () => otp.accepts(otp.challenge, code.value),
    isExpired: () => otp.refresh().expired,
    remainingMs: () => otp.refresh().seconds * 1000,
    drop(): void {
      otp.reset();
      sms.cancel();
      dial.removeAttribute("href");
      code.value = "";
    },
  };
}

/** Checks the reply to a request for a code. */
export function readChallenge(reply: unknown): Record<string, unknown> & { challenge: string } {
  if (!isRecord(reply) || typeof reply.challenge !== "string" || !reply.challenge)
    throw new Error("Сервер не подтвердил запрос входа.");
  return { ...reply, challenge: reply.challenge };
}

/** Checks the number to call. It becomes a link, so anything that isn't a phone number is refused. */
export function readCallPhone({ callPhone }: Record<string, unknown>): string {
  if (!isPhoneNumber(callPhone)) throw new Error("Сервис не выдал номер для подтверждения.");
  return callPhone;
}
