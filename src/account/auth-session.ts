import { isRecord } from "../kit/records";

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
