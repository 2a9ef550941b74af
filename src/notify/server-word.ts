import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import { ApiError, type Fetcher, requestJson } from "../kit/request-json";

export interface Question {
  account?: string;
  /** Sent as JSON with POST. Without a body, the request is a GET. */
  body?: object;
  fetcher?: Fetcher;
  /** The error text when there is no answer from the server. */
  offline: string;
  /** The error text when the server refuses without one of its own. */
  refused: string;
}

/** `retryAfterMs` isn't checked here. */
export class Refusal extends ApiError {
  constructor(
    message: string,
    status: number,
    readonly retryAfterMs?: unknown,
  ) {
    super(message, status);
  }
}

/** Sends a request about notifications. Only an answer of the server itself counts, never a copy from the device. */
export async function askServer(
  url: string,
  { account, body, fetcher, offline, refused }: Question,
): Promise<Record<string, unknown>> {
  const headers = account ? { "x-quilba-account": account } : undefined;
  const options: RequestInit = body
    ? { method: "POST", headers: { ...headers, "content-type": "application/json" }, body: JSON.stringify(body) }
    : { headers: { ...headers, ...networkFirst }, cache: "no-store" };
  const { response, data } = await requestJson(url, options, { fetcher }).catch((error: unknown) => {
    // `fetch` fails with a TypeError when there is no network
    throw error instanceof TypeError ? new Refusal(offline, 503) : error;
  });
  // 503 comes from the service worker when it has no copy, with a text about messages
  if (isSavedCopy(response) || response.status === 503) throw new Refusal(offline, 503);
  const reply = isRecord(data) ? data : {};
  if (response.ok) return reply;
  const text = typeof reply.error === "string" && reply.error;
  throw new Refusal(text || refused, response.status, reply.retryAfterMs);
}
