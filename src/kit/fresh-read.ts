import { isRecord } from "./records";
import { ApiError, type Fetcher, readFailed, requestJson } from "./request-json";

/**
 * On a slow connection the service worker answers reads with saved copies. Two kinds of reads must not get one: data
 * that will be edited and written back, because that would undo newer changes, and the check who is signed in.
 */

/** The header that makes the service worker ask the server first, even if it has a copy or seems to be offline. */
export const networkFirst = { "x-quilba-connectivity-probe": "1" };

/** Whether the response is a saved copy and not from the server. */
export const isSavedCopy = ({ headers }: Pick<Response, "headers">): boolean => headers.has("x-quilba-offline");

export interface FreshReadOptions {
  fetcher?: Fetcher;
  timeoutMs?: number;
}

/** Reads /api/ plus `path` from the server; fails when only a copy could be had. */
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
