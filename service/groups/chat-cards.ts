import type { Hono } from "hono";
import { idOf, readBody, textOf } from "../body";
import { addMessage, type Chat, openChat } from "../chats/chats";
import { isVisible, needShown } from "../chats/inbox";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/**
 * Polls, events and live places hang on a message of their own id, and are read apart from the history. It tells with each
 * page how often they have changed, so that nobody asks for them while they stay the same.
 */
export const tables = `
  create table if not exists card_changes (
    chat text not null references chats (id) on delete cascade,
    kind text not null check (kind in ('polls', 'events', 'places')),
    revision integer not null,
    primary key (chat, kind)
  ) without rowid;`;

export type CardKind = "polls" | "events" | "places";

/** Of a list: older ones are read one by one, where somebody has scrolled up to them. */
const mostListed = 100;

/** The conversation of a card, for whoever still sees its message. An id of somebody else's is like one that is not there. */
export function openCard(service: Service, account: string, id: unknown): Chat {
  const message = textOf(id, 100);
  const place = service.one<{ scope: string; target: string }>(
    "select scope, chats.id as target from messages join chats on chats.id = chat where messages.id = ?",
    message,
  );
  const chat = openChat(service, account, place?.scope, place?.target);
  needShown(service, account, message);
  return chat;
}

/** What every card tells of its message. */
export interface CardRow {
  id: string;
  scope: string;
  target: string;
  owner: string;
  expires: number | null;
}

/** The rows of `table`, which has the columns `id` and `chat`: the newest that a reader sees there, or this one alone. */
export function cardRows<Row>(
  { all, now }: Service,
  table: string,
  account: string,
  place: { chat: string } | { id: string },
): (CardRow & Row)[] {
  return all<CardRow & Row>(
    `select ${table}.*, scope, chats.id as target, sender as owner, expires
     from ${table} join messages on messages.id = ${table}.id join chats on chats.id = ${table}.chat
     where ${"id" in place ? `${table}.id = @id` : `${table}.chat = @chat`} and deleted = 0 and ${isVisible("messages")}
     order by messages.created desc limit ${mostListed}`,
    { account, now: now(), ...place },
  );
}

/** The text of such a message announces the card, and stays as it is. */
export const hasCard = ({ one }: Service, id: string): boolean =>
  one(
    `select 1 from chat_polls where id = @id union all select 1 from chat_events where id = @id
     union all select 1 from live_places where id = @id`,
    { id },
  ) !== undefined;

/** Of messages that nobody sees any more. */
export function clearCards({ run, now }: Service, table: string): void {
  run(`delete from ${table} where (select deleted = 1 or expires <= ? from messages where id = ${table}.id)`, now());
}

/** With every change that a reader of the conversation would see on a card. */
export function countCard({ run }: Service, chat: string, kind: CardKind): void {
  run(
    `insert into card_changes (chat, kind, revision) values (?, ?, 1)
     on conflict (chat, kind) do update set revision = revision + 1`,
    chat,
    kind,
  );
}

/** For a page of the history; undefined where a conversation has no cards. */
export function cardsOf({ all }: Service, chat: string): Record<string, number> | undefined {
  const rows = all<{ kind: string; revision: number }>("select kind, revision from card_changes where chat = ?", chat);
  return rows.length > 0 ? Object.fromEntries(rows.map(({ kind, revision }) => [kind, revision])) : undefined;
}

export interface CardRoutes<Row> {
  path: string;
  kind: CardKind;
  table: string;
  /** The sentence for one that is gone. */
  missing: string;
  /** What a reader gets of the rows. */
  show(rows: (CardRow & Row)[], account: string): object[];
  /** Checks a form: the text of the message, and the columns of the card. */
  create(form: Record<string, unknown>): { body: string; row: Row };
  /** Answers whether a reader would see a difference. `isManager`: the card or the group is this account's. */
  change(row: CardRow & Row, by: { account: string; isManager: boolean }, form: Record<string, unknown>): boolean;
}

/** The two routes of a kind of card: reads of a conversation or of one card, and everything that people do with them. */
export function cardRoutes<Row extends object>(app: Hono<Env>, service: Service, kind: CardRoutes<Row>): void {
  const { table } = kind;

  function rowOf(account: string, id: string): CardRow & Row {
    const [row] = cardRows<Row>(service, table, account, { id });
    if (!row) throw new Refusal(404, kind.missing);
    return row;
  }

  app.get(kind.path, (context) => {
    const { account } = context.var;
    const { id, scope, target } = context.req.query();
    if (id === undefined) {
      const { id: chat } = openChat(service, account, scope, target);
      return context.json(kind.show(cardRows<Row>(service, table, account, { chat }), account));
    }
    openCard(service, account, id);
    return context.json(kind.show([rowOf(account, id)], account)[0]);
  });

  app.post(kind.path, async (context) => {
    const { id: given, ...form } = await readBody(context);
    const { account } = context.var;
    const id = idOf(given);
    if (form.action === "create") {
      const apply = () => {
        const chat = openChat(service, account, form.scope, form.target);
        const { body, row } = kind.create(form);
        addMessage(service, account, chat, { id, body });
        insertRow(service, table, { ...row, id, chat: chat.id });
        countCard(service, chat.id, kind.kind);
        return { ok: true };
      };
      return context.json(once(service, { account, call: kind.kind, key: id, body: form }, apply));
    }
    service.atomic(() => {
      const chat = openCard(service, account, id);
      const row = rowOf(account, id);
      const isManager = row.owner === account || chat.owner === account;
      if (kind.change(row, { account, isManager }, form)) countCard(service, chat.id, kind.kind);
    });
    return context.json(kind.show([rowOf(account, id)], account)[0]);
  });
}
