/*
 * Gives a forgotten PIN a successor with the help of a code that the server sends. The first
 * request only asks what is possible and leads to an explanation or to the button that sends the
 * code; the answer to that button leads to the form for the code and the new PIN. A screen follows
 * an answer only while the view taken before the request is still current. `recoveryActive` stays
 * on along this path, so that a lock empties the fields instead of drawing the unlock form over
 * them.
 */
import { takeCode } from "../forms/code-field";
import { html, type Markup } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import type { DatingOpening } from "./dating-opening";
import { backButton, pinField } from "./dating-parts";

/** A forgotten PIN: a code that goes to the owner's confirmed phone, else to his mail, sets a new one. */

/** Where the code goes, and how it is spoken of. */
function wayOf(reply: Record<string, unknown>) {
  // A reply with both addresses speaks of the mail: the phone is named only when `maskedEmail`
  // gives no text.
  const email = textOf(reply.maskedEmail);
  return email
    ? {
        target: `вашу подтверждённую почту ${email}`,
        address: email,
        send: "Отправить код на почту",
        code: "Код из письма",
      }
    : {
        target: `ваш подтверждённый номер ${textOf(reply.maskedPhone)}`,
        address: textOf(reply.maskedPhone),
        send: "Отправить SMS с кодом",
        code: "Код из SMS",
      };
}

/**
 * Going back runs `showUnlock`, which also switches `recoveryActive` off. The view is returned for
 * steps that have to check later whether their screen still stands.
 */
function showStep(opening: DatingOpening, content: Markup) {
  return opening.show(html`${content}${backButton("datingResetBack", "Назад к PIN")}`, {
    datingResetBack: opening.showUnlock,
  });
}

export async function showPinReset(opening: DatingOpening): Promise<void> {
  if (opening.offlineMode) throw new Error("Для восстановления PIN подключитесь к интернету");
  // Set before the request, so that a lock during the wait already finds it.
  opening.recoveryActive = true;
  const view = opening.takeView();
  const reply = await opening.resetRequest().catch((error: unknown) => {
    // After the screen has changed, the flag may belong to whatever came next, so a late failure
    // leaves it alone.
    if (view.isCurrent()) opening.recoveryActive = false;
    throw error;
  });
  if (!view.isCurrent()) return;
  // An answer that isn't a record becomes an empty one and ends at the first case below, as
  // `enabled` isn't true.
  const state = isRecord(reply) ? reply : {};
  const { enabled, hasPhone, hasLatePhone, maskedEmail } = state;
  if (enabled !== true) showStep(opening, html`<p>Восстановление PIN по SMS пока не подключено.</p>`);
  else if (hasLatePhone === true)
    showStep(
      opening,
      html`<p>Код для восстановления приходит только на номер или почту, подтверждённые до установки PIN. Ваш номер подтверждён позже.</p>`,
    );
  else if (hasPhone !== true && !maskedEmail)
    showStep(
      opening,
      html`<p>Для восстановления сначала подтвердите свой номер телефона в разделе «Вход и безопасность».</p>
        <a class="primary" href="/account">Вход и безопасность</a>`,
    );
  else showStart(opening, state);
}

function showStart(opening: DatingOpening, state: Record<string, unknown>): void {
  const { target, send } = wayOf(state);
  showStep(
    opening,
    html`<h2>Восстановить PIN</h2>
      <p>Код придёт только на ${target}.</p>
      <p>Новый PIN закроет весь раздел знакомств. Анкета сохранится.</p>
      <form id="datingResetStart"><p class="form-error" role="alert"></p>
        <button id="datingResetSend" type="submit">${send}</button></form>`,
  );
  // The view is taken anew at the press: whoever goes back while the code is being sent isn't
  // pulled into the confirmation.
  opening.formRun("#datingResetStart", async () => {
    const view = opening.takeView();
    const reply = await opening.resetRequest({ action: "request" });
    if (!view.isCurrent()) return;
    showConfirmation(opening, isRecord(reply) ? reply : {});
  });
}

function showConfirmation(opening: DatingOpening, reply: Record<string, unknown>): void {
  const { address, code: codeLabel } = wayOf(reply);
  // Kept from this answer and sent back with the code, so the form works only for the request that
  // drew it.
  const challenge = textOf(reply.challenge);
  const view = showStep(
    opening,
    html`<h2>Новый PIN знакомств</h2>
      <p>Код отправлен на ${address}. Действует 5 минут.</p>
      <form id="datingResetConfirm" data-draft>
        <label>${codeLabel}<input name="code" inputmode="numeric" required autocomplete="one-time-code"></label>
        ${pinField("pin", "Новый PIN")}
        ${pinField("repeat", "Повторите PIN")}
        <p class="form-error" role="alert"></p>
        <button type="submit">Сбросить PIN</button></form>`,
  );
  // The field is looked up in the document, so this has to follow `showStep`.
  takeCode(document.querySelector('#datingResetConfirm [name="code"]') as HTMLInputElement, 6);
  opening.formRun("#datingResetConfirm", async ({ code, pin, repeat }) => {
    if (pin !== repeat) throw new Error("Коды не совпадают");
    const form = { action: "reset", challenge, code: String(code), new_pin: String(pin) };
    // the old PIN isn't known here: the draft of the device waits for the new one
    await opening.drafts.commitProtectionWithoutRead(opening.owner, () => opening.resetRequest(form));
    // The server has the new PIN by now; only the state of this opening and the next screen are
    // skipped.
    if (!view.isCurrent()) return;
    opening.protectedMode = true;
    // a lock from now on asks for the new PIN
    opening.recoveryActive = false;
    // A hidden page gets the unlock form, so that the profile isn't drawn while nobody looks.
    if (document.hidden) opening.showUnlock();
    else await opening.enter(form.new_pin);
  });
}
