import { askDevice } from "../kit/native-device";
import { isRecord } from "../kit/records";
import { type Fetcher, readFailed, requestJson, writeUnconfirmed } from "../kit/request-json";

/**
 * Sends all requests about signing in, sessions and saved accounts. The session is a cookie that scripts can't read.
 * Each request is sent only once: the user decides whether to repeat a write whose answer was lost.
 */

const reads = new Set(["config", "sessions", "accounts", "contacts", "pin"]);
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

/** A refusal of the server. The two waiting times aren't checked here. */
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

/** The account for which a request is meant. The server refuses it when another one is signed in. */
export interface NamedAccount {
  account?: string;
}

/** A function like `authRequest`, which the components of the sign-in receive. */
export type AuthCall = (action: string, data?: unknown, options?: NamedAccount) => Promise<unknown>;

export interface AuthRequestOptions extends NamedAccount {
  fetcher?: Fetcher;
  timeoutMs?: number;
  monotonicNow?: () => number;
}

/** Reads `/auth/` plus the action, or posts `data`. `null` is posted, too. */
export async function authRequest(
  action: string,
  data?: unknown,
  { fetcher, timeoutMs, monotonicNow = () => performance.now(), account }: AuthRequestOptions = {},
): Promise<unknown> {
  const isWrite = data !== undefined;
  if (!(isWrite ? writes : reads).has(action)) throw new Error("Неизвестное действие входа");
  if (isWrite && leavesAccount.has(action)) askDevice(window.QuilbaDevice, "revokePushRefresh");

  const headers: Record<string, string> = account ? { "x-quilba-account": account } : {};
  const options: RequestInit = isWrite
    ? { method: "POST", headers: { ...headers, "content-type": "application/json" }, body: JSON.stringify(data) }
    : { headers, cache: "no-store" };
  const started = monotonicNow();
  const { response, data: reply } = await requestJson(`/auth/${action}`, options, {
    fetcher,
    timeoutMs: timeoutMs ?? (isWrite ? 20_000 : 8_000),
  }).catch((error: unknown) => {
    // the browser's own text for a broken connection isn't meant for users
    throw error instanceof TypeError ? new Error(isWrite ? writeUnconfirmed : readFailed) : error;
  });

  if (!response.ok) {
    const { error, retryAfterMs }: Record<string, unknown> = isRecord(reply) ? reply : {};
    const text = typeof error === "string" ? error : "Не удалось выполнить действие входа";
    throw new AuthRequestError(text, response.status, response.headers.get("retry-after"), retryAfterMs);
  }
  if (action !== "request" || !isRecord(reply) || !reply.challenge || !Number.isInteger(reply.issuedAt)) return reply;

  // the code was valid while it was on its way, so its time counts from the request on
  const receivedAtMonotonic = monotonicNow();
  const elapsed = receivedAtMonotonic - started;
  if (!(elapsed >= 0 && elapsed < Infinity)) throw new Error("Не удалось проверить время запроса.");
  return { ...reply, requestElapsedMs: Math.ceil(elapsed), receivedAtMonotonic };
}
