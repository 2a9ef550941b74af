/*
 * Queues, sends and retries pushes for new messages and keeps the browsers' subscriptions. An
 * insert into messages fires the trigger, which puts one row per subscribed session into pushes.
 * sendNews takes due rows out, and tellOf reads the subscription and the message afresh before
 * pushTo sends. A push that has to wait goes back into the table with a later due time. The test
 * in the routes calls pushTo directly, without the queue.
 */
import { setImmediate } from "node:timers/promises";
import type { Hono } from "hono";
import { cutText } from "../../src/kit/cut-text";
import { previewName } from "../../src/model/attachment-names";
import { choiceOf, readBody, textOf } from "../body";
import { isVisible } from "../chats/inbox";
import { isBlocked } from "../privacy";
import type { Service } from "../service";
import { type Env, needCurrent } from "../session";
import { pushKeys, readSubscription, type Subscription, sendPush } from "./push-sender";

/**
 * Notifies people of messages that they haven't read after a few seconds. Browsers have to show every push, so the
 * service checks right before sending whether the message is still unread.
 */
export const tables = `
  -- A browser takes pushes for one account: a later one takes the address over.
  create table if not exists push_subscriptions (
    session text primary key references sessions (id) on delete cascade,
    endpoint text not null unique,
    p256dh text not null,
    auth text not null,
    -- 1 when its worker supports reminders of groups
    has_reminders integer not null default 0
  ) without rowid;
  create table if not exists pushes (
    message text not null references messages (id) on delete cascade,
    session text not null references sessions (id) on delete cascade,
    due integer not null,
    tries integer not null default 0,
    primary key (message, session)
  ) without rowid;
  create index if not exists pushes_due on pushes (due);`;

/**
 * The joins give one row per session: a reader with two subscribed browsers gets two, a member
 * without a subscription none. A message created at 1,000,000 is due at 1,005,000.
 */
export const triggers = `
  create trigger if not exists message_news after insert on messages begin
    insert into pushes (message, session, due)
      select new.id, sessions.id, new.created + 5000 from members
        join sessions on sessions.account = members.account
        join push_subscriptions on push_subscriptions.session = sessions.id
      where chat = new.chat and members.account <> new.sender;
  end;`;

/** Devices show nothing that ends more than a day ahead. An hour is left for slow clocks. */
const newsMs = 23 * 3_600_000;

/**
 * The test notification is meant for now. It ends later, because a device whose clock is ahead would otherwise take
 * it for expired.
 */
const trialMs = 2 * 3_600_000;

/** The pause between two tries when a push service doesn't answer. */
const pauseMs = (tries: number) => Math.min(3_600_000, 10_000 * 4 ** tries);

interface Due {
  message: string;
  session: string;
  tries: number;
}

interface News {
  id: string;
  sender: string;
  chat: string;
  scope: "chat" | "group";
  section: string;
  body: string;
  /**
   * The message's own expiry or 23 hours after its creation, whichever is earlier. The query needs
   * coalesce here, because SQLite's min() of several values is null as soon as one of them is.
   */
  ends: number;
  media_name: string | null;
  media_mime: string | null;
}

/** SQL: messages that the reader may see, wants to hear about and hasn't read. */
const news = `
  select messages.id, sender, chats.id as chat, scope, section, body,
    min(messages.created + ${newsMs}, coalesce(messages.expires, messages.created + ${newsMs})) as ends,
    files.name as media_name, files.mime as media_mime
  from messages join chats on chats.id = messages.chat
    join members on members.chat = chats.id and members.account = @account
    left join files on files.id = media
  where messages.id = @message and deleted = 0 and messages.created > read_at and messages.created + ${newsMs} > @now
    and status = 'accepted' and (members.expires is null or members.expires > @now)
    and mute_until between 0 and @now and ${isVisible("messages")}
    and not exists (select 1 from marks where message = @message and account = @account and receipt = 2)`;

function payloadOf(message: News, account: string) {
  const common = {
    type: "message",
    message_scope: message.scope,
    message_owner: account,
    message_chat: message.chat,
    event_id: message.id,
    expires: message.ends,
  };
  // For a group, the payload carries identifiers but neither section nor text.
  if (message.scope === "group") return common;
  const text = message.body || previewName(message);
  return { ...common, notification_section: message.section, body: cutText(text, 160) };
}

/**
 * Deleting by endpoint removes one row at most, since endpoints are unique. Pushes still queued
 * for that session then find no reader in tellOf and drop out.
 */
export async function pushTo(service: Service, subscription: Subscription, payload: { expires: number }) {
  const outcome = await sendPush(service.settings, subscription, payload, service.now());
  if (outcome === "gone") service.run("delete from push_subscriptions where endpoint = ?", subscription.endpoint);
  return outcome;
}

/**
 * The row is already deleted from pushes, so each early return drops the push for good. Only the
 * outcome "later" puts it back.
 */
async function tellOf(service: Service, { message, session, tries }: Due): Promise<void> {
  const { one, run, now } = service;
  const reader = one<Subscription & { account: string }>(
    `select endpoint, p256dh, auth, account from push_subscriptions join sessions on id = session
     where session = ? and expires > ?`,
    session,
    now(),
  );
  if (!reader) return;
  const { account } = reader;
  const found = one<News>(news, { message, account, now: now() });
  // A block counts only where the scope is "chat"; in a group the message goes out whatever
  // isBlocked would say.
  if (!found || (found.scope === "chat" && isBlocked(service, account, found.sender))) return;
  if ((await pushTo(service, reader, payloadOf(found, account))) !== "later") return;
  // Selecting from both tables inserts nothing if the message or the session was deleted during
  // the sending; "or ignore" wouldn't cover a broken foreign key. The pause grows from 10 seconds
  // at tries 0 to 640 at 3 and stays at an hour from 5 on. Retries end when the news query no
  // longer finds the message, at the latest 23 hours after its creation.
  run(
    `insert or ignore into pushes (message, session, due, tries)
       select messages.id, sessions.id, ?, ? from messages, sessions where messages.id = ? and sessions.id = ?`,
    now() + pauseMs(tries),
    tries + 1,
    message,
    session,
  );
}

/** The number of pushes before other requests get their turn. Encrypting thousands in a row would block the service. */
const handful = 20;

export async function inHandfuls<Item>(items: readonly Item[], send: (item: Item) => Promise<void>): Promise<void> {
  for (let start = 0; start < items.length; start += handful) {
    await Promise.all(items.slice(start, start + handful).map(send));
    // Awaiting settled promises alone would keep the event loop busy; this lets waiting requests
    // run between two handfuls.
    await setImmediate();
  }
}

/**
 * Choosing and deleting in one statement gives parallel runs of sendNews different rows. The limit
 * has to stay equal to handful, because the loop there takes a full batch as a sign of more.
 */
const takeDue = `
  delete from pushes where (message, session) in (select message, session from pushes where due <= ? limit ${handful})
  returning message, session, tries`;

/**
 * Sends all pushes that are due. Each is removed from the list before it is sent, so that a killed service never
 * sends it twice.
 */
export async function sendNews(service: Service): Promise<void> {
  let due: Due[];
  do {
    // The clock is read again for each batch. With 45 due pushes the batches are 20, 20 and 5, and
    // the short one ends the loop.
    due = service.all<Due>(takeDue, service.now());
    await inHandfuls(due, (one) => tellOf(service, one));
  } while (due.length === handful);
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, now } = service;

  app.get("/api/push", (context) => {
    const { publicKey } = pushKeys(service.settings.data);
    return context.json({ enabled: true, publicKey, groupReminderProtocol: 1 });
  });

  app.post("/api/push", async (context) => {
    const form = await readBody(context);
    const { session, account } = context.var;
    switch (choiceOf(form.action, ["subscribe", "test", "remove"])) {
      case "subscribe": {
        const { endpoint, p256dh, auth } = readSubscription(form.subscription);
        needCurrent(service, session);
        const hasReminders = form.groupReminderProtocol === 1;
        // Replaces up to two rows: the session's earlier subscription, and the one of another
        // session that had the same endpoint.
        run(
          "insert or replace into push_subscriptions (session, endpoint, p256dh, auth, has_reminders) values (?, ?, ?, ?, ?)",
          session.id,
          endpoint,
          p256dh,
          auth,
          hasReminders ? 1 : 0,
        );
        return context.json({ ok: true, ...(hasReminders && { groupReminderProtocol: 1 }) });
      }
      // Reaches the subscriptions of all sessions of this account, not just the current one, but
      // none of another account. It answers ok even if nothing matched.
      case "remove":
        run(
          "delete from push_subscriptions where endpoint = ? and session in (select id from sessions where account = ?)",
          textOf(form.endpoint, 2000),
          account,
        );
        return context.json({ ok: true });
      case "test": {
        const own = one<Subscription>("select * from push_subscriptions where session = ?", session.id);
        const payload = { type: "message", body: "Уведомления подключены.", expires: now() + trialMs };
        // Without a subscription nothing is sent. The outcome "later" also counts as not accepted,
        // and no retry follows.
        return context.json({ accepted: own !== undefined && (await pushTo(service, own, payload)) === "accepted" });
      }
    }
  });
}
