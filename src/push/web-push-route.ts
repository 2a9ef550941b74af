import { askOverPort } from "../kit/ask-over-port";
import { cutText } from "../kit/cut-text";
import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { WindowClients, WorkerWindow } from "../worker/worker-scope";
import { parseMessageNotificationRoute } from "./message-notification-route";

/**
 * Finds the conversation that a push is about, and opens it. The data of a push can only name a place inside the app.
 */

/** The unchecked data of a push. */
export type PushPayload = Readonly<Record<string, unknown>>;

/** Reads the data of a push. Unreadable data give an empty payload. */
export function readPush(data: { json(): unknown } | null): PushPayload {
  try {
    const payload = data?.json();
    return isRecord(payload) ? payload : {};
  } catch (error) {
    reportFault(error);
    return {};
  }
}

/** The notification of a personal message, the same in both workers. `fallback` is the text for a push without one. */
export const personalNotification = (payload: PushPayload, fallback: string): NotificationOptions => ({
  body: typeof payload.body === "string" ? cutText(payload.body, 160) : fallback,
  icon: "/quilba-icon.png",
  data: { target: webPushTarget(payload) },
});

/** Whether the value is an id of at most `most` characters. */
export const isId = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.length <= most && /^[A-Za-z0-9_-]+$/.test(value);

const fragmentOf = (section: string, owner: unknown, chat: unknown, isGroup: boolean): string =>
  isId(owner, 100) && isId(chat, 200)
    ? `#${section}?notification_owner=${owner}&notification_chat=${chat}${isGroup ? "&notification_scope=group" : ""}`
    : "";

/** The fragment of the place that a push opens; an empty text when it names none. */
export function webPushTarget(payload: PushPayload): string {
  const {
    type,
    message_scope: scope,
    message_owner: owner,
    message_chat: chat,
    notification_section: section,
  } = payload;
  const isInChats = section === undefined || section === "chats";
  if (type === "group_access_reminder") {
    const isMessage = scope !== undefined || owner !== undefined || chat !== undefined;
    return isMessage || !isInChats ? "" : fragmentOf("chats", payload.reminder_owner, payload.reminder_group, true);
  }
  const isGroup = scope === "group";
  if (type !== "message" || (scope !== undefined && scope !== "chat" && !isGroup) || (isGroup && !isInChats)) return "";
  return fragmentOf(section === "dating" ? "dating" : "chats", owner, chat, isGroup);
}

const handOver = "quilba-web-push-open";

/** Passes the target to an open window. Answers whether the window has taken it. */
export async function deliverWebPushTarget(
  client: Pick<WorkerWindow, "postMessage">,
  target: string,
  { timeout = 500 }: { timeout?: number } = {},
): Promise<boolean> {
  const reply = await askOverPort(client, { type: handOver, target }, timeout);
  return isRecord(reply) && reply.accepted === true;
}

export interface OpenOptions {
  deliver?: (client: WorkerWindow, target: string) => Promise<boolean>;
  /** The page of the app: its open window gets the target, or a new window is opened there. */
  entryPath?: "/" | "/app";
}

/** Opens the target of a pressed notification, in an open window of the app or in a new one. */
export async function openWebPushNotification(
  clients: WindowClients,
  origin: string,
  target: unknown,
  { deliver = deliverWebPushTarget, entryPath = "/" }: OpenOptions = {},
): Promise<"focused" | "opened"> {
  if (entryPath !== "/" && entryPath !== "/app") throw new Error("Invalid notification entry path");
  const place = typeof target === "string" && parseMessageNotificationRoute(target) ? target : "";
  const suitable = (await clients.matchAll({ type: "window" })).filter(({ url }) => {
    const address = new URL(url);
    return address.origin === origin && address.pathname === entryPath;
  });
  const open = suitable.find(({ focused }) => focused) ?? suitable[0];
  if (open && (!place || (await deliver(open, place)))) {
    await open.focus();
    return "focused";
  }
  await clients.openWindow(entryPath + place);
  return "opened";
}

/** Whether a message that the page has received is from its own worker, and passes a valid target. */
export function trustedWorkerMessage(
  { source, data }: Pick<MessageEvent<unknown>, "source" | "data">,
  controller: ServiceWorker | null | undefined,
): boolean {
  if (!controller || source !== controller || !isRecord(data) || data.type !== handOver) return false;
  return parseMessageNotificationRoute(data.target) !== null;
}
