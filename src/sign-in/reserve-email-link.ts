/*
 * Builds the section that offers a reserve address and connects its two forms to the linking
 * logic. Submitting the address requests a code and reveals the second form; submitting the code
 * confirms the address and ends the offer, as does the skip button. Both submissions pass through
 * `runRequest`, which locks the controls and passes refusals to the waits, and `drawState` derives
 * the controls and the remaining time from the current state. Ending removes the section, stops
 * the waits and cancels the link.
 */
import { takeCode } from "../forms/code-field";
import { inSeconds } from "../kit/formats";
import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { consentRecord } from "../model/consent-record";
import { browserAuthRetryStorage } from "./auth-retry-storage";
import { authRetryKey } from "./login-choice";
import { writeTimeLeft } from "./login-view";
import { createLoginWaits } from "./login-waits";
import { createOwnCalls } from "./own-calls";
import {
  type ConfirmedEmail,
  createReserveEmailLink,
  type ReserveEmailLinkOptions,
} from "./reserve-email-confirmation";

export { createReserveEmailLink, normalizeReserveEmail, type ReserveEmailLink } from "./reserve-email-confirmation";

/**
 * The code form stays hidden until a code has been sent. Both forms have a submit button, so the
 * buttons are looked up through the form names.
 */
const offer = (): Markup => html`<section class="reserve-offer" aria-label="Резервная почта">
  <h2>Резервная почта · необязательно</h2>
  <p class="hint">Для восстановления в случае потери доступа. Адрес станет способом входа только после подтверждения. Можно продолжить без него.</p>
  <form name="address">
    <label>Резервная почта<input name="email" type="email" autocomplete="email" maxlength="254" required></label>
    <label><input name="terms" type="checkbox" required><span>Принимаю оферту <a href="/terms.html" target="_blank" rel="noopener">Читать оферту</a></span></label>
    <label><input name="personalData" type="checkbox" required><span>Согласен на обработку персональных данных <a href="/personal-data-consent.html" target="_blank" rel="noopener">Читать согласие</a></span></label>
    <button type="submit">Отправить код на резервную почту</button>
  </form>
  <form name="confirmation" hidden>
    <label>Код резервной почты<input name="code" inputmode="numeric" autocomplete="one-time-code" required></label>
    <p class="hint" data-expiry></p>
    <button type="submit">Подтвердить почту</button>
  </form>
  <p class="auth-status" role="status"></p>
  <button type="button" class="secondary" name="skip">Продолжить без резервной почты</button>
</section>`;

/**
 * Offers a reserve address after a registration. It settles with a confirmed address or without one, and never
 * fails.
 */
export function offerReserveEmail(
  options: Omit<ReserveEmailLinkOptions, "now">,
): Promise<ConfirmedEmail | { skipped: true }> {
  const section = elementOf(offer());
  const part = partsOf(section);
  const address = part<HTMLFormElement>('[name="address"]');
  const email = part<HTMLInputElement>('[name="email"]');
  // A fixed pair, terms first and personal data second, because `requestCode` passes them to the
  // consent record by position.
  const boxes = [part<HTMLInputElement>('[name="terms"]'), part<HTMLInputElement>('[name="personalData"]')] as const;
  const send = part<HTMLButtonElement>('[name="address"] [type="submit"]');
  const confirmation = part<HTMLFormElement>('[name="confirmation"]');
  const code = part<HTMLInputElement>('[name="code"]');
  const confirm = part<HTMLButtonElement>('[name="confirmation"] [type="submit"]');
  const expiry = part("[data-expiry]");
  const status = part('[role="status"]');
  const skip = part<HTMLButtonElement>('[name="skip"]');
  (document.querySelector("main") ?? document.body).append(section);

  const life = createLifetime();
  // Wraps the given call so that each request names the account. The link below gets this wrapped
  // version, since `call` comes after the spread options and replaces theirs.
  const { call } = createOwnCalls(options.call, options.readOwner);
  const link = createReserveEmailLink({ ...options, call });
  const key = () => authRetryKey("email", email.value);
  const hasConsents = () => boxes.every((box) => box.checked);
  let isBusy = false;

  function showStatus(text: string): void {
    // Skips equal text, since rewriting a live status line can make a screen reader announce it
    // again.
    if (status.textContent !== text) status.textContent = text;
  }

  const waits = createLoginWaits({
    call,
    storage: browserAuthRetryStorage(),
    name: "reserve",
    line: status,
    getContext() {
      const { email: asked, challenge } = link.pauseContext();
      return { key: key(), challenge: asked === key() ? challenge : null };
    },
    onChange: drawState,
    requestText: (seconds) => `Повторный код можно запросить через ${inSeconds(seconds)}.`,
  });

  function drawState(): void {
    // Asking for the state also brings the code window up to date, so each drawing shows the
    // current number of seconds.
    const { active, expired, seconds } = link.state();
    // a line of its own, so that an error stays readable
    const time = expired ? "Код истёк. Запросите новый." : `Код действует ещё ${seconds} сек.`;
    writeTimeLeft(expiry, active ? time : "", expired);
    // Withdrawn consents block the confirmation too, not just the sending. An expired code blocks
    // only the confirmation, so that a new one can still be requested.
    const isBlocked = isBusy || waits.isPaused(key()) || !hasConsents();
    send.disabled = isBlocked;
    confirm.disabled = isBlocked || expired;
    // Read-only instead of disabled, so the field can keep the focus during a request.
    email.readOnly = isBusy;
    for (const control of [...boxes, skip]) control.disabled = isBusy;
  }

  /** Drops the code after a change of the address or the consents, because it was requested for the old ones. */
  function dropCode(): void {
    // Clears the pending address and the challenge; the lines below make the form match, so that
    // no code can be entered for them.
    link.cancel();
    confirmation.hidden = true;
    code.value = "";
  }

  async function runRequest(
    work: () => Promise<void>,
    takeRefusal: (key: string, error: unknown) => boolean,
  ): Promise<void> {
    if (isBusy || waits.isPaused(key())) return;
    isBusy = true;
    drawState();
    try {
      await work();
    } catch (error) {
      // The field is read-only during the request, so the key still belongs to the address that
      // was used. The message is shown here only when the handler hasn't dealt with the refusal
      // itself.
      if (!takeRefusal(key(), error)) showStatus(messageOf(error));
    }
    isBusy = false;
    // After a successful confirmation the section is already removed and the link cancelled, so
    // there is nothing left to draw.
    if (!life.ended) drawState();
  }

  async function requestCode(): Promise<void> {
    if (!hasConsents()) return showStatus("Для отправки кода подтвердите оба документа.");
    // Hidden before the request, so after a failure no form is left open for a code that may have
    // been dropped.
    confirmation.hidden = true;
    code.value = "";
    const sent = await link.request(email.value, { consents: consentRecord(boxes[0].checked, boxes[1].checked) });
    email.value = sent.email;
    // Has to come after the field is updated, because the context compares the pending address
    // with the key of the field.
    waits.follow();
    confirmation.hidden = false;
    showStatus("Код отправлен. Резервная почта ещё не подтверждена.");
    takeCode(code, sent.codeLength);
    // Works only because the form was revealed above; a hidden field can't take the focus.
    code.focus();
  }

  return new Promise((resolve) => {
    function end(result: ConfirmedEmail | { skipped: true }): void {
      // Only the first result counts, so the clean-up runs once.
      if (life.ended) return;
      life.end();
      resolve(result);
    }
    life.own(() => section.remove());
    life.own(waits.dispose);
    life.own(link.cancel);

    address.onsubmit = (event) => {
      event.preventDefault();
      // `runRequest` catches the errors of its work, so the promise can be left unawaited.
      void runRequest(requestCode, waits.takeRequestRefusal);
    };
    confirmation.onsubmit = (event) => {
      event.preventDefault();
      void runRequest(async () => {
        const confirmed = await link.verify(code.value);
        showStatus("Резервная почта подтверждена.");
        // Ends the offer while `runRequest` is still finishing, which is why that function checks
        // the lifetime before drawing.
        end(confirmed);
      }, waits.takeCodeRefusal);
    };
    // Even one changed character cancels the requested code, and the user has to ask for a new
    // one.
    email.oninput = () => {
      if (isBusy) return;
      dropCode();
      waits.follow();
    };
    for (const box of boxes)
      box.onchange = () => {
        if (isBusy) return;
        dropCode();
        // Also replaces an older message, which may have spoken of a code that was just dropped.
        showStatus(
          hasConsents()
            ? "Можно запросить новый код на резервную почту."
            : "Для отправки кода подтвердите оба документа.",
        );
        waits.follow();
      };
    // Skipping resolves like a success; the promise isn't rejected by a failed request either,
    // since those errors end in the status line.
    skip.onclick = () => end({ skipped: true });
    // The boxes start unchecked, so this first drawing disables both submit buttons.
    drawState();
    email.focus();
  });
}
