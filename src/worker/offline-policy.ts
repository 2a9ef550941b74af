import { isRecord } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { safeFileName } from "../store/attachment-file-name";
import { isPast, keptReadAt } from "./kept-reads";
import { blankQuote } from "./offline-message-marks";

/**
 * Under which name the device keeps the server's answers, and in which form it gives them back. A reply with
 * `x-quilba-offline` was made on the device: it never counts as an answer of the server.
 */

/** The report about the connection that the pages get. */
export interface NetworkStateDetail {
  offline: boolean;
  /** When the copy that was just shown had been saved, in ms. */
  saved?: number;
  /** Set when a copy was shown although the server itself may be there. */
  savedFallback?: true;
  reason?: "pending" | "server" | "verified-api";
}

const entryPaths = new Set(["/", "/app", "/login", "/account"]);

export const offlineMediaPath = (path: string): boolean => keptReadAt(path)?.isMedia === true;

export const offlineJsonPath = (path: string): boolean => keptReadAt(path) !== undefined && !offlineMediaPath(path);

export const offlineShellPath = (path: string): boolean =>
  entryPaths.has(path) || /^\/[A-Za-z0-9_.-]+\.(html|js|mjs|css|svg|png|ttf|txt|webmanifest)$/.test(path);

/** The name of the saved copy: requests that ask for the same thing share it. */
export function offlineCacheKey(address: string | URL): string {
  const { pathname, searchParams: fields } = new URL(address, "http://device");
  if (pathname === "/api/thread" && !fields.get("q")) fields.delete("q");
  if (pathname === "/api/thread") fields.delete("since");
  if (pathname === "/api/avatar") fields.delete("t");
  if (pathname === "/api/chat-file") fields.delete("download");
  fields.sort();
  const query = fields.toString();
  return query ? `${pathname}?${query}` : pathname;
}

/** Where the copy of a message's attachment lies. */
export const attachmentKey = (scope: string, target: string, message: string): string =>
  offlineCacheKey(`/api/chat-file?${new URLSearchParams({ scope, target, message })}`);

const jsonHeaders = () => ({
  "content-type": "application/json;charset=utf-8",
  "cache-control": "no-store",
  // a page that starts without a network learns the server's time from the worker
  date: new Date(serverNow()).toUTCString(),
});

export const offlineReply = (value: unknown, saved: number): Response =>
  new Response(JSON.stringify(value), {
    headers: { ...jsonHeaders(), "x-quilba-offline": "1", "x-quilba-saved-at": String(saved) },
  });

export const offlineError = (error: string): Response =>
  new Response(JSON.stringify({ error }), { status: 503, headers: jsonHeaders() });

const escapeSign = (sign: string) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`;

/** A saved file. Its bytes lie in one piece, or in parts that are never whole in memory. */
export interface KeptMedia {
  size: number;
  type: string;
  name: string | null;
  /** Reads the bytes from `start` up to, not including, `end`. */
  read: (start: number, end: number) => BodyInit;
}

function disposition({ type, name }: KeptMedia, download: boolean): string {
  const isShown = /^(image\/(jpeg|png|webp|gif)|audio\/|video\/)/.test(type) && !download;
  const safeName = safeFileName(name);
  const kind = isShown ? "inline" : "attachment";
  if (safeName === null) return kind;
  return `${kind}; filename*=UTF-8''${encodeURIComponent(safeName).replace(/['()*]/g, escapeSign)}`;
}

/** The first and last byte that a Range header asks for; null when they cannot be given. */
function readRange(range: string, size: number): [number, number] | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size && start <= end ? [start, end] : null;
}

export interface MediaReplyOptions {
  range?: string | null;
  download?: boolean;
}

export function offlineMediaReply(
  media: KeptMedia,
  { range = null, download = false }: MediaReplyOptions = {},
): Response {
  const { size, type } = media;
  const headers = {
    "content-type": type || "application/octet-stream",
    "cache-control": "no-store",
    "x-content-type-options": "nosniff",
    "x-quilba-offline": "1",
    "accept-ranges": "bytes",
    "content-disposition": disposition(media, download),
    // the server sends the same header: an HTML file that somebody sent must not run with the reader's session
    ...(type !== "application/pdf" && { "content-security-policy": "sandbox" }),
  };
  if (range === null)
    return new Response(media.read(0, size), { headers: { ...headers, "content-length": String(size) } });
  const part = readRange(range, size);
  if (!part) return new Response(null, { status: 416, headers: { "content-range": `bytes */${size}` } });
  const [start, end] = part;
  return new Response(media.read(start, end + 1), {
    status: 206,
    headers: {
      ...headers,
      "content-length": String(end - start + 1),
      "content-range": `bytes ${start}-${end}/${size}`,
    },
  });
}

export function offlineBinaryReply(blob: Blob, options?: MediaReplyOptions): Response {
  const { size, type } = blob;
  const name = blob instanceof File ? blob.name : null;
  return offlineMediaReply({ size, type, name, read: (start, end) => blob.slice(start, end, type) }, options);
}

function withLivingQuote(message: unknown, now: number): unknown {
  if (!isRecord(message) || !isRecord(message.reply) || !isPast(message.reply.expires, now)) return message;
  return { ...message, reply: blankQuote(message.reply) };
}

/** The saved value without the items and messages whose time has run out since. */
export function offlineVisible(path: string, value: unknown, now = serverNow()): unknown {
  const { item: rule, isAlone } = keptReadAt(path) ?? {};
  if (rule && Array.isArray(value)) return value.map((item) => rule(item, now)).filter((item) => item !== null);
  if (rule && isAlone) return rule(value, now);
  if (path !== "/api/thread" || !isRecord(value) || !Array.isArray(value.messages)) return value;
  // a deleted message stays: the page shows it as such
  const messages = value.messages.filter((message) => !isRecord(message) || !isPast(message.expires, now));
  return { ...value, messages: messages.map((message) => withLivingQuote(message, now)) };
}
