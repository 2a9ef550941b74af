/*
 * Appends a section with an address form and a code form to the page, and settles its promise once
 * the address is confirmed or the offer is skipped. Submitting either form goes through `run`,
 * which lets one request through at a time and hands a failure to that form's countdown first.
 * Both countdowns are looked up by the address in the field, so editing it drops the sent code and
 * refreshes them. `drawControls` derives what is enabled from the busy flag, the waits, the
 * consents and the code's expiry, and must follow a change to them.
 */
import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { browserAuthRetryStorage, createAuthRetryCountdown } from "./auth-retry-countdown";
import { consentRecord } from "./consent-record";
import {
  type ConfirmedEmail,
  createReserveEmailLink,
  type ReserveEmailLinkOptions,
} from "./reserve-email-confirmation";
import { createVerifiedAuthWait } from "./verified-auth-wait";

export { createReserveEmailLink, normalizeReserveEmail, type ReserveEmailLink } from "./reserve-email-confirmation";

/**
 * `offerReserveEmail` finds the controls by these names, so change both together. The 8 digits of
 * the code field are only a start: `requestCode` sets the length that came with the sent code.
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
    <label>Код резервной почты<input name="code" inputmode="numeric" autocomplete="one-time-code" pattern="[0-9]{8}" maxlength="8" required></label>
    <p class="hint" data-expiry></p>
    <button type="submit">Подтвердить почту</button>
  </form>
  <p class="auth-status" role="status"></p>
  <button type="button" class="secondary" name="skip">Продолжить без резервной почты</button>
</section>`;

const waitText = "Повторный код можно запросить через ";
/**
 * Beginnings of the texts that belong to the code countdown. After a wait the status line is
 * emptied only if it starts with one of them.
 */
const pauseTexts = ["Слишком много неверных попыток", "Проверьте оставшееся время", "Серверная пауза"];

/** Offers a reserve address right after a new account was made. Ends with a confirmed one or without; never fails. */
export function offerReserveEmail(
  options: Omit<ReserveEmailLinkOptions, "now">,
): Promise<ConfirmedEmail | { skipped: true }> {
  const { call } = options;
  const section = elementOf(offer());
  const part = <Kind extends Element>(selector: string) => section.querySelector(selector) as Kind;
  const address = part<HTMLFormElement>('[name="address"]');
  const email = part<HTMLInputElement>('[name="email"]');
  const boxes = [part<HTMLInputElement>('[name="terms"]'), part<HTMLInputElement>('[name="personalData"]')] as const;
  const send = part<HTMLButtonElement>('[name="address"] [type="submit"]');
  const confirmation = part<HTMLFormElement>('[name="confirmation"]');
  const code = part<HTMLInputElement>('[name="code"]');
  const confirm = part<HTMLButtonElement>('[name="confirmation"] [type="submit"]');
  const expiry = part<HTMLElement>("[data-expiry]");
  const status = part<HTMLElement>('[role="status"]');
  const skip = part<HTMLButtonElement>('[name="skip"]');
  (document.querySelector("main") ?? document.body).append(section);

  const life = createLifetime();
  const link = createReserveEmailLink(options);
  const storage = browserAuthRetryStorage();
  const key = () => email.value.trim().toLowerCase();
  const hasConsents = () => boxes.every((box) => box.checked);
  // Uses both countdowns ahead of their declaration, so it must not be called before the two
  // constants below are set.
  const isPaused = () => requestWait.remaining(key()) > 0 || codeWait.remaining(key()) > 0;
  let isBusy = false;

  function say(text: string): void {
    if (status.textContent !== text) status.textContent = text;
  }

  const requestWait = createAuthRetryCountdown({
    storage,
    storageKey: "quilba-reserve-request-wait-v1",
    onTick(seconds) {
      if (seconds > 0) say(`${waitText}${seconds} секунд.`);
      else if (status.textContent.startsWith(waitText)) say("Можно запросить код снова.");
      drawControls();
    },
  });
  const codeWait = createVerifiedAuthWait({
    storage,
    storageKey: "quilba-reserve-verification-wait-v1",
    statusTarget: status,
    getContext() {
      const { email: asked, challenge } = link.pauseContext();
      // A challenge belongs to the address it was requested for. With another one in the field,
      // none is passed on.
      return { key: key(), challenge: asked === key() ? challenge : null };
    },
    readStatus: (body) => call("pause-status", body),
    onTick(_, { message }) {
      if (message) say(message);
      else if (pauseTexts.some((text) => status.textContent.startsWith(text))) say("");
      drawControls();
    },
  });

  function drawControls(): void {
    // Withdrawn consents lock both forms, not just the sending.
    const isBlocked = isBusy || isPaused() || !hasConsents();
    send.disabled = isBlocked;
    confirm.disabled = isBlocked || link.state().expired;
    // Read-only instead of disabled, so that the field can keep the focus while a request runs.
    email.readOnly = isBusy;
    for (const control of [...boxes, skip]) control.disabled = isBusy;
  }

  function refreshWaits(): void {
    // A hidden page can wait: `visibilitychange` calls this again when it is shown.
    if (document.hidden) return;
    requestWait.refresh(key());
    codeWait.refresh(key());
  }

  /** What was sent belongs to the address and the consents as they were. */
  function dropCode(): void {
    link.cancel();
    confirmation.hidden = true;
    code.value = "";
  }

  async function run(work: () => Promise<void>, takeRefusal: (key: string, error: unknown) => boolean): Promise<void> {
    if (isBusy || isPaused()) return;
    isBusy = true;
    drawControls();
    try {
      await work();
    } catch (error) {
      // The countdown of the form sees the error first. Only where it returns false is the error
      // shown as a plain message.
      if (!takeRefusal(key(), error)) say(messageOf(error));
    }
    isBusy = false;
    // After a confirmation `end` has already closed the section, so there is nothing left to draw.
    if (!life.ended) drawControls();
  }

  async function requestCode(): Promise<void> {
    if (!hasConsents()) return say("Для отправки кода подтвердите оба документа.");
    // Hidden before the request, so that after a failure no field is left for the former code.
    confirmation.hidden = true;
    code.value = "";
    const sent = await link.request(email.value, { consents: consentRecord(boxes[0].checked, boxes[1].checked) });
    // Setting the value by script fires no `input` event, so the new code isn't dropped. This must
    // precede the refresh, which looks up the wait by the address in the field.
    email.value = sent.email;
    codeWait.refresh(key());
    confirmation.hidden = false;
    // Must come after the form is shown, because `tick` returns at once while it is hidden.
    tick();
    say("Код отправлен. Резервная почта ещё не подтверждена.");
    code.maxLength = sent.codeLength;
    // A length of 6 gives the pattern [0-9]{6}, so the browser refuses a code of 5 digits.
    code.pattern = `[0-9]{${sent.codeLength}}`;
    code.focus();
  }

  /** In a line of its own, so that an error stays readable. */
  function tick(): void {
    if (confirmation.hidden) return;
    const { expired, seconds } = link.state();
    expiry.textContent = expired ? "Код истёк. Запросите новый." : `Код действует ещё ${seconds} сек.`;
    drawControls();
  }

  return new Promise((resolve) => {
    function end(result: ConfirmedEmail | { skipped: true }): void {
      if (life.ended) return;
      life.end();
      resolve(result);
    }
    life.own(() => section.remove());
    life.own(codeWait.dispose);
    life.own(requestWait.dispose);
    life.own(link.cancel);
    const ticker = setInterval(tick, 1000);
    life.own(() => clearInterval(ticker));
    life.listen(window, "focus", refreshWaits);
    life.listen(document, "visibilitychange", refreshWaits);

    address.onsubmit = (event) => {
      event.preventDefault();
      run(requestCode, requestWait.block);
    };
    confirmation.onsubmit = (event) => {
      event.preventDefault();
      run(async () => {
        // If this fails, `end` isn't reached: the error goes to `codeWait.block` by way of `run`,
        // and the offer stays open.
        const confirmed = await link.verify(code.value);
        say("Резервная почта подтверждена.");
        end(confirmed);
      }, codeWait.block);
    };
    email.oninput = () => {
      if (isBusy) return;
      dropCode();
      refreshWaits();
    };
    for (const box of boxes)
      box.onchange = () => {
        if (isBusy) return;
        dropCode();
        say(
          hasConsents()
            ? "Можно запросить новый код на резервную почту."
            : "Для отправки кода подтвердите оба документа.",
        );
        refreshWaits();
        // The consents count in `drawControls` even when no wait is running, so the buttons are
        // updated here directly.
        drawControls();
      };
    skip.onclick = () => end({ skipped: true });
    drawControls();
    email.focus();
  });
}
