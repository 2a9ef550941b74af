import { ask } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import type { DatingOpening } from "./dating-opening";
import { backButton, pinField } from "./dating-parts";

/** Whether a PIN closes the section: chosen at the beginning, and changed from the draft. */

const offlineText = "Для смены защиты подключитесь к интернету";

export function needServer({ offlineMode }: DatingOpening, text = offlineText): void {
  if (offlineMode) throw new Error(text);
}

/**
 * Runs a change that marks the draft of the device, and then changes the section on the server. A failure leaves open what
 * the server has now: the section opens anew and asks. `text` tells it to whoever has left the section.
 */
export async function changeOnServer(
  opening: DatingOpening,
  text: string,
  change: () => Promise<unknown>,
): Promise<boolean> {
  try {
    await opening.tellWhenLeft(text, change);
    return true;
  } catch (error) {
    if (opening.isCurrent()) opening.app.notice(messageOf(error));
    await opening.reopen();
    return false;
  }
}

const adult = html`<label><input type="checkbox" name="adult" required><span>Мне исполнилось 18 лет</span></label>`;

const protectionChoice = (canReturn: boolean): Markup => html`<h2>Защита раздела</h2>
  <form id="datingSetup" class="card" data-draft>
    ${pinField("pin", "PIN из четырёх цифр")}
    ${pinField("repeat", "Повторите PIN")}
    ${adult}
    <p class="hint">Код закрывает весь раздел знакомств. Для восстановления нужен подтверждённый телефон.</p>
    <p class="form-error" role="alert"></p>
    <button type="submit">Использовать с PIN</button></form>
  <form id="datingWithoutPin" class="card" data-draft>
    ${adult}
    <p class="hint">Можно пользоваться разделом без дополнительного кода. Позже PIN можно включить.</p>
    <p class="form-error" role="alert"></p>
    <button class="secondary" type="submit">Использовать без PIN</button></form>
  ${canReturn && backButton("datingReturn", "Вернуться к анкете")}`;

export function showPinChoice(opening: DatingOpening, { canReturn = false } = {}): void {
  const { drafts, owner, formRun } = opening;
  opening.recoveryActive = false;
  const view = opening.show(protectionChoice(canReturn), {
    // a new PIN may hold although its answer was lost: then the section opens anew
    datingReturn: () => opening.enter("").catch(() => opening.reopen()),
  });
  if (!view.isCurrent()) return;

  formRun("#datingSetup", async ({ pin: typed, repeat }) => {
    if (typed !== repeat) throw new Error("Коды не совпадают");
    needServer(opening);
    const pin = String(typed);
    // entering closes the draft of the device with the new PIN
    await drafts.commitProtectionWithoutRead(owner, () => opening.request({ action: "setup", pin, adult: true }));
    opening.protectedMode = true;
    if (view.isCurrent() && !document.hidden) await opening.enter(pin);
    else opening.showUnlock();
  });

  formRun("#datingWithoutPin", async () => {
    needServer(opening);
    await opening.request({ action: "without-pin", adult: true });
    opening.protectedMode = false;
    await opening.enter("");
  });
}

export async function addPin(opening: DatingOpening): Promise<void> {
  needServer(opening);
  await opening.copy.saveCurrent();
  needServer(opening);
  showPinChoice(opening, { canReturn: true });
}

export async function disablePin(opening: DatingOpening): Promise<void> {
  const { copy, drafts, owner, pin } = opening;
  const view = opening.takeView();
  const isAgreed = await ask({
    title: "Отключить PIN для всего раздела знакомств?",
    text: "Анкета останется и будет открываться без кода.",
    yes: "Отключить PIN",
    isCurrent: view.isCurrent,
  });
  if (!isAgreed) return;
  const text = "Нет подтверждения, что PIN знакомств отключён.";
  await opening.tellWhenLeft(text, async () => {
    await copy.saveCurrent();
    needServer(opening);
    await copy.flush();
  });
  const commit = () => opening.request({ action: "disable-pin", pin });
  const isChanged = await changeOnServer(opening, text, () =>
    opening.localError
      ? drafts.commitProtectionWithoutRead(owner, commit)
      : drafts.changeProtection(owner, pin, null, commit),
  );
  if (!isChanged) return;
  opening.protectedMode = false;
  opening.pin = "";
  await opening.enter("");
}
