import { orElse, unheard } from "../kit/faults";
import { html, type Markup } from "../kit/html";
import type { DatingOpening } from "./dating-opening";
import { pinField } from "./dating-parts";
import { showPinReset } from "./dating-pin-reset";

/** Stands there hidden with a connection: whoever saves or types the PIN may find out that there is none. */
export const reconnectButton = ({ offlineMode }: DatingOpening): Markup =>
  html`<button id="datingReconnect" class="text-button" data-icon="refresh" type="button"${!offlineMode && html` hidden`}>Проверить соединение</button>`;

/** The check has all the time of a request; until the server answers, the screen stays as it is. */
export async function reconnect(opening: DatingOpening): Promise<void> {
  const { copy } = opening;
  const text = copy.readForm();
  const isKept = text ? await copy.store(text).then(() => true, orElse(false)) : !opening.localError;
  await opening.request({ action: "status" });
  // a device that keeps nothing must not keep anybody offline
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
  opening.show(content, {
    datingForgotten: () => showPinReset(opening),
    datingReconnect: () => reconnect(opening),
  });
  const field = opening.app.main.querySelector<HTMLInputElement>("#datingUnlock [name=pin]");
  if (!field) return;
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

/** Nothing is readable any more without the PIN. What was typed is kept on the device and comes back behind it. */
export function lock(opening: DatingOpening): void {
  const { app, copy, localChanged } = opening;
  if (!opening.isCurrent()) return;
  const text = copy.readForm();
  if (text) copy.persist(text).catch(unheard);
  // where a PIN is just being chosen, nothing is to be hidden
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
