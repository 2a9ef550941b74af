import { isRecord } from "../kit/records";
import { safeFileName } from "../store/attachment-file-name";

/**
 * What the device keeps of the server's answers, under which name, and in which form it gives them back. A reply with
 * `x-quilba-offline` was made on the device: it never counts as an answer of the server.
 */

/** What the pages learn about the connection. */
export interface NetworkStateDetail {
  offline: boolean;
  /** When the copy that was just shown had been saved, in ms. */
  saved?: number;
  /** A copy was shown although the server itself may be there. */
  savedFallback?: true;
  reason?: "pending" | "server" | "verified-api";
}

const below = (folder: string, names: string) => names.split(/\s+/).map((name) => folder + name);

const jsonPaths = new Set([
  ...below(
    "/api/",
    `me chat-live-locations chat-events chat-polls posts account-details inbox chats thread people groups group-invite
     calendar events calendar-preferences notebooks notes bookings rental-bookings/mine storage highlights calls/history
     calls/missed listings address-book address-book/members beauty/visits beauty/services beauty/slots beauty/my-slots
     beauty/organizations beauty/stock beauty/waitlist beauty/waitlist/options beauty/waitlist/requests`,
  ),
  ...below("/api/beauty-crm/", "state loyalty materials documents service-room"),
  ...below("/api/beauty-business/", "list invitations details stock"),
]);
const mediaPaths = new Set(["/api/chat-file", "/api/avatar", "/api/peer-avatar"]);
const entryPaths = new Set(["/", "/app", "/login", "/account"]);

export const offlineJsonPath = (path: string): boolean => jsonPaths.has(path);

export const offlineMediaPath = (path: string): boolean =>
  mediaPaths.has(path) || /^\/api\/files\/[A-Za-z0-9_-]{1,200}$/.test(path);

export const offlineShellPath = (path: string): boolean =>
  entryPaths.has(path) || /^\/[A-Za-z0-9_.-]+\.(html|js|mjs|css|svg|png|ttf|txt|webmanifest)$/.test(path);

/** The name of the saved copy: requests that ask for the same thing share it. */
export function offlineCacheKey(address: string | URL): string {
  const { pathname, searchParams: fields } = new URL(address, "http://device");
  if (pathname === "/api/thread" && !fields.get("q")) fields.delete("q");
  if (pathname === "/api/avatar") fields.delete("t");
  if (pathname === "/api/chat-file") fields.delete("download");
  fields.sort();
  const query = fields.toString();
  return query ? `${pathname}?${query}` : pathname;
}

const jsonHeaders = { "content-type": "application/json;charset=utf-8", "cache-control": "no-store" };

export const offlineReply = (value: unknown, saved: number): Response =>
  new Response(JSON.stringify(value), {
    headers: { ...jsonHeaders, "x-quilba-offline": "1", "x-quilba-saved-at": String(saved) },
  });

export const offlineError = (error: string): Response =>
  new Response(JSON.stringify({ error }), { status: 503, headers: jsonHeaders });

const escapeSign = (sign: string) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`;

function disposition(blob: Blob, download: boolean): string {
  const isShown = /^(image\/(jpeg|png|webp|gif)|audio\/|video\/)/.test(blob.type) && !download;
  const name = safeFileName(blob instanceof File ? blob.name : null);
  const kind = isShown ? "inline" : "attachment";
  return name === null ? kind : `${kind}; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, escapeSign)}`;
}

/** The first and last byte that a Range header asks for; null when they cannot be given. */
function readRange(range: string, size: number): [number, number] | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size && start <= end ? [start, end] : null;
}

export function offlineBinaryReply(
  blob: Blob,
  { range = null, download = false }: { range?: string | null; download?: boolean } = {},
): Response {
  const headers = {
    "content-type": blob.type || "application/octet-stream",
    "cache-control": "no-store",
    "x-content-type-options": "nosniff",
    "x-quilba-offline": "1",
    "accept-ranges": "bytes",
    "content-disposition": disposition(blob, download),
  };
  if (range === null) return new Response(blob, { headers });
  const part = readRange(range, blob.size);
  if (!part) return new Response(null, { status: 416, headers: { "content-range": `bytes */${blob.size}` } });
  const [start, end] = part;
  return new Response(blob.slice(start, end + 1, blob.type), {
    status: 206,
    headers: {
      ...headers,
      "content-length": String(end - start + 1),
      "content-range": `bytes ${start}-${end}/${blob.size}`,
    },
  });
}

const isPast = (time: unknown, now: number) => typeof time === "number" && time <= now;

/** A rule for one item: the item as it may be shown now, or null. */
type ItemRule = (item: unknown, now: number) => unknown;

const ifAlive: ItemRule = (item, now) => (isRecord(item) && (item.deleted || isPast(item.expires, now)) ? null : item);

const ifPlanned: ItemRule = (entry, now) =>
  isRecord(entry) && entry.chat_event_id && isPast(entry.expires, now) ? null : entry;

const ifShared: ItemRule = (sharing, now) => {
  if (!isRecord(sharing) || isPast(sharing.expires, now)) return null;
  const isRunning = sharing.active && !sharing.stopped && !isPast(sharing.endsAt, now);
  return isRunning ? sharing : { ...sharing, active: false, lat: null, lng: null, accuracy: null };
};

const withPreview: ItemRule = (row, now) =>
  isRecord(row) && isPast(row.preview_expires, now) ? { ...row, preview: "Срок сообщения истёк" } : row;

/** Lists, each row by itself. */
const rowRules: Record<string, ItemRule> = {
  "/api/events": ifPlanned,
  "/api/posts": ifAlive,
  "/api/inbox": withPreview,
};
/** The cards of conversations: a list of them, or one alone. */
const cardRules: Record<string, ItemRule> = {
  "/api/chat-live-locations": ifShared,
  "/api/chat-polls": ifAlive,
  "/api/chat-events": ifAlive,
};

/** The saved value without what has run out since. */
export function offlineVisible(path: string, value: unknown, now = Date.now()): unknown {
  const cardRule = cardRules[path];
  const rule = cardRule ?? rowRules[path];
  if (rule && Array.isArray(value)) return value.map((item) => rule(item, now)).filter((item) => item !== null);
  if (cardRule) return cardRule(value, now);
  if (path !== "/api/thread" || !isRecord(value) || !Array.isArray(value.messages)) return value;
  // a deleted message stays: the page shows it as such
  const messages = value.messages.filter((message) => !isRecord(message) || !isPast(message.expires, now));
  return { ...value, messages };
}
