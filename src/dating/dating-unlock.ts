import { orElse, unheard } from "../kit/faults";
import { html, type Markup } from "../kit/html";
import type { DatingOpening } from "./dating-opening";
import { pinField } from "./dating-parts";
import { showPinReset } from "./dating-pin-reset";

/**
 * The way out of the offline mode. It is hidden while there is a connection, but always there: the loss of it may show only
 * when somebody saves or types the PIN.
 */
export const reconnectButton = ({ offlineMode }: DatingOpening): Markup =>
  html`<button id="datingReconnect" class="text-button" data-icon="refresh" type="button"${!offlineMode && html` hidden`}>Проверить соединение</button>`;

/** Goes back online. Until the server has answered, the screen stays as it is. */
export async function reconnect(opening: DatingOpening): Promise<void> {
  const { copy } = opening;
  const text = copy.readForm();
  const isKept = text ? await copy.store(text).then(() => true, orElse(false)) : !opening.localError;
  await opening.request({ action: "status" });
  // text that the device couldn't keep comes along: it must not keep anybody offline
  await opening.reopen(isKept ? null : (copy.readForm() ?? opening.draft ?? text));
}

export function showUnlock(opening: DatingOpening): void {
  opening.recoveryActive = false;
  const content = html`<form id="datingUnlock" data-draft>
    ${pinField("pin", "Введите PIN из четырёх цифр")}
    <p class="hint">После 5 неверных попыток — блокировка на 15 минут. Если забыли код, проверьте доступность восстановления ниже.</p>
    <p class="form-error" role="alert"></p>
    <button type="submit">Открыть</button>
    <button id="datingForgotten" class="text-button" type="button">Забыли PIN?</button></form>
    ${reconnectButton(opening)}`;
  const view = opening.show(content, {
    datingForgotten: () => showPinReset(opening),
    datingReconnect: () => reconnect(opening),
  });
  const field = opening.app.main.querySelector<HTMLInputElement>("#datingUnlock [name=pin]");
  // the form may be that of the next opening
  if (!field || !view.isCurrent()) return;
  field.focus();
  opening.formRun("#datingUnlock", async ({ pin }) => {
    try {
      await opening.enter(String(pin));
    } catch (error) {
      field.value = "";
      field.focus();
      throw error;
    }
  });
}

/** Locks the section: nothing can be read without the PIN. The typed text is kept on the device and comes back behind it. */
export function lock(opening: DatingOpening): void {
  const { app, copy, localChanged } = opening;
  if (!opening.isCurrent()) return;
  const text = copy.readForm();
  if (text) copy.persist(text).catch(unheard);
  // the screen on which a PIN is chosen shows nothing private
  if (!opening.protectedMode || app.main.querySelector("#datingSetup")) return;
  if (text && localChanged) opening.draft = text;
  opening.pin = "";
  if (!opening.recoveryActive) {
    showUnlock(opening);
    return;
  }
  const fields = app.main.querySelectorAll<HTMLInputElement>(":is(#datingUnlock, #datingResetConfirm) input");
  for (const field of fields) field.value = "";
}
