import { askOverPort } from "../kit/ask-over-port";
import { cutText } from "../kit/cut-text";
import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { WindowClients, WorkerWindow } from "../worker/worker-scope";
import { parseMessageNotificationRoute } from "./message-notification-route";

/** From a push to the conversation that it tells of. What a push carries only ever names a place inside the app. */

/** A push as the server sent it, with nothing proved. */
export type PushPayload = Readonly<Record<string, unknown>>;

/** What has arrived. Whatever can't be read is a push without words. */
export function readPush(data: { json(): unknown } | null): PushPayload {
  try {
    const payload = data?.json();
    return isRecord(payload) ? payload : {};
  } catch (error) {
    reportFault(error);
    return {};
  }
}

/** What both workers show of a personal message. `fallback`: the words for a push that brings none. */
export const personalNotification = (payload: PushPayload, fallback: string): NotificationOptions => ({
  body: typeof payload.body === "string" ? cutText(payload.body, 160) : fallback,
  icon: "/quilba-icon.png",
  data: { target: webPushTarget(payload) },
});

/** Whether the text is an id of at most so many characters. */
export const isId = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.length <= most && /^[A-Za-z0-9_-]+$/.test(value);

const fragmentOf = (section: string, owner: unknown, chat: unknown, isGroup: boolean): string =>
  isId(owner, 100) && isId(chat, 200)
    ? `#${section}?notification_owner=${owner}&notification_chat=${chat}${isGroup ? "&notification_scope=group" : ""}`
    : "";

/** The fragment that a push leads to; an empty text when it leads nowhere. */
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

/** Hands the target to an open window. True when that takes it. */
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
  /** The page that takes the target. */
  entryPath?: "/" | "/app";
}

/** After a press on a notification an open window takes its target over, or a new one opens with it. */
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

/** In the page: whether its own worker hands over a target. */
export function trustedWorkerMessage(
  { source, data }: Pick<MessageEvent<unknown>, "source" | "data">,
  controller: ServiceWorker | null | undefined,
): boolean {
  if (!controller || source !== controller || !isRecord(data) || data.type !== handOver) return false;
  return parseMessageNotificationRoute(data.target) !== null;
}
