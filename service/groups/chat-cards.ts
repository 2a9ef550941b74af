import type { Hono } from "hono";
import { type CardName, cardNames } from "../../src/model/conversation-cards";
import { idOf, readBody, textOf } from "../body";
import { addMessage, type Chat, openChat } from "../chats/chats";
import { isVisible, needShown } from "../chats/inbox";
import { oneOf } from "../database";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/**
 * Polls, events and live positions belong to a message with the same id, but are read separately from the history.
 * Each page of the history contains the number of their changes, so that devices read them only after a change.
 */
export const tables = `
  create table if not exists card_changes (
    chat text not null references chats (id) on delete cascade,
    kind text not null ${oneOf("kind", cardNames)},
    revision integer not null,
    primary key (chat, kind)
  ) without rowid;`;

/** The most cards in one list. Older ones are read one by one when somebody scrolls to them. */
const mostListed = 100;

/**
 * Opens the conversation of a card for somebody who can see its message. The id of another person's card is treated
 * like an unknown one.
 */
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

/** The message of a card, for every kind of card. */
export interface CardRow {
  id: string;
  scope: string;
  target: string;
  owner: string;
  expires: number | null;
}

/**
 * The rows of `table`, which has the columns `id` and `chat`: the newest ones that the reader can see, or only the
 * one with `id`.
 */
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

/** Whether a message announces a card. Its text can't be changed then. */
export const hasCard = ({ one }: Service, id: string): boolean =>
  one(
    `select 1 from chat_polls where id = @id union all select 1 from chat_events where id = @id
     union all select 1 from live_places where id = @id`,
    { id },
  ) !== undefined;

/** Deletes the cards of messages that nobody can see any more. */
export function clearCards({ run, now }: Service, table: string): void {
  run(`delete from ${table} where (select deleted = 1 or expires <= ? from messages where id = ${table}.id)`, now());
}

/** Call this after every change that readers would notice on a card. */
export function countCard({ run }: Service, chat: string, kind: CardName): void {
  run(
    `insert into card_changes (chat, kind, revision) values (?, ?, 1)
     on conflict (chat, kind) do update set revision = revision + 1`,
    chat,
    kind,
  );
}

/** The numbers of changes for a page of the history; undefined for a conversation without cards. */
export function cardsOf({ all }: Service, chat: string): Record<string, number> | undefined {
  const rows = all<{ kind: string; revision: number }>("select kind, revision from card_changes where chat = ?", chat);
  return rows.length > 0 ? Object.fromEntries(rows.map(({ kind, revision }) => [kind, revision])) : undefined;
}

export interface CardRoutes<Row> {
  path: string;
  kind: CardName;
  table: string;
  /** The text for a card that no longer exists. */
  missing: string;
  /** Returns the rows as a reader gets them. */
  show(rows: (CardRow & Row)[], account: string): object[];
  /** Checks a form, and returns the text of the message and the columns of the card. */
  create(form: Record<string, unknown>): { body: string; row: Row };
  /**
   * Changes a card, and returns whether readers would notice it. `isManager` means that the card or the group
   * belongs to the account.
   */
  change(row: CardRow & Row, by: { account: string; isManager: boolean }, form: Record<string, unknown>): boolean;
}

/** Adds the two routes for a kind of card: one for reading, one for all changes. */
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
