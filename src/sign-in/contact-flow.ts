/*
 * Leads a contact from the request for a code to an open account, or adds it to the present one.
 * `requestCode` opens the confirmation; `confirm` sends the code or asks about the call, then
 * hands the reply to `passSteps` for an account choice and a PIN, and to `enter` for the end. The
 * two forms and the waits after refusals know each other only through callbacks set up here.
 * `bind` attaches the handlers, so nothing reacts to a submit before it has run.
 */
import { FieldError, showFieldError } from "../forms/field-error";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { requestLoginPin } from "./auth-pin-ui";
import type { AuthCall } from "./auth-request";
import type { AuthRetryStorage } from "./auth-retry-storage";
import { type AuthVerifyResult, notConfirmed, readVerifyResult } from "./auth-verify-result";
import { createConfirmationForm } from "./confirmation-form";
import { createContactForm } from "./contact-form";
import { part, report, say } from "./login-view";
import { createLoginWaits } from "./login-waits";
import { requestPhoneAccountChoice } from "./phone-account-choice-ui";
import { rememberAccount } from "./recent-contacts";
import { offerReserveEmail } from "./reserve-email-link";

export interface ContactFlowOptions {
  call: AuthCall;
  /** Reads the account of the current cookie. */
  readOwner: () => Promise<string>;
  storage: AuthRetryStorage;
  leavePage: (address: string) => void;
  /** Called when a contact was added to the account. */
  onLinked?: () => void;
}

/** The tabs and the earlier contacts; both change the form. */
const choices = () => document.querySelectorAll<HTMLButtonElement>("button[data-auth-mode], button[data-choose]");

/** Confirms a contact, and leads through the further steps that the account needs. */
export function createContactFlow({ call, readOwner, storage, leavePage, onLinked }: ContactFlowOptions) {
  // True while a confirmation waits for the server, an account choice or a PIN. It keeps out a
  // second one, and the `back` button does nothing meanwhile.
  let isConfirming = false;

  // The callbacks here and in `confirmation` use `waits`, which is declared further down. They
  // must not run before that line is reached, because reading a `const` too early throws.
  const form = createContactForm({
    isPaused: (key) => waits.isPaused(key),
    onContact: () => waits.follow(),
  });
  const confirmation = createConfirmationForm({ isBlocked: () => isConfirming || waits.pausesCode(form.key()) });
  const waits = createLoginWaits({
    call,
    storage,
    line: part("error"),
    getContext: () => ({ key: form.key(), challenge: confirmation.challenge }),
    onChange() {
      form.update();
      confirmation.update();
    },
  });

  function disableChoices(isDisabled: boolean): void {
    for (const button of choices()) button.disabled = isDisabled;
  }

  function back(): void {
    confirmation.close();
    say("error", "");
    form.focusChannel();
    say(
      "status",
      "Выберите другой способ выше. Введённый номер сохранён. Новый запрос доступен не чаще раза в минуту.",
    );
  }

  async function requestCode(): Promise<void> {
    if (!form.canSend()) return;
    // Kept before the request, so that a refusal counts for the contact it was meant for, even if
    // the form shows another one by then.
    const key = form.key();
    say("error", "");
    disableChoices(true);
    try {
      const fields = form.read();
      form.setPending(true);
      say("status", "Запрашиваем подтверждение…");
      // The channel comes from the fields that were sent, so the confirmation fits the request and
      // not a later choice.
      confirmation.begin(await call("request", fields), fields.channel);
      waits.follow();
    } catch (error) {
      say("status", "");
      // Other errors go to the waits first. Only one that they don't take over is shown as text.
      if (error instanceof FieldError) showFieldError(error, part<HTMLFormElement>("start"));
      else if (!waits.takeRequestRefusal(key, error)) report(messageOf(error));
    }
    disableChoices(false);
    form.setPending(false);
  }

  function recover(): void {
    disableChoices(false); // `click` does nothing on a disabled tab
    document.querySelector<HTMLButtonElement>('button[data-auth-mode="recover"]')?.click();
    // `click()` runs the tab's handlers before it returns, so the email channel is chosen after
    // them and isn't overwritten.
    form.choose("email");
    form.focusContact();
    say("status", "Введите ранее подтверждённую резервную почту.");
  }

  /** Lets the user choose the account and enter its PIN. Null when the user went back. */
  async function passSteps(confirmed: AuthVerifyResult): Promise<AuthVerifyResult | null> {
    let result = confirmed;
    if (result.accountChoiceRequired) {
      // The code has done its work. The further steps go on with tickets from the reply, not with
      // the challenge.
      confirmation.drop();
      say("status", "");
      const choice = await requestPhoneAccountChoice({ result, call });
      if (!choice || choice.recover) {
        // Has to come before `recover`, which then sets its own status text and focus in place of
        // those from `back`.
        back();
        if (choice) recover();
        return null;
      }
      result = choice;
    }
    // After a choice this tests the reply to the choice, not the first one, so a chosen account
    // can still ask for its PIN.
    if (!result.pinRequired) return result;
    confirmation.drop();
    const lines = { verify: part("verify"), error: part("error"), status: part("status") };
    const reply = await requestLoginPin({ ticket: result.pinTicket, call, ...lines, onBack: back });
    // Null only tells `confirm` to stop; the way back is left to `onBack`. Any other reply is read
    // strictly, so one without `ok: true` is refused in `enter`.
    return reply === null ? null : readVerifyResult(reply);
  }

  /** Tells that the account has one more way in. */
  function showLinked(): void {
    // Read before `choose` gets an empty contact, because the text below still names the confirmed
    // one.
    const { channel, contact } = form;
    confirmation.close();
    form.choose(channel, "");
    const status = part("status");
    say("status", `Готово: теперь ${contact} открывает этот аккаунт.`);
    // Lets a plain element take the focus from code, without adding it to the Tab order.
    status.tabIndex = -1;
    status.focus();
    onLinked?.();
  }

  async function enter({ ok, newAccount, warning, warningAfterReserve }: AuthVerifyResult): Promise<void> {
    let left = warning;
    // Caught in `confirm`, which shows the text. Nothing has been dropped or remembered by `enter`
    // at this point.
    if (!ok) throw new Error(notConfirmed);
    confirmation.drop();
    if (form.purpose === "link") return showLinked();
    rememberAccount(form.channel, form.contact);
    if (newAccount) {
      part("verify").hidden = true;
      say("status", "");
      const reserve = await offerReserveEmail({ call, readOwner, primaryContact: form.contact });
      // The first warning may be settled by the reserve address. If the server sends an empty
      // second text, nothing is left and the page goes on at once; if it sends none,
      // `readVerifyResult` has put the first text here.
      if ("confirmed" in reserve) left = warningAfterReserve;
    }
    const goOn = () => leavePage(part("start").dataset.authMode === "register" ? "/account?pin-offer=1" : "/");
    // With a text left, the page waits for the button, since leaving at once would take the text
    // away unread.
    if (!left) return goOn();
    const button = elementOf(html`<button class="primary" type="button">Продолжить вход</button>`);
    button.onclick = goOn;
    part("verify").hidden = true;
    // the account is open, so nothing is left to choose
    part("authTabs").hidden = true;
    part("status").replaceChildren(left, button);
    button.focus();
  }

  async function confirm(): Promise<void> {
    const key = form.key();
    // Tested again here because the button changes only in `update`, so it may still be enabled
    // when the time has just run out.
    if (isConfirming || waits.pausesCode(key) || confirmation.isExpired()) return;
    isConfirming = true;
    disableChoices(true);
    say("error", "");
    confirmation.update();
    try {
      const { challenge, code } = confirmation;
      const action = form.channel === "callcheck" ? "call-status" : "verify";
      const reply = readVerifyResult(await call(action, { challenge, code }));
      // The challenge is kept, so the same request can be checked again once the user has called.
      if (reply.pending) {
        report("Звонок пока не получен. Позвоните с введённого номера и нажмите проверку ещё раз.");
      } else {
        const result = await passSteps(reply);
        if (result) await enter(result);
      }
    } catch (error) {
      if (!waits.takeCodeRefusal(key, error)) report(messageOf(error));
    }
    // Reset before `update`, which reads it through `isBlocked`; in the other order the button
    // would stay disabled. The `catch` above lets failed attempts get here too.
    isConfirming = false;
    disableChoices(false);
    confirmation.update();
  }

  return {
    form,
    closeConfirmation: confirmation.close,
    bind(): void {
      const actions = { start: requestCode, verify: confirm };
      for (const [id, action] of Object.entries(actions))
        part(id).addEventListener("submit", (event) => {
          // Otherwise the browser would send the form itself and load a new page, which ends the
          // flow.
          event.preventDefault();
          action();
        });
      part("back").onclick = () => {
        if (!isConfirming) back();
      };
      waits.follow();
    },
  };
}

export type ContactFlow = ReturnType<typeof createContactFlow>;
