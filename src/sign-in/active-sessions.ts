import { wordsOf } from "../kit/dialogs";
import { elementOf, fill, html, type Markup } from "../kit/html";
import { messageOf, statusOf } from "../kit/records";
import { createAccountExit } from "./account-exit";
import type { AuthCall } from "./auth-request";
import { type AuthSession, currentSessionId, readAuthSessions } from "./auth-session";
import { confirmAccountExit } from "./confirm-account-exit";
import { type SessionBoundExitOptions, sessionBoundExit } from "./session-bound-exit";

export interface ActiveSessionsOptions {
  /** The button that signs out everywhere. The list is inserted before it. */
  logout: HTMLButtonElement;
  call: AuthCall;
  /** Tells the account of the page, to which the sessions belong. */
  readOwner: () => Promise<string | undefined>;
  /** Writes the error line of the page; an empty text clears it. */
  report: (message: string) => void;
  /** Opens another page without an entry in the history. */
  leavePage: (address: string) => void;
}

const frame = (): Markup => html`<section class="active-sessions" aria-label="Активные сеансы"><h2>Активные сеансы</h2>
  <div></div><button class="secondary" type="button" name="refresh">Обновить список</button></section>`;

const until = (expires: number) =>
  expires === 0 ? "до выхода из аккаунта" : `действует до ${new Date(expires).toLocaleString("ru-RU")}`;

const sessionRow = ({ id, current, expires }: AuthSession): Markup => html`<div class="active-session">
  <p id="session-${id}"><b>${current ? "Текущий сеанс" : "Другой сеанс"}</b> · ${until(expires)}</p>
  <button type="button" data-session="${id}" aria-describedby="session-${id}">${current ? "Выйти здесь" : "Завершить сеанс"}</button></div>`;

/** Lists the sessions of the account, with a button to end each one and one to end all. */
export function mountActiveSessions({ logout, call, readOwner, report, leavePage }: ActiveSessionsOptions) {
  const section = elementOf(frame());
  const refresh = section.querySelector("button") as HTMLButtonElement;
  const rows = section.querySelector("div") as HTMLElement;
  const exit = createAccountExit({ call });
  let sessions: AuthSession[] = [];
  let owner = "";
  logout.before(section);

  const readSessions = async () => readAuthSessions(await call("sessions"));

  /** Answers false when nobody is signed in; then the page is being left. */
  async function load(): Promise<boolean> {
    refresh.disabled = true;
    report("");
    try {
      sessions = await readSessions();
      owner = (await readOwner()) ?? "";
      fill(rows, html`${sessions.map(sessionRow)}`);
    } catch (error) {
      if (statusOf(error) === 401) {
        leavePage("/login");
        return false;
      }
      report(messageOf(error));
    }
    refresh.disabled = false;
    return true;
  }

  /** Answers true when the action has succeeded; the button then stays disabled. */
  async function runAction(
    button: HTMLButtonElement,
    steps: Pick<SessionBoundExitOptions, "confirm" | "perform">,
  ): Promise<boolean> {
    if (button.disabled) return false;
    button.disabled = true;
    report("");
    const expectedSession = currentSessionId(sessions);
    const isCurrent = () => button.isConnected;
    try {
      if (await sessionBoundExit({ expectedSession, readSessions, isCurrent, ...steps })) return true;
    } catch (error) {
      if (statusOf(error) === 401) leavePage("/login");
      report(messageOf(error));
    }
    button.disabled = false;
    return false;
  }

  /** Signs the account out on this device. The action may also end other sessions. */
  async function leave(button: HTMLButtonElement, message: string, action: string, body: object): Promise<void> {
    const isDone = await runAction(button, {
      confirm: () => exit.confirm(owner, message),
      perform: (expectedSession) => exit.leave(owner, () => call(action, { ...body, expectedSession })),
    });
    if (isDone) leavePage("/login");
  }

  async function endElsewhere(button: HTMLButtonElement, id: string): Promise<void> {
    const message = "Вы действительно хотите завершить выбранный сеанс на другом устройстве?";
    const isDone = await runAction(button, {
      confirm: () => confirmAccountExit({ message, about: wordsOf(button) }),
      perform: (expectedSession) => call("session-revoke", { id, expectedSession }),
    });
    if (!isDone) return;
    await load();
    button.disabled = false;
  }

  refresh.onclick = load;
  rows.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const session = sessions.find(({ id }) => id === button?.dataset.session);
    if (!button || !session) return;
    const { id, current } = session;
    if (!current) return endElsewhere(button, id);
    const message = "Вы действительно хотите выйти из этого аккаунта на этом устройстве?";
    return leave(button, message, "session-revoke", { id });
  };
  logout.onclick = () =>
    leave(logout, "Вы действительно хотите выйти из аккаунта на всех устройствах?", "logout", { all: true });
  return { load };
}
