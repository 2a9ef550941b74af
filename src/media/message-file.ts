import { withDeadline } from "../kit/deadline";
import { messageOf } from "../kit/records";
import { type Fetcher, readFailed } from "../kit/request-json";
import { readPreviewBody } from "./preview-body";

export interface MessageFileOptions {
  /** The account whose file is read. */
  owner: string;
  /** The error text when the server refuses the file. */
  unavailable: string;
  /** Ends the reading by failing. */
  check?: () => void;
  limit?: number;
  /** How long the connection may be silent. */
  silenceMs?: number;
  fetcher?: Fetcher;
}

const platformFetch: Fetcher = (url, options) => fetch(url, options);

/**
 * Reads the attachment of a message from the server or from the device's copy. Null when it is larger than the
 * limit.
 */
export async function readMessageFile(
  url: string,
  {
    owner,
    unavailable,
    check = () => undefined,
    limit,
    silenceMs = 15_000,
    fetcher = platformFetch,
  }: MessageFileOptions,
): Promise<Blob | null> {
  const readFile = async (signal: AbortSignal, more: () => void) => {
    const response = await fetcher(url, {
      credentials: "same-origin",
      headers: { "x-quilba-account": owner },
      // a redirect must not send the account's data to another site
      redirect: "manual",
      signal,
    });
    check();
    // 503 is the answer of the service worker when it has neither a connection nor a copy
    if (!response.ok) throw new Error(response.status === 503 ? readFailed : unavailable);
    return readPreviewBody(response, limit, () => {
      more();
      check();
    });
  };
  return withDeadline(silenceMs, readFile, () => new Error(readFailed)).catch((error) => {
    // errors of the browser itself mean that the connection failed
    throw new Error(messageOf(error, readFailed));
  });
}
