import { isRecord } from "./records";
import { ApiError, type Fetcher, readFailed, requestJson } from "./request-json";

/**
 * On a slow line the device answers a read first, with the copy that it has. What will be written back must not come from
 * there, or saving it would undo what was saved since; nor may a copy prove who is signed in.
 */

/** Makes the service worker ask the server first, even when it has a copy or believes to be offline. */
export const networkFirst = { "x-quilba-connectivity-probe": "1" };

/** The device has answered, not the server. */
export const isSavedCopy = ({ headers }: Pick<Response, "headers">): boolean => headers.has("x-quilba-offline");

export interface FreshReadOptions {
  fetcher?: Fetcher;
  timeoutMs?: number;
}

/** Reads /api/ plus `path`; fails when the server itself doesn't answer. */
export async function readFresh(
  path: string,
  account: string | null,
  { fetcher, timeoutMs = 8_000 }: FreshReadOptions = {},
): Promise<unknown> {
  const headers: HeadersInit = account ? { ...networkFirst, "x-quilba-account": account } : networkFirst;
  const options: RequestInit = { headers, cache: "no-store" };
  const { response, data } = await requestJson(`/api/${path}`, options, { fetcher, timeoutMs }).catch(() => {
    throw new Error(readFailed);
  });
  if (isSavedCopy(response)) throw new Error(readFailed);
  if (response.ok) return data;
  const text = isRecord(data) && typeof data.error === "string" && data.error;
  throw new ApiError(text || readFailed, response.status);
}
