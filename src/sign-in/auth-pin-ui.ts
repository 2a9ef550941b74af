/*
 * Two separate pieces of interface live here. One puts a PIN form in place of the contact
 * confirmation during a sign-in and settles a promise with the outcome; the other inserts a
 * settings section that switches the PIN on, changes it or switches it off. The sign-in step
 * leaves sending and waiting to a PIN entry object and only mirrors the state it reports. The
 * settings read the server's state before they draw anything, and send each change through a
 * single save function. Both clear their PIN fields once a request has used them.
 */
import { clearFieldError, FieldError, showFieldError } from "../forms/field-error";
import { unheard } from "../kit/faults";
import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import type { AuthCall } from "./auth-request";
import { createDemoPinEntry } from "./demo-pin-entry";

/**
 * The optional PIN of an account: its step during the sign-in, and its settings. The PIN never leaves the memory of
 * the page, except in requests.
 */

const isPin = (text: string) => /^[0-9]{4}$/.test(text);

/**
 * The browser enforces these limits in the sign-in form only. The settings form is marked
 * novalidate, so there the script checks the digits itself.
 */
const pinInput = (name: string, autocomplete: "current-password" | "new-password"): Markup =>
  html`<input type="password" name="${name}" inputmode="numeric" pattern="[0-9]{4}" minlength="4" maxlength="4" autocomplete="${autocomplete}" required>`;

const pinStep = (): Markup => html`<form class="pin-step" method="post" action="/demo/js-required">
  <h2>Двухэтапная проверка</h2>
  <p class="hint">Контакт подтверждён. Введите PIN, который вы включили для этого аккаунта.</p>
  <label>Ваш PIN · 4 цифры${pinInput("pin", "current-password")}</label>
  <p class="auth-status" role="status"></p>
  <button type="submit">Войти</button>
  <button class="secondary" type="button">Назад к подтверждению контакта</button></form>`;

export interface LoginPinOptions {
  ticket: string;
  call: AuthCall;
  /** The confirmation form. It is hidden during the PIN step, which is inserted after it. */
  verify: HTMLElement;
  error: HTMLElement;
  status: HTMLElement;
  onBack: () => void;
}

/** Returns the server's reply to the correct PIN, or null when the user went back or left the page. */
export async function requestLoginPin({
  ticket,
  call,
  verify,
  error,
  status,
  onBack,
}: LoginPinOptions): Promise<unknown> {
  const form = elementOf(pinStep()) as HTMLFormElement;
  const part = partsOf(form);
  const pin = part<HTMLInputElement>("input");
  const line = part('[role="status"]');
  const submit = part<HTMLButtonElement>('[type="submit"]');
  const back = part<HTMLButtonElement>(".secondary");
  const life = createLifetime();
  // Keeps the latest reply that passed through the entry, so that completion can hand it to the
  // caller.
  let accepted: unknown = null;

  return new Promise((resolve, reject) => {
    // Ends the step once; whichever of completion, Back or leaving the page comes first decides
    // the result. A reply that arrives after the user went back finds the lifetime ended and
    // changes nothing.
    function close(result: unknown): void {
      if (life.ended) return;
      life.end();
      pin.value = "";
      form.remove();
      resolve(result);
    }

    const entry = createDemoPinEntry({
      async call(action, data) {
        accepted = await call(action, data);
        return accepted;
      },
      onComplete: async () => close(accepted),
      // A running request locks everything, while a wait still allows going back: with pending
      // false and 30 seconds left, the field and the submit button are disabled but Back works.
      onState({ pending, seconds, message }) {
        submit.disabled = pending || seconds > 0;
        pin.disabled = submit.disabled;
        back.disabled = pending;
        // otherwise a screen reader would announce every second
        line.ariaLive = seconds > 0 ? "off" : "polite";
        // Assigning equal text would still replace the text node, which a screen reader may
        // announce again.
        if (line.textContent !== message) line.textContent = message;
      },
    });
    life.own(entry.dispose);
    // The form isn't in the page yet, so a failure here leaves the confirmation form visible and
    // only the lifetime has to be ended.
    try {
      entry.begin({ pinRequired: true, pinTicket: ticket });
    } catch (failure) {
      life.end();
      return reject(failure);
    }

    form.onsubmit = async (event) => {
      event.preventDefault();
      const text = pin.value;
      // The digits are taken out of the field before the request starts, so they don't stay there
      // while it runs.
      pin.value = "";
      await entry.submit(text);
      // By now the form may be gone, or a wait may have disabled the field, and then there is
      // nothing to focus.
      if (!life.ended && !pin.disabled) pin.focus();
    };
    // Although the promise is resolved first, code awaiting it resumes only after onBack has
    // returned, because continuations run as microtasks.
    function leave(): void {
      close(null);
      onBack();
    }
    back.onclick = () => {
      // The entry can refuse the reset, and then the step stays open.
      if (entry.reset()) leave();
    };
    // Back may revive the page, which must then show a form again
    life.listen(window, "pagehide", leave);
    life.listen(window, "focus", entry.refresh);
    life.listen(window, "pageshow", entry.refresh);
    status.textContent = "";
    error.textContent = "";
    verify.hidden = true;
    verify.after(form);
    // Focus works only on an element in the document, so this must follow the insertion.
    pin.focus();
  });
}

const settings = (): Markup => html`<section class="pin-settings" data-pin-settings="true"><h2>Добровольный PIN</h2>
  <p class="hint">Дополнительные четыре цифры после подтверждения телефона или почты при новом входе. Сохранённые сеансы продолжают работать. Запомните PIN: сброс по SMS не отключает эту защиту.</p>
  <form method="post" action="/demo/js-required" novalidate>
    <label>Текущий PIN${pinInput("current", "current-password")}</label>
    <label>Новый PIN · 4 цифры${pinInput("fresh", "new-password")}</label>
    <label>Повторите новый PIN${pinInput("repeated", "new-password")}</label>
    <button type="submit"></button>
    <button class="secondary" type="button">Отключить PIN</button></form>
  <a href="/"></a></section>`;

export interface PinSettingsOptions {
  before: HTMLElement;
  call: AuthCall;
  error: HTMLElement;
  /** For an offer, which ends with its success. Without it the PIN can be changed again at once. */
  onSaved?: () => void;
}

/** Fails when the first read fails. */
export async function mountPinSettings({ before, call, error, onSaved }: PinSettingsOptions): Promise<HTMLElement> {
  const reply = await call("pin");
  // Goes back to the server with each change, and lets a later read be ignored if it is about
  // another account.
  const account = isRecord(reply) ? reply.account : undefined;
  let isEnabled = isRecord(reply) && reply.enabled === true;
  let isSaving = false;

  const section = elementOf(settings());
  const part = partsOf(section);
  const form = part<HTMLFormElement>("form");
  const current = part<HTMLInputElement>('[name="current"]');
  const fresh = part<HTMLInputElement>('[name="fresh"]');
  const repeated = part<HTMLInputElement>('[name="repeated"]');
  const submit = part<HTMLButtonElement>('[type="submit"]');
  const remove = part<HTMLButtonElement>(".secondary");

  // Also runs before the section is inserted, because the submit button and the link have no text
  // in the markup. The hint isn't touched, so the longer introduction stays until the state is
  // shown after a change.
  function drawSettings(): void {
    current.required = isEnabled;
    // The parent of the field is its label, so the caption disappears together with the input.
    for (const element of [current.parentElement, remove]) element?.toggleAttribute("hidden", !isEnabled);
    submit.textContent = isEnabled ? "Изменить PIN" : "Включить PIN";
    part("a").textContent = isEnabled ? "Продолжить в QUILBA" : "Продолжить без PIN";
  }

  function showState(): void {
    drawSettings();
    part(".hint").textContent = isEnabled
      ? "PIN включён. При новом входе потребуется подтверждение контакта и ваш PIN."
      : "PIN отключён. Вход подтверждается телефоном или почтой.";
  }

  function showSaved(): void {
    showState();
    clearFieldError(form);
    // A paragraph takes focus from a script only with a tabindex. Moving there leads a screen
    // reader to the new state, and focus isn't lost with the form.
    const line = part(".hint");
    line.tabIndex = -1;
    line.focus();
    if (!onSaved) return;
    // below the question of the offer an empty form would look like a failure
    form.remove();
    part("a").className = "primary";
    onSaved();
  }

  /** The answer to a change may have been lost, or another window has changed the PIN: the form must ask for the right one. */
  async function followState(): Promise<void> {
    const now = await call("pin");
    // If the PIN was off and the answer to switching it on got lost, the read says enabled, and
    // the form starts asking for the current PIN.
    if (!isRecord(now) || now.account !== account || now.enabled === isEnabled) return;
    isEnabled = now.enabled === true;
    showState();
  }

  // Switching off needs only the current PIN. For a new one, "1234" repeated as "1243" marks the
  // repetition, while "12" marks the new PIN itself.
  function missing(newPin: string | null): FieldError | null {
    if (isEnabled && !isPin(current.value)) return new FieldError("Введите текущий PIN", current);
    if (newPin === null || (isPin(newPin) && newPin === repeated.value)) return null;
    const wrong = isPin(newPin) ? repeated : fresh;
    return new FieldError("Введите новый PIN из четырёх цифр и повторите его", wrong);
  }

  /** Null switches the PIN off. */
  async function savePin(newPin: string | null): Promise<void> {
    // Nothing is awaited between this check and setting the flag, so two quick calls can't both
    // send a change.
    if (isSaving) return;
    error.textContent = "";
    const refusal = missing(newPin);
    if (refusal) return showFieldError(refusal, form);
    isSaving = true;
    submit.disabled = true;
    remove.disabled = true;
    try {
      const saved = await call("pin", { account, currentPin: isEnabled ? current.value : "", newPin });
      // The server's reply decides the new state, not the value that was sent.
      isEnabled = isRecord(saved) && saved.enabled === true;
      showSaved();
    } catch (failure) {
      error.textContent = messageOf(failure);
      // Awaited while the buttons are still disabled, so the next attempt starts from the state
      // just read. If this read fails too, the first error stays on display.
      await followState().catch(unheard);
    }
    // Reached after success and failure alike. A refusal by the local check returns earlier and
    // keeps the input for correction.
    for (const field of [current, fresh, repeated]) field.value = "";
    isSaving = false;
    submit.disabled = false;
    remove.disabled = false;
  }

  form.onsubmit = (event) => {
    event.preventDefault();
    void savePin(fresh.value);
  };
  remove.onclick = () => savePin(null);
  drawSettings();
  before.before(section);
  return section;
}
