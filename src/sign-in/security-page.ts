/*
 * Links a reserve email address to the signed-in account in two steps, each with its own form:
 * request a code, then confirm it. The link object holds the state of the code, while a busy flag
 * and a countdown hold back the buttons of both forms. Both steps run through runRequest, which
 * prevents parallel runs and shows errors, and drawState derives the buttons from the current
 * state. No code can be requested until the account is known; if it can't be read, the page tries
 * again once the service is reachable.
 */
import { takeCode } from "../forms/code-field";
import { inSeconds } from "../kit/formats";
import { readFresh } from "../kit/fresh-read";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, messageOf, statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { consentRecord } from "../model/consent-record";
import { whenReachable } from "../offline/when-reachable";
import { type AuthCall, authRequest } from "./auth-request";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import { part, say } from "./login-view";
import { createOwnCalls } from "./own-calls";
import { mountOwnContacts } from "./own-contacts";
import { createReserveEmailLink } from "./reserve-email-confirmation";

export interface SecurityPageOptions {
  call?: AuthCall;
  fetcher?: Fetcher;
}

/**
 * A class of its own, so that the page can tell a definite answer, which isn't retried, from a
 * failure that may pass.
 */
class SignedOut extends Error {
  constructor() {
    super("Сначала войдите в аккаунт");
  }
}

/** Reads the signed-in account from the server; a copy on the device could be outdated. */
async function readOwner(fetcher?: Fetcher): Promise<string> {
  const account = await readFresh("me", null, { fetcher }).catch((error: unknown) => {
    throw statusOf(error) === 401 ? new SignedOut() : new Error("Подключитесь и подтвердите вход");
  });
  // A reply without a usable id counts as signed out, not as a failed connection.
  if (isRecord(account) && typeof account.id === "string" && account.id) return account.id;
  throw new SignedOut();
}

/** The page for the reserve address of an account. It settles as soon as it is known who is signed in. */
export async function mountSecurityPage(
  life: Lifetime,
  { call = authRequest, fetcher }: SecurityPageOptions = {},
): Promise<void> {
  const address = part<HTMLFormElement>("reserve");
  const email = part<HTMLInputElement>("reserveEmail");
  const terms = part<HTMLInputElement>("terms");
  const personalData = part<HTMLInputElement>("personalData");
  const request = part<HTMLButtonElement>("requestReserve");
  const confirmation = part<HTMLFormElement>("verifyReserve");
  const code = part<HTMLInputElement>("reserveCode");
  const confirm = confirmation.querySelector('[type="submit"]') as HTMLButtonElement;
  const newCode = part<HTMLButtonElement>("newReserveCode");
  const status = part("reserveStatus");
  // Requesting and confirming share this key, so a refusal of either one pauses all three buttons.
  const pauseKey = "reserve";
  const pauseText = "Повторите через ";
  const own = createOwnCalls(call, () => readOwner(fetcher));
  const showContacts = mountOwnContacts(part("otherPages"), own.call);
  let isReady = false;
  let isBusy = false;

  const link = createReserveEmailLink({ call: own.call, readOwner: () => readOwner(fetcher) });
  const countdown = createAuthRetryCountdown({
    onTick(seconds) {
      // The start of the text shows whether the pause is still on display; a message that has
      // replaced it meanwhile is kept.
      if (seconds > 0) showStatus(`${pauseText}${inSeconds(seconds)}.`);
      else if (status.textContent?.startsWith(pauseText)) showStatus("Пауза закончилась. Запросите новый код.");
      drawState();
    },
  });
  const isHeld = () => isBusy || countdown.remaining(pauseKey) > 0;

  function showStatus(text: string, isError = false): void {
    say("reserveStatus", text);
    status.className = isError ? "form-error error" : "";
  }

  function drawState(): void {
    const { active, expired, seconds } = link.state();
    request.disabled = !isReady || isHeld() || !address.matches(":valid");
    // An expired code blocks only the confirmation; the button for a new code stays usable as the
    // way on.
    confirm.disabled = isHeld() || expired;
    newCode.disabled = isHeld();
    // a line of its own, so that an error stays readable
    const time = expired ? "Код истёк. Запросите новый." : `Код действует ещё ${seconds} сек.`;
    say("reserveExpiry", active ? time : "");
  }

  async function runRequest(work: () => Promise<void>): Promise<void> {
    if (isHeld()) return;
    isBusy = true;
    drawState();
    try {
      await work();
    } catch (error) {
      // When the countdown accepts the error, its ticks write the status instead: a pause of 2000
      // ms reads "Повторите через 2 секунды."
      if (!life.ended && !countdown.block(pauseKey, error)) showStatus(messageOf(error), true);
    }
    // Has to come before drawState, which reads it through isHeld and would otherwise leave the
    // buttons disabled.
    isBusy = false;
    if (!life.ended) drawState();
  }

  async function requestCode(): Promise<void> {
    const { codeLength } = await link.request(email.value, {
      consents: consentRecord(terms.checked, personalData.checked),
    });
    code.value = "";
    takeCode(code, codeLength);
    // The forms change places only after a successful request, so a refusal leaves the address
    // there to correct.
    address.hidden = true;
    confirmation.hidden = false;
    showStatus("Код отправлен. Почта ещё не подтверждена.");
    code.focus();
  }

  async function confirmCode(): Promise<void> {
    // A refusal throws here, before the field is cleared, so the typed code stays.
    await link.verify(code.value);
    code.value = "";
    confirmation.hidden = true;
    showStatus("Резервная почта подтверждена и привязана к аккаунту.");
    void showContacts();
  }

  /** Begins again, with another address or another code. */
  function startAnew(): void {
    link.cancel();
    code.value = "";
    confirmation.hidden = true;
    address.hidden = false;
    showStatus("Укажите отдельную резервную почту.");
    drawState();
    email.focus();
  }

  async function checkAccount(): Promise<void> {
    await own.owner();
    // The page may have ended during the wait, and then its elements must not be touched.
    if (life.ended) return;
    isReady = true;
    void showContacts();
    showStatus("Укажите отдельную резервную почту.");
    drawState();
  }

  life.own(link.cancel);
  life.own(countdown.dispose);
  address.oninput = drawState;
  address.onsubmit = (event) => {
    event.preventDefault();
    // Follows the button's state, so drawState alone decides whether a code can be requested.
    if (!request.disabled) void runRequest(requestCode);
  };
  confirmation.onsubmit = (event) => {
    event.preventDefault();
    if (!confirm.disabled) void runRequest(confirmCode);
  };
  newCode.onclick = startAnew;
  // A code expires without any event, so this redraw updates the seconds left and disables the
  // confirmation in time.
  const clock = setInterval(() => {
    if (!confirmation.hidden) drawState();
  }, 1000);
  life.own(() => clearInterval(clock));
  // the countdown doesn't run while the page is hidden
  life.listen(window, "focus", () => countdown.refresh(pauseKey));

  try {
    await checkAccount();
  } catch (error) {
    if (life.ended) return;
    showStatus(messageOf(error), true);
    // checkAccount runs again in full, so a later success enables the form just as a first one
    // would.
    if (!(error instanceof SignedOut)) whenReachable(life, checkAccount, { fetcher });
  }
}
