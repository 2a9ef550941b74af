import { elementOf, fill, html, type Markup } from "../kit/html";
import { isRecord, messageOf, statusOf } from "../kit/records";
import type { AuthCall } from "./auth-request";
import { type AuthSession, currentSessionId, readAuthSessions } from "./auth-session";
import { confirmAccountExit } from "./confirm-account-exit";
import { sessionBoundExit } from "./session-bound-exit";

export interface ActiveSessionsOptions {
  /** The button that signs out everywhere; the list stands before it. */
  logout: HTMLButtonElement;
  call: AuthCall;
  /** Writes the page's error line; an empty text clears it. */
  report: (message: string) => void;
  /** Puts another page in the place of this one. */
  leavePage: (address: string) => void;
}

const frame = (): Markup => html`<section class="active-sessions" aria-label="Активные сеансы"><h2>Активные сеансы</h2>
  <div></div><button class="secondary" type="button" name="refresh">Обновить список</button></section>`;

const until = (expires: number) =>
  expires === 0 ? "до выхода из аккаунта" : `действует до ${new Date(expires).toLocaleString("ru-RU")}`;

const sessionRow = ({ id, current, expires }: AuthSession): Markup => html`<div class="active-session">
  <p>${current ? "Текущий сеанс" : "Другой сеанс"} · ${until(expires)}</p>
  <button class="secondary" type="button" data-session="${id}">${current ? "Выйти здесь" : "Завершить сеанс"}</button></div>`;

/** Where the account is signed in, with an exit for each place and one for all of them. */
export function mountActiveSessions({ logout, call, report, leavePage }: ActiveSessionsOptions) {
  const section = elementOf(frame());
  const refresh = section.querySelector("button") as HTMLButtonElement;
  const rows = section.querySelector("div") as HTMLElement;
  let sessions: AuthSession[] = [];
  logout.before(section);

  const readSessions = async () => readAuthSessions(await call("sessions"));

  /** False when nobody is signed in: the page is left. */
  async function load(): Promise<boolean> {
    refresh.disabled = true;
    report("");
    try {
      sessions = await readSessions();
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

  /** `perform` is true when this browser is signed out now. */
  async function run(
    button: HTMLButtonElement,
    message: string,
    perform: (expectedSession: string) => Promise<boolean>,
  ): Promise<void> {
    if (button.disabled) return;
    button.disabled = true;
    report("");
    let isSignedOut = false;
    try {
      const isDone = await sessionBoundExit({
        expectedSession: currentSessionId(sessions),
        readSessions,
        confirm: () => confirmAccountExit({ message }),
        isCurrent: () => button.isConnected,
        async perform(expectedSession) {
          isSignedOut = await perform(expectedSession);
        },
      });
      if (isSignedOut) return leavePage("/login");
      if (isDone) await load();
    } catch (error) {
      report(messageOf(error));
    }
    button.disabled = false;
  }

  refresh.onclick = load;
  rows.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const session = sessions.find(({ id }) => id === button?.dataset.session);
    if (!button || !session) return;
    const message = session.current
      ? "Вы действительно хотите выйти из этого аккаунта на этом устройстве?"
      : "Вы действительно хотите завершить выбранный сеанс на другом устройстве?";
    run(button, message, async (expectedSession) => {
      const reply = await call("session-revoke", { id: session.id, expectedSession });
      return isRecord(reply) && reply.current === true;
    });
  };
  logout.onclick = () =>
    run(logout, "Вы действительно хотите выйти из аккаунта на всех устройствах?", async (expectedSession) => {
      await call("logout", { all: true, expectedSession });
      return true;
    });
  return { load };
}
