import { readFresh } from "../kit/fresh-read";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, messageOf, statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { whenReachable } from "../offline/when-reachable";
import { type AuthCall, authRequest } from "./auth-request";
import { createAuthRetryCountdown } from "./auth-retry-countdown";
import { consentRecord } from "./consent-record";
import { part, say } from "./login-view";
import { createReserveEmailLink } from "./reserve-email-confirmation";

export interface SecurityPageOptions {
  call?: AuthCall;
  fetcher?: Fetcher;
}

class SignedOut extends Error {
  constructor() {
    super("Сначала войдите в аккаунт");
  }
}

/** Who the browser is signed in as. The server itself says so: on a slow line a copy would answer first. */
async function readOwner(fetcher?: Fetcher): Promise<string> {
  const account = await readFresh("me", null, { fetcher }).catch((error: unknown) => {
    throw statusOf(error) === 401 ? new SignedOut() : new Error("Подключитесь и подтвердите вход");
  });
  if (isRecord(account) && typeof account.id === "string" && account.id) return account.id;
  throw new SignedOut();
}

/** The page on which the account gets a reserve address. Ends its waiting with the first word about who is signed in. */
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
  const pauseKey = "reserve";
  const pauseText = "Повторите через ";
  let isReady = false;
  let isBusy = false;

  const link = createReserveEmailLink({ call, readOwner: () => readOwner(fetcher) });
  const countdown = createAuthRetryCountdown({
    onTick(seconds) {
      if (seconds > 0) tell(`${pauseText}${seconds} секунд.`);
      else if (status.textContent?.startsWith(pauseText)) tell("Пауза закончилась. Запросите новый код.");
      draw();
    },
  });
  const isHeld = () => isBusy || countdown.remaining(pauseKey) > 0;

  function tell(text: string, isError = false): void {
    say("reserveStatus", text);
    status.className = isError ? "form-error error" : "";
  }

  function draw(): void {
    const { active, expired, seconds } = link.state();
    request.disabled = !isReady || isHeld() || !address.matches(":valid");
    confirm.disabled = isHeld() || expired;
    newCode.disabled = isHeld();
    // in a line of its own, so that an error stays readable
    const time = expired ? "Код истёк. Запросите новый." : `Код действует ещё ${seconds} сек.`;
    say("reserveExpiry", active ? time : "");
  }

  async function run(work: () => Promise<void>): Promise<void> {
    if (isHeld()) return;
    isBusy = true;
    draw();
    try {
      await work();
    } catch (error) {
      if (!life.ended && !countdown.block(pauseKey, error)) tell(messageOf(error), true);
    }
    isBusy = false;
    if (!life.ended) draw();
  }

  async function requestCode(): Promise<void> {
    const { codeLength } = await link.request(email.value, {
      consents: consentRecord(terms.checked, personalData.checked),
    });
    code.value = "";
    code.maxLength = codeLength;
    code.pattern = `[0-9]{${codeLength}}`;
    address.hidden = true;
    confirmation.hidden = false;
    tell("Код отправлен. Почта ещё не подтверждена.");
    code.focus();
  }

  async function confirmCode(): Promise<void> {
    await link.verify(code.value);
    code.value = "";
    confirmation.hidden = true;
    tell("Резервная почта подтверждена и привязана к аккаунту.");
  }

  /** Another address, or another code for this one. */
  function startAnew(): void {
    link.cancel();
    code.value = "";
    confirmation.hidden = true;
    address.hidden = false;
    tell("Укажите отдельную резервную почту.");
    draw();
    email.focus();
  }

  async function checkAccount(): Promise<void> {
    await readOwner(fetcher);
    if (life.ended) return;
    isReady = true;
    tell("Укажите отдельную резервную почту.");
    draw();
  }

  life.own(link.cancel);
  life.own(countdown.dispose);
  address.oninput = draw;
  address.onsubmit = (event) => {
    event.preventDefault();
    if (!request.disabled) void run(requestCode);
  };
  confirmation.onsubmit = (event) => {
    event.preventDefault();
    if (!confirm.disabled) void run(confirmCode);
  };
  newCode.onclick = startAnew;
  const clock = setInterval(() => {
    if (!confirmation.hidden) draw();
  }, 1000);
  life.own(() => clearInterval(clock));
  // time may have passed unseen
  life.listen(window, "focus", () => countdown.refresh(pauseKey));

  try {
    await checkAccount();
  } catch (error) {
    if (life.ended) return;
    tell(messageOf(error), true);
    if (!(error instanceof SignedOut)) whenReachable(life, checkAccount, { fetcher });
  }
}
