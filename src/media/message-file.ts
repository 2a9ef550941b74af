import { withDeadline } from "../kit/deadline";
import { readPreviewBody } from "../kit/preview-body";
import { messageOf } from "../kit/records";
import { type Fetcher, readFailed } from "../kit/request-json";

export interface MessageFileOptions {
  /** The account that reads it. */
  owner: string;
  /** The sentence when the server doesn't give it. */
  unavailable: string;
  /** Ends the reading by an error. */
  check?: () => void;
  limit?: number;
  /** How long the line may be silent. */
  silenceMs?: number;
  fetcher?: Fetcher;
}

const platformFetch: Fetcher = (url, options) => fetch(url, options);

/** The attachment of a message, from the server or as the device keeps it; null when it is larger than the limit. */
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
  const read = async (signal: AbortSignal, more: () => void) => {
    const response = await fetcher(url, {
      credentials: "same-origin",
      headers: { "x-quilba-account": owner },
      // whoever sends it elsewhere gets nothing of the account
      redirect: "manual",
      signal,
    });
    check();
    // the worker's answer when it has neither a connection nor a copy
    if (!response.ok) throw new Error(response.status === 503 ? readFailed : unavailable);
    return readPreviewBody(response, limit, () => {
      more();
      check();
    });
  };
  return withDeadline(silenceMs, read, () => new Error(readFailed)).catch((error) => {
    // what the browser itself reports here is the connection
    throw new Error(messageOf(error, readFailed));
  });
}
