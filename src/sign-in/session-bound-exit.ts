import { statusOf } from "../kit/records";
import { AuthRequestError } from "./auth-request";
import { type AuthSession, currentSessionId } from "./auth-session";

export interface SessionBoundExitOptions {
  /** The session that the page has shown. */
  expectedSession: string | undefined;
  readSessions: () => Promise<AuthSession[]>;
  confirm: () => Promise<boolean>;
  perform: (expectedSession: string) => Promise<unknown>;
  /** Whether the pressed button is still on the page. */
  isCurrent?: () => boolean;
}

/**
 * Ends only the session for which the user has confirmed it, because another tab may have switched the account while
 * the question was open. Answers false when the user has cancelled.
 */
export async function sessionBoundExit({
  expectedSession,
  readSessions,
  confirm,
  perform,
  isCurrent = () => true,
}: SessionBoundExitOptions): Promise<boolean> {
  async function readSession(): Promise<string> {
    const session = await readSessions().then(currentSessionId, (error: unknown) => {
      // the session has already ended, so only the device still has to forget the account
      if (statusOf(error) === 401) return expectedSession;
      // the page has named its account, and another one is signed in
      if (statusOf(error) === 409) return undefined;
      throw error;
    });
    if (expectedSession && session === expectedSession) return session;
    throw new AuthRequestError("Аккаунт или сеанс изменился. Обновите страницу перед выходом.", 409);
  }
  await readSession();
  if (!isCurrent() || !(await confirm()) || !isCurrent()) return false;
  const session = await readSession();
  if (!isCurrent()) return false;
  await perform(session);
  return true;
}
