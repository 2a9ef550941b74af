import { isRecord } from "../kit/records";
import { readWorkerReminderProtocol } from "./web-reminder-protocol";

export interface WebPushConfig {
  enabled: boolean;
  publicKey: string;
  /** 1: the server sends reminders to workers that support them. */
  groupReminderProtocol: number;
}

/** Checks the server's reply. */
export function readWebPushConfig(reply: unknown): WebPushConfig {
  const { enabled, publicKey, groupReminderProtocol } = isRecord(reply) ? reply : {};
  const key = typeof publicKey === "string" ? publicKey : "";
  return {
    enabled: Boolean(enabled) && key !== "",
    publicKey: key,
    groupReminderProtocol: groupReminderProtocol === 1 ? 1 : 0,
  };
}

export interface WebReminderSubscription {
  registration: Pick<ServiceWorkerRegistration, "active">;
  subscription: Pick<PushSubscription, "toJSON">;
  config: Pick<WebPushConfig, "groupReminderProtocol">;
  /** Sends the body to the server and returns its reply. */
  save: (body: object) => Promise<unknown>;
  readProtocol?: typeof readWorkerReminderProtocol;
}

/** Sends the browser's subscription to the server. Returns the reply; the caller checks its `ok`. */
export async function subscribeWebPushWithReminderProtocol({
  registration,
  subscription,
  config,
  save,
  readProtocol = readWorkerReminderProtocol,
}: WebReminderSubscription): Promise<unknown> {
  const knowsReminders = config.groupReminderProtocol === 1 && (await readProtocol(registration)) === 1;
  const reply = await save({
    action: "subscribe",
    subscription: subscription.toJSON(),
    ...(knowsReminders && { groupReminderProtocol: 1 }),
  });
  if (knowsReminders && !(isRecord(reply) && reply.groupReminderProtocol === 1))
    throw new Error("Сервер не подтвердил протокол напоминаний. Повторите подключение уведомлений.");
  return reply;
}
