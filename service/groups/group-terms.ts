/*
 * Lets the owner of a group set when a member's access ends, and reminds the member as that time
 * comes near. The hourly round first marks all due reminders in term_reminders and then pushes
 * them; a mark is taken back when every push has to wait, so that a later round finds the reminder
 * due again. The list of reminders is computed from the members' terms instead, so it doesn't
 * depend on marks or pushes.
 */
import type { Hono } from "hono";
import { lastTime, readBody, textOf, wholeOf } from "../body";
import { type Chat, openChat } from "../chats/chats";
import { inHandfuls, pushTo } from "../push/push";
import type { Subscription } from "../push/push-sender";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * The time until which a member may read a group. The owner sets it, and the member is reminded three days and one
 * day before.
 */
export const tables = `
  -- Reminders that were sent. They are repeated only when the end has changed.
  create table if not exists term_reminders (
    chat text not null references chats (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    kind text not null,
    expires integer not null,
    primary key (chat, account, kind)
  ) without rowid;`;

const dayMs = 86_400_000;

/**
 * A membership that ends within three days, as the query in endings returns it.
 */
interface Ending {
  chat: string;
  account: string;
  title: string;
  expires: number;
}

/**
 * A reminder as the insert into term_reminders returns it. That table has no title, so there is
 * none here.
 */
interface Reminder extends Pick<Ending, "chat" | "account" | "expires"> {
  kind: string;
}

/**
 * Must agree with the case expression in remindOfTerms, or the list and the push would name
 * different kinds. Exactly 24 hours left is "1day", one millisecond more is "3days".
 */
const kindOf = (expires: number, now: number) => (expires - now > dayMs ? "3days" : "1day");

/**
 * The push and the list build the same id for the same reminder. Cutting from the front keeps the
 * end and the kind, which tell the reminders of one group apart.
 */
const idOf = ({ chat, expires }: Pick<Ending, "chat" | "expires">, kind: string) =>
  `${chat}-${expires}-${kind}`.slice(-100);

/** The number of members on a page; those whose time ends first come first. */
const pageSize = 100;

const endings = `
  select chat, account, title, expires from members join chats on chats.id = chat
  where status = 'accepted' and expires > @now and expires <= @now + ${3 * dayMs}`;

/** Sends a reminder. If the push service doesn't answer, the next round tries again. */
async function remind(service: Service, ending: Reminder): Promise<void> {
  const { all, run, now } = service;
  const { chat, account, kind, expires } = ending;
  // The expires in this query is a column of the joined tables, not the end of the member's term.
  const browsers = all<Subscription>(
    `select endpoint, p256dh, auth from push_subscriptions join sessions on id = session
     where account = ? and has_reminders = 1 and expires > ?`,
    account,
    now(),
  );
  // The limit is 23 hours from now. For a term with three days left the notification ends after 23
  // hours; for one with five hours left it ends with the term.
  const payload = {
    type: "group_access_reminder",
    reminder_owner: account,
    reminder_group: chat,
    event_id: idOf(ending, kind),
    // devices don't show a notification that ends more than a day ahead
    expires: Math.min(expires, now() + dayMs - 3_600_000),
  };
  const outcomes = await Promise.all(browsers.map((browser) => pushTo(service, browser, payload)));
  // One browser with another outcome is enough to keep the mark. The check of the length matters
  // because every is true for an empty list: without it, members without a browser would lose
  // their mark and be due in each round.
  if (outcomes.length > 0 && outcomes.every((outcome) => outcome === "later"))
    run("delete from term_reminders where chat = ? and account = ? and kind = ?", chat, account, kind);
}

/**
 * Returns from the insert only the rows that are new or whose end has changed, so an unchanged
 * mark is not sent again. The "where true" keeps SQLite from reading "on conflict" as the
 * condition of a join.
 */
export async function remindOfTerms(service: Service): Promise<void> {
  // when all members of a group have joined on the same day, thousands of reminders are due at once: one transaction
  // marks them all
  const due = service.all<Reminder>(
    `insert into term_reminders (chat, account, kind, expires)
       select chat, account, case when expires - @now > ${dayMs} then '3days' else '1day' end, expires from (${endings})
       where true
     on conflict (chat, account, kind) do update set expires = excluded.expires where expires <> excluded.expires
     returning chat, account, kind, expires`,
    { now: service.now() },
  );
  await inHandfuls(due, (reminder) => remind(service, reminder));
}

/**
 * Doesn't wait for the pushes. The catch is needed because nobody else handles a rejection of this
 * promise.
 */
export function hourly(service: Service): void {
  remindOfTerms(service).catch(console.error);
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  function openOwnGroup(account: string, id: unknown): Chat {
    const group = openChat(service, account, "group", id);
    if (group.owner !== account) throw new Refusal(403, "Сроки доступа назначает владелец группы.");
    return group;
  }

  app.get("/api/group-topics/access", (context) => {
    const { id } = openOwnGroup(context.var.account, context.req.query("group"));
    // Terms that have already ended are listed too, so the owner can find and prolong them.
    const grants = all(
      `select account as memberId, expires as expiresAt from members
       where chat = ? and status = 'accepted' and expires is not null`,
      id,
    );
    return context.json({ grants });
  });

  app.post("/api/group-topics/grant", async (context) => {
    const { group, member, expiresAt: end } = await readBody(context);
    const { account } = context.var;
    const { id } = openOwnGroup(account, group);
    const memberId = textOf(member, 100);
    // The earliest end is one millisecond after the present.
    const expiresAt = wholeOf(end, now() + 1, lastTime, "Выберите будущую дату окончания");
    // Owners can't limit their own access: their id is answered like that of somebody who isn't a
    // member.
    const isMember =
      memberId !== account &&
      one("select 1 from members where chat = ? and account = ? and status = 'accepted'", id, memberId);
    if (!isMember) throw new Refusal(404, "Участник не найден.");
    // The marks in term_reminders stay untouched. Their old end differs from the new one, and this
    // is what causes new reminders.
    run("update members set expires = ? where chat = ? and account = ?", expiresAt, id, memberId);
    return context.json({ memberId, expiresAt });
  });

  app.get("/api/group-topics/reminders", (context) => {
    const { account } = context.var;
    // Without a cursor the list starts at time 0, before every end that the query can return.
    const [after = 0, from = ""] = readCursor(context.req.query("cursor"));
    // Comparing the pair keeps groups that end in the same millisecond from being skipped or
    // repeated between pages. The one row beyond the page only shows whether there is another
    // page.
    const rows = all<Ending>(
      `${endings} and account = @account and (expires, chat) > (@after, @from) order by expires, chat limit ${pageSize + 1}`,
      { now: now(), account, after, from },
    );
    const page = rows.slice(0, pageSize);
    const last = page.at(-1);
    const reminders = page.map((ending) => {
      const kind = kindOf(ending.expires, now());
      const { chat, title, expires } = ending;
      return { id: idOf(ending, kind), groupId: chat, groupName: title, kind, expiresAt: expires };
    });
    // The cursor names the last reminder shown, not the extra row, which therefore opens the next
    // page.
    const nextCursor = rows.length > pageSize && last ? JSON.stringify([last.expires, last.chat]) : undefined;
    return context.json({ reminders, nextCursor });
  });
}

/**
 * Reads the position written by nextCursor, such as [expires, chat]. A missing cursor is an empty
 * list and leaves the defaults to the caller. Broken JSON, a value that isn't a list and wrong
 * types all end in the same refusal.
 */
function readCursor(text = "[]"): [number?, string?] {
  try {
    const [expires, chat] = JSON.parse(text) as unknown[];
    if (expires === undefined) return [];
    if (Number.isSafeInteger(expires) && typeof chat === "string") return [expires as number, chat];
  } catch {}
  throw new Refusal(400, "Место в списке не найдено.");
}
