import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import { ApiError, type Fetcher, requestJson } from "../kit/request-json";

export interface Question {
  account?: string;
  /** Posted as JSON. Without it the address is read. */
  body?: object;
  fetcher?: Fetcher;
  /** The sentence when nobody but the device answers. */
  offline: string;
  /** The sentence when the server refuses without one of its own. */
  refused: string;
}

/** `retryAfterMs` is as sent: who waits for it checks it. */
export class Refusal extends ApiError {
  constructor(
    message: string,
    status: number,
    readonly retryAfterMs?: unknown,
  ) {
    super(message, status);
  }
}

/** Asks the server about notifications. Only its own word counts: a copy from the device confirms nothing. */
export async function askServer(
  url: string,
  { account, body, fetcher, offline, refused }: Question,
): Promise<Record<string, unknown>> {
  const headers = account ? { "x-quilba-account": account } : undefined;
  const options: RequestInit = body
    ? { method: "POST", headers: { ...headers, "content-type": "application/json" }, body: JSON.stringify(body) }
    : { headers: { ...headers, ...networkFirst }, cache: "no-store" };
  const { response, data } = await requestJson(url, options, { fetcher }).catch((error: unknown) => {
    // the browser's own word for a missing network
    throw error instanceof TypeError ? new Refusal(offline, 503) : error;
  });
  // a device without a copy says 503, in words for messages
  if (isSavedCopy(response) || response.status === 503) throw new Refusal(offline, 503);
  const reply = isRecord(data) ? data : {};
  if (response.ok) return reply;
  const text = typeof reply.error === "string" && reply.error;
  throw new Refusal(text || refused, response.status, reply.retryAfterMs);
}
