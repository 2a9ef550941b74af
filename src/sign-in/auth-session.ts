import { readFresh } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";

/** A sign-in of the current account, in this browser or another one. */
export interface AuthSession {
  id: string;
  current: boolean;
  /** Milliseconds since 1970; 0: until the sign-out. */
  expires: number;
}

export function readAuthSessions(value: unknown): AuthSession[] {
  if (!Array.isArray(value)) throw new Error("Не удалось проверить текущий сеанс");
  return value.filter(isRecord).map(({ id, current, expires }) => ({
    id: String(id),
    current: current === true,
    expires: typeof expires === "number" ? expires : 0,
  }));
}

/** The session that this browser works in; undefined when it has none. */
export const currentSessionId = (sessions: AuthSession[]): string | undefined =>
  sessions.find(({ current }) => current)?.id;

/** The account that the cookie opens now: another tab may have switched it. */
export async function readOwner(fetcher?: Fetcher): Promise<string> {
  const account = await readFresh("me", null, { fetcher });
  if (!isRecord(account) || typeof account.id !== "string") throw new Error("Не удалось проверить аккаунт.");
  return account.id;
}
