import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { type Fetcher, readFailed, requestJson, writeUnconfirmed } from "../kit/request-json";

/**
 * Every exchange about signing in, sessions and saved accounts. The session itself is a cookie that no script sees.
 * A request goes out once: whether a lost write is repeated is for the user to decide.
 */

const reads = new Set(["config", "sessions", "accounts", "pin"]);
const writes = new Set([
  "request",
  "verify",
  "call-status",
  "pause-status",
  "pin",
  "pin-verify",
  "phone-account-choice",
  "phone-account-choice-cancel",
  "session-revoke",
  "logout",
  "account-switch",
  "account-forget",
]);
const leavesAccount = new Set(["logout", "account-switch", "account-forget"]);

/** A refusal of the server. The two waits are as sent: who counts them down checks them. */
export class AuthRequestError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly retryAfter: string | null = null,
    readonly retryAfterMs: unknown = undefined,
  ) {
    super(message);
    this.name = "AuthRequestError";
  }
}

/** What the sign-in components need of `authRequest`. */
export type AuthCall = (action: string, data?: unknown) => Promise<unknown>;

export interface AuthRequestOptions {
  fetcher?: Fetcher;
  timeoutMs?: number;
  monotonicNow?: () => number;
}

/** Reads `/auth/` plus the action; with `data`, null too, posts it. */
export async function authRequest(
  action: string,
  data?: unknown,
  { fetcher, timeoutMs, monotonicNow = () => performance.now() }: AuthRequestOptions = {},
): Promise<unknown> {
  const isWrite = data !== undefined;
  if (!(isWrite ? writes : reads).has(action)) throw new Error("Неизвестное действие входа");
  if (isWrite && leavesAccount.has(action)) askDevice(window.QuilbaDevice, "revokePushRefresh");

  const options: RequestInit = isWrite
    ? { method: "POST", headers: { "content-type": "application/json" }, body: JSON.stringify(data) }
    : { cache: "no-store" };
  const started = monotonicNow();
  const { response, data: reply } = await requestJson(`/auth/${action}`, options, {
    fetcher,
    timeoutMs: timeoutMs ?? (isWrite ? 20_000 : 8_000),
  }).catch((error: unknown) => {
    // a connection that breaks speaks the browser's language
    throw error instanceof TypeError ? new Error(isWrite ? writeUnconfirmed : readFailed) : error;
  });

  if (!response.ok) {
    const { error, retryAfterMs }: Record<string, unknown> = isRecord(reply) ? reply : {};
    const text = typeof error === "string" ? error : "Не удалось выполнить действие входа";
    throw new AuthRequestError(text, response.status, response.headers.get("retry-after"), retryAfterMs);
  }
  if (action !== "request" || !isRecord(reply) || !reply.challenge || !Number.isInteger(reply.issuedAt)) return reply;

  // the code has aged on its way here: its window must not outlive the server's
  const receivedAtMonotonic = monotonicNow();
  const elapsed = receivedAtMonotonic - started;
  if (!(elapsed >= 0 && elapsed < Infinity)) throw new Error("Не удалось проверить время запроса.");
  return { ...reply, requestElapsedMs: Math.ceil(elapsed), receivedAtMonotonic };
}
