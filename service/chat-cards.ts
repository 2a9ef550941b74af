import type { Service } from "./service";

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
