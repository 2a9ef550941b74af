import { demoOfflineRequest } from "../kit/demo-offline-request";
import type { Fetcher } from "../kit/request-json";
import { uploadProgressRequest } from "../outbox/upload-progress-request";

/** A `fetch` that may also tell whenever some of the body has left. */
export type PieceSender = (url: string, options: RequestInit, onSent: () => void) => Promise<Response>;

/**
 * Sends a piece of a file. `fetch` doesn't tell how much of it has left, and on a slow line a piece that moves would look
 * like a lost one.
 */
const sendPiece: PieceSender = async (url, { headers, body, signal }, onSent) => {
  const { status, json } = await uploadProgressRequest(url, {
    headers: Object.fromEntries(new Headers(headers)),
    body: body as Blob,
    signal: signal ?? undefined,
    timeoutMs: 0,
    onProgress: onSent,
  });
  return Response.json(await json(), { status });
};

/** A service worker has only `fetch`. */
export const senderFor = (fetcher: Fetcher): PieceSender =>
  fetcher === demoOfflineRequest && "XMLHttpRequest" in globalThis ? sendPiece : fetcher;
