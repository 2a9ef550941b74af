import { takeCode } from "../forms/code-field";
import { html, type Markup } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import type { DatingOpening } from "./dating-opening";
import { backButton, pinField } from "./dating-parts";

/** A forgotten PIN: a code that goes to the owner's confirmed phone sets a new one. */

function showStep(opening: DatingOpening, content: Markup) {
  return opening.show(html`${content}${backButton("datingResetBack", "Назад к PIN")}`, {
    datingResetBack: opening.showUnlock,
  });
}

export async function showPinReset(opening: DatingOpening): Promise<void> {
  if (opening.offlineMode) throw new Error("Для восстановления PIN подключитесь к интернету");
  opening.recoveryActive = true;
  const view = opening.takeView();
  const reply = await opening.resetRequest().catch((error: unknown) => {
    if (view.isCurrent()) opening.recoveryActive = false;
    throw error;
  });
  if (!view.isCurrent()) return;
  const { enabled, hasPhone, hasLatePhone, maskedPhone } = isRecord(reply) ? reply : {};
  if (enabled !== true) showStep(opening, html`<p>Восстановление PIN по SMS пока не подключено.</p>`);
  else if (hasLatePhone === true)
    showStep(
      opening,
      html`<p>Код для восстановления приходит только на номер, подтверждённый до установки PIN. Ваш номер подтверждён позже.</p>`,
    );
  else if (hasPhone !== true)
    showStep(
      opening,
      html`<p>Для восстановления сначала подтвердите свой номер телефона в разделе «Вход и безопасность».</p>
        <a class="primary" href="/account">Вход и безопасность</a>`,
    );
  else showStart(opening, textOf(maskedPhone));
}

function showStart(opening: DatingOpening, phone: string): void {
  showStep(
    opening,
    html`<h2>Восстановить PIN</h2>
      <p>Код придёт только на ваш подтверждённый номер ${phone}.</p>
      <p>Новый PIN закроет весь раздел знакомств. Анкета сохранится.</p>
      <form id="datingResetStart"><p class="form-error" role="alert"></p>
        <button id="datingResetSend" type="submit">Отправить SMS с кодом</button></form>`,
  );
  opening.formRun("#datingResetStart", async () => {
    const view = opening.takeView();
    const reply = await opening.resetRequest({ action: "request" });
    if (!view.isCurrent()) return;
    const { maskedPhone, challenge } = isRecord(reply) ? reply : {};
    showConfirmation(opening, textOf(maskedPhone), textOf(challenge));
  });
}

function showConfirmation(opening: DatingOpening, phone: string, challenge: string): void {
  const view = showStep(
    opening,
    html`<h2>Новый PIN знакомств</h2>
      <p>Код отправлен на ${phone}. Действует 5 минут.</p>
      <form id="datingResetConfirm" data-draft>
        <label>Код из SMS<input name="code" inputmode="numeric" required autocomplete="one-time-code"></label>
        ${pinField("pin", "Новый PIN")}
        ${pinField("repeat", "Повторите PIN")}
        <p class="form-error" role="alert"></p>
        <button type="submit">Сбросить PIN</button></form>`,
  );
  takeCode(document.querySelector('#datingResetConfirm [name="code"]') as HTMLInputElement, 6);
  opening.formRun("#datingResetConfirm", async ({ code, pin, repeat }) => {
    if (pin !== repeat) throw new Error("Коды не совпадают");
    const form = { action: "reset", challenge, code: String(code), new_pin: String(pin) };
    // the old PIN isn't known here: the draft of the device waits for the new one
    await opening.drafts.commitProtectionWithoutRead(opening.owner, () => opening.resetRequest(form));
    if (!view.isCurrent()) return;
    opening.protectedMode = true;
    // a lock from now on asks for the new PIN
    opening.recoveryActive = false;
    if (document.hidden) opening.showUnlock();
    else await opening.enter(form.new_pin);
  });
}
