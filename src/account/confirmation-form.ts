/*
 * Runs the confirmation step of a login: begin checks the server's reply, starts the validity
 * window and then shows either a link to dial or a field for the code. The window reports back
 * through onState, which writes the expiry line and, by way of update, locks the submit button.
 * The challenge is kept here beside the field, so that a caller can read both together when it
 * submits. Call begin before reading them, and drop once they are used up.
 */
import { elementOf, html } from "../kit/html";
import { isPhoneNumber } from "../kit/phone-number";
import { readChallenge } from "./code-step";
import { part, say } from "./login-view";
import { createOtpWindow } from "./otp-window";

const expired = "Код истёк. Вернитесь и запросите новый.";

/** The form on the server's pages that takes the code, or waits for the user's own call. */
export function createConfirmationForm({ isBlocked }: { isBlocked: () => boolean }) {
  const form = part<HTMLFormElement>("verify");
  const label = form.querySelector("label") as HTMLLabelElement;
  const code = form.querySelector('[name="code"]') as HTMLInputElement;
  const submit = form.querySelector("button") as HTMLButtonElement;
  const expiry = elementOf(html`<p class="hint" aria-live="polite"></p>`);
  // Sits beside the status element and not inside it, because askCall replaces the children of
  // that element and would take the countdown away.
  part("status").after(expiry);
  let challenge = "";

  const otp = createOtpWindow({
    onState({ active, expired: isOver, seconds }) {
      const text = isOver ? expired : `Подтверждение действует ещё ${seconds} сек.`;
      expiry.textContent = active ? text : "";
      // Hands the state over, so that update doesn't ask the window to refresh from within the
      // window's own callback.
      update(isOver);
    },
  });

  // Without an argument it refreshes the window first. Callers whose isBlocked answer has changed
  // must call it, since the button is only recomputed here.
  function update(isOver = otp.refresh().expired): void {
    submit.disabled = isOver || isBlocked();
  }

  function show(): void {
    part("start").hidden = true;
    form.hidden = false;
  }

  function askCall(callPhone: string): void {
    const link = elementOf(html`<a class="primary" href="tel:${callPhone}">Позвонить ${callPhone}</a>`);
    label.hidden = true;
    // A required field left empty would fail the browser's validation and hold back the submit,
    // though there is no code to type.
    code.required = false;
    submit.textContent = "Я позвонил(а) — проверить";
    show();
    part("status").replaceChildren(
      "Позвоните с указанного вами номера до окончания указанного срока. Код вводить не нужно.",
      link,
    );
    // Only an element that is in the document can take the focus, so this follows replaceChildren.
    link.focus();
    link.scrollIntoView({ block: "nearest" });
  }

  function askCode(isCall: boolean): void {
    // The length is fixed by the channel: a call gives minlength and maxlength 4 and the pattern
    // \d{4}, a message gives 8.
    const length = isCall ? 4 : 8;
    label.hidden = false;
    code.required = true;
    // as attributes: the properties refuse a maximum below the old minimum
    for (const name of ["minlength", "maxlength"]) code.setAttribute(name, String(length));
    code.pattern = `\\d{${length}}`;
    say("codeLabel", isCall ? "Последние 4 цифры входящего номера" : "Код из сообщения");
    submit.textContent = "Подтвердить";
    show();
    say(
      "status",
      isCall
        ? "Если контакт подходит для выбранного действия, поступит звонок. Не отвечайте: введите последние 4 цифры номера. Срок действия показан ниже. Если звонок не поступил, выберите другой способ кнопкой ниже."
        : "Если контакт подходит для выбранного действия, код отправлен. Срок действия показан ниже.",
    );
    code.focus();
  }

  return {
    update,
    get challenge() {
      return challenge;
    },
    get code() {
      return code.value;
    },
    isExpired: () => otp.refresh().expired,
    refresh: () => void otp.refresh(),
    /** Takes the reply to a request for a code of this channel. */
    begin(value: unknown, channel: string): void {
      const { reply, challenge: next } = readChallenge(value);
      const { callPhone } = reply;
      const isOwnCall = channel === "callcheck";
      // it comes from outside and becomes a link: only a telephone number may
      if (isOwnCall && !isPhoneNumber(callPhone)) throw new Error("Сервис не выдал номер для подтверждения.");
      // Both checks above throw before this point, so a bad reply leaves the former window,
      // challenge and field as they were.
      otp.begin(reply);
      challenge = next;
      code.value = "";
      if (isOwnCall) askCall(String(callPhone));
      else askCode(channel === "call");
    },
    /** The code has done its work. */
    drop(): void {
      otp.reset();
      challenge = "";
      code.value = "";
    },
    close(): void {
      form.hidden = true;
      // Resets the field's value but neither the challenge nor the window, which drop clears.
      form.reset();
      part("start").hidden = false;
    },
  };
}
