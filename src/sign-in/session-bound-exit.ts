import { statusOf } from "../kit/records";
import { AuthRequestError } from "./auth-request";
import { type AuthSession, currentSessionId } from "./auth-session";

export interface SessionBoundExitOptions {
  /** The current session as the page has shown it. */
  expectedSession: string | undefined;
  readSessions: () => Promise<AuthSession[]>;
  confirm: () => Promise<boolean>;
  perform: (expectedSession: string) => Promise<unknown>;
  /** Whether the control that was pressed is still on the page. */
  isCurrent?: () => boolean;
}

/**
 * An exit counts only for the session that it was confirmed for: another tab may have switched the account while the
 * question was open. False when the user has changed their mind.
 */
export async function sessionBoundExit({
  expectedSession,
  readSessions,
  confirm,
  perform,
  isCurrent = () => true,
}: SessionBoundExitOptions): Promise<boolean> {
  async function check(): Promise<string> {
    const session = await readSessions().then(currentSessionId, (error: unknown) => {
      // the session has ended already: the exit harms nobody, and this device still has to forget the account
      if (statusOf(error) === 401) return expectedSession;
      throw error;
    });
    if (expectedSession && session === expectedSession) return session;
    throw new AuthRequestError("Аккаунт или сеанс изменился. Обновите страницу перед выходом.", 409);
  }
  await check();
  if (!isCurrent() || !(await confirm()) || !isCurrent()) return false;
  const session = await check();
  if (!isCurrent()) return false;
  await perform(session);
  return true;
}
