import { readFresh } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";

/** A session of the current account, in this browser or another one. */
export interface AuthSession {
  id: string;
  current: boolean;
  /** In ms since 1970; 0 means that it lasts until the sign-out. */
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

/** The session of this browser; undefined when it has none. */
export const currentSessionId = (sessions: AuthSession[]): string | undefined =>
  sessions.find(({ current }) => current)?.id;

/** Reads the account of the current cookie, because another tab may have switched it. */
export async function readOwner(fetcher?: Fetcher): Promise<string> {
  const account = await readFresh("me", null, { fetcher });
  if (!isRecord(account) || typeof account.id !== "string") throw new Error("Не удалось проверить аккаунт.");
  return account.id;
}
