/*
 * Shows two ways to confirm a contact in one form: typing a code, or calling a given number and
 * then asking the server to check. `begin` tests the reply, starts the time window and picks the
 * way, while `close` returns to the start step. Whether the button works depends on the window and
 * on the caller's `isBlocked`, and it changes only when the caller runs `update`.
 */
import { takeCode } from "../forms/code-field";
import { elementOf, html } from "../kit/html";
import { readCallPhone, readChallenge } from "./code-step";
import { part, say, writeTimeLeft } from "./login-view";
import { createOtpWindow } from "./otp-window";

/** The form on the server's pages that takes the code, or waits for the user's call. */
export function createConfirmationForm({ isBlocked }: { isBlocked: () => boolean }) {
  const form = part<HTMLFormElement>("verify");
  const label = form.querySelector("label") as HTMLLabelElement;
  const code = form.querySelector('[name="code"]') as HTMLInputElement;
  const submit = form.querySelector("button") as HTMLButtonElement;
  const expiry = elementOf(html`<p class="hint"></p>`);
  // Placed after the status, not in it, because `askCall` replaces everything that the status
  // holds.
  part("status").after(expiry);

  const otp = createOtpWindow({
    onState({ active, expired, seconds }) {
      const text = expired ? "Код истёк. Вернитесь и запросите новый." : `Подтверждение действует ещё ${seconds} сек.`;
      writeTimeLeft(expiry, active ? text : "", expired);
    },
  });
  const isExpired = () => otp.refresh().expired;

  function showTimeLeft(): void {
    part("start").hidden = true;
    form.hidden = false;
  }

  function askCall(callPhone: string): void {
    const link = elementOf(html`<a class="primary" href="tel:${callPhone}">Позвонить ${callPhone}</a>`);
    label.hidden = true;
    // A required field that stays empty could make the browser's own validation stop the submit,
    // though no code is needed here.
    code.required = false;
    submit.textContent = "Я позвонил(а) — проверить";
    showTimeLeft();
    part("status").replaceChildren(
      "Позвоните с указанного вами номера до окончания указанного срока. Код вводить не нужно.",
      link,
    );
    link.focus();
    link.scrollIntoView({ block: "nearest" });
  }

  function askCode(isCall: boolean): void {
    const length = isCall ? 4 : 8;
    // Undoes what `askCall` may have changed, as when the user first chose to call and then asked
    // for a message. `form.reset()` restores only the values of fields, not these settings.
    label.hidden = false;
    code.required = true;
    takeCode(code, length);
    say("codeLabel", isCall ? "Последние 4 цифры входящего номера" : "Код из сообщения");
    submit.textContent = "Подтвердить";
    showTimeLeft();
    say(
      "status",
      isCall
        ? "Если контакт подходит для выбранного действия, поступит звонок. Не отвечайте: введите последние 4 цифры номера. Срок действия показан ниже. Если звонок не поступил, выберите другой способ кнопкой ниже."
        : "Если контакт подходит для выбранного действия, код отправлен. Срок действия показан ниже.",
    );
    // Comes after `showTimeLeft`, since a field in a hidden form can't take the focus.
    code.focus();
  }

  /** Removes the code that has been used. */
  function drop(): void {
    otp.reset();
    code.value = "";
  }

  return {
    isExpired,
    drop,
    update(): void {
      submit.disabled = isExpired() || isBlocked();
    },
    get challenge() {
      return otp.challenge;
    },
    get code() {
      return code.value;
    },
    /** Takes the reply to a request for a code that goes through this channel. */
    begin(value: unknown, channel: string): void {
      // Both checks can throw. They run before anything changes, so a bad reply leaves the form
      // and the earlier window as they were.
      const reply = readChallenge(value);
      const callPhone = channel === "callcheck" ? readCallPhone(reply) : null;
      otp.begin(reply);
      code.value = "";
      // With "callcheck" the user calls the number and types nothing. With "call" the user is
      // called, and the last 4 digits of the caller's number are the code.
      if (callPhone !== null) askCall(callPhone);
      else askCode(channel === "call");
    },
    close(): void {
      drop();
      form.hidden = true;
      form.reset();
      part("start").hidden = false;
    },
  };
}
