/*
 * Shows a dialog for a confirmed phone number that already has an account, and turns the user's
 * decision into one result. The ticket from the verification reply goes into each request. The
 * buttons and Escape start their work through `runAction`, which locks the controls and reports a
 * failure in the dialog, while `settle` removes the dialog and resolves the promise once. Going
 * back and recovering by the reserve address first cancel the ticket on the server.
 */
import { openDialog } from "../kit/dialogs";
import { html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { consentRecord } from "../model/consent-record";
import type { AuthCall } from "./auth-request";
import { type AuthVerifyResult, readVerifyResult } from "./auth-verify-result";

/**
 * When `recover` is true, the other fields come from reading an empty reply, so `ok` is false and
 * nobody is signed in yet.
 */
export interface AccountChoice extends AuthVerifyResult {
  /** The user wants to recover the account through the reserve address. */
  recover: boolean;
}

/**
 * The PIN flag changes the hint and the label of the first button. The form stays hidden until a
 * new account is chosen. Its three checkboxes are later read by position, so their order here
 * matters.
 */
const choiceDialog = (
  withPin: boolean,
): Markup => html`<dialog id="modal" class="account-choice" aria-label="Выбор аккаунта"><div id="modalBody">
  <div class="modal-head"><h2>Номер подтверждён</h2></div>
  <p>Выберите, как продолжить. Подтверждение номера само по себе не открывает прежнюю переписку.</p>
  <p class="hint">${
    withPin
      ? "Для прежнего аккаунта потребуется личный PIN."
      : "Для прежнего аккаунта используйте доверенное устройство или ранее подтверждённую резервную почту."
  }</p>
  <button type="button" name="existing">${withPin ? "Войти в прежний аккаунт" : "Восстановить по резервной почте"}</button>
  <button type="button" name="new">Создать новый чистый аккаунт</button>
  <form hidden>
    <p class="hint">Будет создан отдельный аккаунт без старой переписки. Данные прежнего аккаунта не переносятся и этим действием не удаляются.</p>
    <label><input type="checkbox" name="confirm" required><span>Подтверждаю создание нового чистого аккаунта</span></label>
    <label><input type="checkbox" name="terms" required><span>Принимаю условия использования · <a href="/legal.html" target="_blank" rel="noopener">Прочитать условия</a></span></label>
    <label><input type="checkbox" name="personalData" required><span>Даю согласие на обработку персональных данных · <a href="/legal.html" target="_blank" rel="noopener">Прочитать согласие</a></span></label>
    <button type="submit" disabled>Подтвердить новый аккаунт</button>
  </form>
  <p class="auth-status" role="status"></p>
  <button type="button" name="back">Назад</button>
</div></dialog>`;

/**
 * Lets the user choose what to open with a phone number that already has an account. Returns the server's reply to
 * that choice, or null when the user went back. The ticket is used only in these requests.
 */
export async function requestPhoneAccountChoice({
  result,
  call,
}: {
  result: AuthVerifyResult;
  call: AuthCall;
}): Promise<AccountChoice | null> {
  const { choiceTicket, existingWithPin } = result;
  // Rejects before a dialog is opened, so nothing has to be cleaned up.
  if (!result.accountChoiceRequired || !choiceTicket) throw new Error("Подтвердите номер заново.");
  const dialog = openDialog(choiceDialog(existingWithPin));
  const part = partsOf(dialog);
  const existing = part<HTMLButtonElement>('[name="existing"]');
  const fresh = part<HTMLButtonElement>('[name="new"]');
  const form = part<HTMLFormElement>("form");
  const submit = part<HTMLButtonElement>('[type="submit"]');
  const status = part('[role="status"]');
  // In document order: confirmation, terms, personal data. The submit handler relies on this
  // order.
  const boxes = [...form.querySelectorAll("input")];
  const life = createLifetime();
  life.own(() => dialog.remove());

  return new Promise((resolve) => {
    function settle(choice: AccountChoice | null): void {
      // The first result wins. A request can still be running when the page is left, and its late
      // answer is dropped here.
      if (life.ended) return;
      life.end();
      resolve(choice);
    }

    let isBusy = false;
    // The loop also touches the submit button, so the stricter rule for that button has to come
    // after it: with two of three boxes checked it stays disabled even when nothing is running.
    function drawControls(): void {
      for (const control of dialog.querySelectorAll<HTMLButtonElement | HTMLInputElement>("button, input"))
        control.disabled = isBusy;
      submit.disabled = isBusy || !boxes.every((box) => box.checked);
    }

    /** Runs one action at a time. The dialog closes when it succeeds and stays open when it fails. */
    async function runAction(action: () => Promise<AccountChoice | null>): Promise<void> {
      // Set and checked without a wait in between, so a second press can't start another request
      // with the same ticket.
      if (isBusy) return;
      isBusy = true;
      drawControls();
      status.textContent = "Проверяем…";
      try {
        settle(await action());
      } catch (error) {
        status.textContent = messageOf(error, "Не удалось продолжить. Повторите попытку.");
      }
      // Reached after a failure too, because the catch above swallows the error; the user can then
      // try again. After a success this redraws a dialog that is already removed.
      isBusy = false;
      drawControls();
    }

    // The reply is read inside the action, so an error from reading it would appear in the status
    // line just like a failed request.
    const chooseAccount = async (fields: Record<string, unknown>): Promise<AccountChoice> => {
      const reply = await call("phone-account-choice", { choiceTicket, ...fields });
      return { ...readVerifyResult(reply), recover: false };
    };
    /** Invalidates the ticket on the server before the dialog closes. */
    const release = () => call("phone-account-choice-cancel", { choiceTicket });
    const goBack = () =>
      runAction(async () => {
        await release();
        return null;
      });

    existing.onclick = () =>
      runAction(async () => {
        // With a PIN, the server answers the choice itself, for example with a PIN ticket.
        // Otherwise the ticket is given up and the caller has to start the recovery.
        if (existingWithPin) return chooseAccount({ action: "existing" });
        await release();
        return { ...readVerifyResult(null), recover: true };
      });
    // Only reveals the form. Nothing is sent until it is submitted, so the user can still go back.
    fresh.onclick = () => {
      existing.hidden = true;
      fresh.hidden = true;
      form.hidden = false;
      boxes[0]?.focus();
    };
    form.onchange = drawControls;
    form.onsubmit = (event) => {
      event.preventDefault();
      // The first box is skipped because it isn't part of the consent record; `confirmNewAccount`
      // stands for it in the request.
      const [, terms, personalData] = boxes.map((box) => box.checked);
      void runAction(() =>
        chooseAccount({
          action: "new",
          confirmNewAccount: true,
          consents: consentRecord(terms === true, personalData === true),
        }),
      );
    };
    part<HTMLButtonElement>('[name="back"]').onclick = goBack;
    dialog.oncancel = (event) => {
      // Keeps the dialog open until the server has answered the cancellation; if that fails, the
      // error is shown in it.
      event.preventDefault();
      void goBack();
    };
    // some browsers close a dialog even when "cancel" was prevented
    dialog.onclose = () => settle(null);
    // Leaving the page settles at once, without a cancel request to wait for.
    life.listen(window, "pagehide", () => settle(null));
  });
}
