/*
 * Draws the accounts from the reply to "accounts" as a section with two buttons per row, and
 * answers with that section or with null when there are none. One click listener finds the pressed
 * row's account in the array read at the start and hands it to the switch or the leave path. Both
 * paths answer whether the page is being left, which decides whether the buttons are enabled
 * again.
 */
import { elementOf, html, type Markup } from "../kit/html";
import { isRecord, messageOf, statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { createAccountExit } from "./account-exit";
import { type AuthCall, authRequest } from "./auth-request";
import { currentSessionId, readAuthSessions } from "./auth-session";
import { currentPushEndpoint, endNews } from "./push-endpoint";
import { readSavedAccounts, type SavedAccount } from "./saved-accounts";

export { currentPushEndpoint } from "./push-endpoint";

export interface SavedAccountsOptions {
  /** The contact form of the page; the list is inserted before it. */
  start: HTMLElement;
  call: AuthCall;
  report: (message: string) => void;
  fetcher?: Fetcher;
  doc?: Document;
  navigate?: (address: string) => void;
  readPushEndpoint?: () => Promise<string | undefined>;
}

/**
 * The click handler depends on this markup: it finds the account by data-account and compares the
 * button's name with "switch", so another button added to a row would count as leaving.
 */
const accountRow = ({
  id,
  label,
  current,
}: SavedAccount): Markup => html`<div class="saved-account" data-account="${id}">
  <button type="button" name="switch" aria-label="Переключиться: ${label}${current && " · текущий"}">${label}${current && " · текущий"}</button>
  <button type="button" name="leave">Выйти из этого аккаунта</button></div>`;

const list = (
  accounts: SavedAccount[],
): Markup => html`<section class="saved-accounts" aria-label="Сохранённые аккаунты">
  <h2>Мои аккаунты</h2>
  <p class="hint">Нажмите на аккаунт, чтобы переключиться. Вход сохраняется на этом устройстве. После явного выхода потребуется снова подтвердить вход.</p>
  ${accounts.map(accountRow)}</section>`;

/** Shows the accounts that are signed in on this browser. A press switches to another one without a new code. */
export async function showSavedAccounts({
  start,
  call,
  report,
  fetcher = (url, options) => fetch(url, options),
  doc = document,
  navigate = (address) => location.assign(address),
  readPushEndpoint = currentPushEndpoint,
}: SavedAccountsOptions): Promise<HTMLElement | null> {
  const readFrom = (action: string) => authRequest(action, undefined, { fetcher });
  const reply = await readFrom("accounts");
  // Comes before the return for an empty list, so a warning is shown even without accounts.
  if (isRecord(reply) && typeof reply.warning === "string" && reply.warning) report(reply.warning);
  const accounts = readSavedAccounts(reply);
  // Also holds for an empty list. It isn't awaited, so the list doesn't wait for it.
  if (!accounts.some(({ current }) => current)) void endNews();
  if (accounts.length === 0) return null;
  const exit = createAccountExit({ call: readFrom });
  const section = elementOf(list(accounts));
  // The form is the fallback; an element with this label takes precedence as the place for the
  // list.
  (doc.querySelector('[aria-label="Переключение аккаунтов"]') ?? start).before(section);

  /** Undefined when nobody is signed in. */
  async function readSession(): Promise<string | undefined> {
    try {
      return currentSessionId(readAuthSessions(await readFrom("sessions")));
    } catch (error) {
      // Other failures go on to the caller, so that an unknown session isn't taken for a
      // signed-out one.
      if (statusOf(error) === 401) return undefined;
      throw error;
    }
  }

  async function switchTo({ id }: SavedAccount): Promise<boolean> {
    // The endpoint is read first, so a failure there stops the switch before anything is sent.
    await call("account-switch", { id, pushEndpoint: await readPushEndpoint() });
    navigate("/");
    return true;
  }

  async function leave({ id, label, owner, current }: SavedAccount, row: Element): Promise<boolean> {
    const confirmedFor = await readSession();
    const message = "Вы действительно хотите выйти из выбранного аккаунта на этом устройстве?";
    if (!(await exit.confirm(owner, message, label))) return false;
    const pushEndpoint = await readPushEndpoint();
    const expectedSession = await readSession();
    // With "s1" before the question and "s2" after it, the exit stops here and nothing is
    // forgotten. A session that has ended meanwhile gives undefined and passes, so the account can
    // still be removed.
    if (expectedSession !== undefined && expectedSession !== confirmedFor) {
      throw new Error("Аккаунт или сеанс изменился. Повторите подтверждение выхода.");
    }
    // Can only change to true: a row drawn as current leads to the login page whatever the reply
    // says.
    let isCurrent = current;
    await exit.leave(owner, async () => {
      const left = await call("account-forget", { id, expectedSession, pushEndpoint });
      // another tab may have switched to this account after the list was drawn
      if (isRecord(left) && left.current === true) isCurrent = true;
    });
    // Reached only after a successful exit; an error keeps the row, so the user can try again.
    row.remove();
    if (isCurrent) navigate("/login?switch=1");
    return isCurrent;
  }

  function setDisabled(isDisabled: boolean): void {
    for (const button of section.querySelectorAll("button")) button.disabled = isDisabled;
  }

  section.addEventListener("click", async ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const row = button?.closest<HTMLElement>("[data-account]");
    // For a press outside a button the row is undefined, which matches no id, so nothing gets
    // disabled.
    const account = accounts.find(({ id }) => id === row?.dataset.account);
    if (!button || !row || !account) return;
    setDisabled(true);
    report("");
    try {
      const isLeaving = button.name === "switch" ? await switchTo(account) : await leave(account, row);
      if (isLeaving) return; // the page is being left, so the buttons stay disabled
    } catch (error) {
      report(messageOf(error));
    }
    setDisabled(false);
  });
  return section;
}
