import type { DBSchema } from "idb";
import { createChain } from "../kit/chain";
import { keepConnection } from "../kit/database-connection";
import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import { isId, type PushPayload, personalNotification, webPushTarget } from "./web-push-route";

/**
 * Shows pushes as notifications. A push service may deliver one twice, so the pushes of groups that were shown are
 * remembered until they expire, as digests without names.
 */

const dayMs = 86_400_000;

interface LedgerSchema extends DBSchema {
  /** The tags of shown notifications, each with the time until which it must not be shown again. */
  shown: { key: string; value: number };
}

export function createPushDisplayLedger(name = "quilba-demo-push-display-v1") {
  const connect = keepConnection<LedgerSchema>(name, {
    version: 1,
    upgrade: (database) => void database.createObjectStore("shown"),
    blocked: "Notification storage blocked",
  });
  return {
    async has(tag: string, now: number): Promise<boolean> {
      return ((await (await connect()).get("shown", tag)) ?? 0) > now;
    },
    async remember(tag: string, expires: number, now: number): Promise<void> {
      const transaction = (await connect()).transaction("shown", "readwrite");
      for await (const row of transaction.store) if (row.value <= now) await row.delete();
      await transaction.store.put(expires, tag);
      await transaction.done;
    },
  };
}

export type PushDisplayLedger = ReturnType<typeof createPushDisplayLedger>;

export interface WebPushDisplayOptions {
  registration: Pick<ServiceWorkerRegistration, "showNotification">;
  title?: string;
  /** The text for a push without one. */
  fallback?: string;
  ledger?: PushDisplayLedger;
  clock?: () => number;
}

interface GroupNews {
  kind: "group" | "reminder";
  text: string;
  identity: unknown[];
}

function readGroupNews(payload: PushPayload): GroupNews | null {
  const event = payload.event_id ?? payload.id;
  if (payload.type === "group_access_reminder")
    return {
      kind: "reminder",
      text: "Срок доступа к группе скоро закончится.",
      identity: [payload.reminder_owner, payload.reminder_group, event],
    };
  if (payload.message_scope !== "group") return null;
  return {
    kind: "group",
    text: "Новое сообщение — откройте QUILBA.",
    identity: [payload.message_owner, payload.message_chat, event],
  };
}

/** Shows one push after the other. Answers whether a notification was shown. */
export function createWebPushDisplay({
  registration,
  title = "QUILBA",
  fallback = "Откройте QUILBA",
  ledger = createPushDisplayLedger(),
  clock = Date.now,
}: WebPushDisplayOptions): (payload: unknown) => Promise<boolean> {
  const inTurn = createChain();

  async function display(payload: PushPayload): Promise<boolean> {
    const { expires, message_scope: scope } = payload;
    const isOver = () => expires !== undefined && !(Number.isSafeInteger(expires) && Number(expires) > clock());
    if (isOver() || (scope !== undefined && scope !== "chat" && scope !== "group")) return false;
    const notification = personalNotification(payload, fallback);
    const news = readGroupNews(payload);
    if (!news) {
      await registration.showNotification(title, notification);
      return true;
    }
    if (
      !webPushTarget(payload) ||
      typeof expires !== "number" ||
      expires > clock() + dayMs ||
      !isId(news.identity[2], 100)
    )
      return false;
    const tag = `quilba-${news.kind}-${await textDigest(JSON.stringify(news.identity))}`;
    // if the ledger fails, the tag still prevents two notifications side by side
    const isKnown = await ledger.has(tag, clock()).catch(orElse(false));
    if (isKnown || isOver()) return false;
    await registration.showNotification(title, { ...notification, body: news.text, tag });
    await ledger.remember(tag, expires, clock()).catch(unheard);
    return true;
  }

  return (payload) => inTurn(() => display(isRecord(payload) ? payload : {}));
}
