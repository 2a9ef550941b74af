import { elementOf, html, type Markup } from "../kit/html";
import { isRecord, messageOf, statusOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { type AuthCall, authRequest } from "./auth-request";
import { currentSessionId, readAuthSessions } from "./auth-session";
import { confirmAccountExit } from "./confirm-account-exit";
import { currentPushEndpoint } from "./push-endpoint";

export { currentPushEndpoint } from "./push-endpoint";

export interface SavedAccountsOptions {
  /** The contact form of the page: the list stands before it. */
  start: HTMLElement;
  call: AuthCall;
  report: (message: string) => void;
  fetcher?: Fetcher;
  doc?: Document;
  navigate?: (address: string) => void;
  readPushEndpoint?: () => Promise<string | undefined>;
}

interface SavedAccount {
  id: string;
  label: string;
  current: boolean;
}

/** A nameless account is called by its place in the server's list. */
function readAccounts(reply: unknown): SavedAccount[] {
  const items = isRecord(reply) && Array.isArray(reply.items) ? reply.items : [];
  return items.flatMap((item: unknown, index) => {
    if (!isRecord(item) || typeof item.id !== "string" || !/^[0-9a-f]{64}$/.test(item.id)) return [];
    const label = typeof item.name === "string" && item.name ? item.name : `Аккаунт ${index + 1}`;
    return [{ id: item.id, label, current: item.current === true }];
  });
}

const accountRow = ({
  id,
  label,
  current,
}: SavedAccount): Markup => html`<div class="saved-account" data-account="${id}">
  <button type="button" name="switch" aria-label="Переключиться: ${label}">${label}${current && " · текущий"}</button>
  <button type="button" name="leave">Выйти из этого аккаунта</button></div>`;

const list = (
  accounts: SavedAccount[],
): Markup => html`<section class="saved-accounts" aria-label="Сохранённые аккаунты">
  <h2>Мои аккаунты</h2>
  <p class="hint">Нажмите на аккаунт, чтобы переключиться. Вход сохраняется на этом устройстве. После явного выхода потребуется снова подтвердить вход.</p>
  ${accounts.map(accountRow)}</section>`;

/** The accounts that are signed in on this browser: one press opens another one, without a new code. */
export async function showSavedAccounts({
  start,
  call,
  report,
  fetcher = (url, options) => fetch(url, options),
  doc = document,
  navigate = (address) => location.assign(address),
  readPushEndpoint = currentPushEndpoint,
}: SavedAccountsOptions): Promise<HTMLElement | null> {
  const reply = await authRequest("accounts", undefined, { fetcher });
  if (isRecord(reply) && typeof reply.warning === "string" && reply.warning) report(reply.warning);
  const accounts = readAccounts(reply);
  if (accounts.length === 0) return null;
  const section = elementOf(list(accounts));
  (doc.querySelector('[aria-label="Переключение аккаунтов"]') ?? start).before(section);

  async function readExpectedSession(): Promise<string | undefined> {
    try {
      return currentSessionId(readAuthSessions(await authRequest("sessions", undefined, { fetcher })));
    } catch (error) {
      if (statusOf(error) === 401) return undefined;
      throw error;
    }
  }

  async function switchTo(id: string): Promise<boolean> {
    await call("account-switch", { id, pushEndpoint: await readPushEndpoint() });
    navigate("/");
    return true;
  }

  async function leave(id: string, row: Element): Promise<boolean> {
    const expectedSession = await readExpectedSession();
    const message = "Вы действительно хотите выйти из выбранного аккаунта на этом устройстве?";
    if (!(await confirmAccountExit({ message }))) return false;
    const pushEndpoint = await readPushEndpoint();
    if ((await readExpectedSession()) !== expectedSession) {
      throw new Error("Аккаунт или сеанс изменился. Повторите подтверждение выхода.");
    }
    const left = await call("account-forget", { id, expectedSession, pushEndpoint });
    const isCurrent = isRecord(left) && left.current === true;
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
    const id = row?.dataset.account;
    if (!button || !row || !id) return;
    setDisabled(true);
    report("");
    try {
      const isLeaving = button.name === "switch" ? await switchTo(id) : await leave(id, row);
      if (isLeaving) return; // the next page takes over
    } catch (error) {
      report(messageOf(error));
    }
    setDisabled(false);
  });
  return section;
}
