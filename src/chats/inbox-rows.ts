import { isRecord } from "../kit/records";
import type { App } from "../shell/app";
import type { InboxRow } from "./chat-records";
import { type DemoFavoriteChats, demoFavoriteChats } from "./demo-favorite-chats";
import { ownRow } from "./own-row";

const isInboxRow = (value: unknown): value is InboxRow =>
  isRecord(value) && typeof value.id === "string" && (value.scope === "chat" || value.scope === "group");

/** On a slow line the device answers first, with a copy from before a change. Not for longer than this. */
const changeHoldsMs = 30_000;

/** What was changed here, until the server's list shows it. */
interface RowChange {
  id: string;
  fields: Partial<InboxRow>;
  until: number;
}

/** Flags come as numbers, too. */
const plain = (value: unknown): unknown => (typeof value === "boolean" ? Number(value) : value);

const isShown = (row: InboxRow, fields: Partial<InboxRow>): boolean =>
  Object.entries(fields).every(([name, value]) => plain(row[name as keyof InboxRow]) === plain(value));

/** The rows of the chat list in `state`, as the server last gave them to this account. */
export function createInboxRows(
  { api, state, getOwner }: App,
  favorites: DemoFavoriteChats = demoFavoriteChats,
  now = Date.now,
) {
  let loadedFor: string | null = null;
  let asked = 0;
  let shown = 0;
  /** What the rows were made from: the same object means that nothing has changed. */
  let latest: unknown;
  let changes: RowChange[] = [];

  function applyChanges(rows: InboxRow[]): void {
    changes = changes.filter(({ id, fields, until }) => {
      const row = ownRow(rows, id);
      if (!row || now() >= until || isShown(row, fields)) return false;
      Object.assign(row, fields);
      return true;
    });
  }

  return {
    /** The rows on the screen are this account's own. */
    isLoaded: () => loadedFor !== null && loadedFor === getOwner(),

    change(id: string, fields: Partial<InboxRow>): void {
      const row = ownRow(state.chats, id);
      if (!row) return;
      Object.assign(row, fields);
      const isOther = (change: RowChange) =>
        change.id !== id || !Object.keys(fields).some((name) => name in change.fields);
      changes = [...changes.filter(isOther), { id, fields, until: now() + changeHoldsMs }];
    },

    /** What was marked in another window shows with the next answer. */
    followMarks(): void {
      favorites.expire();
      latest = undefined;
    },

    /** Answers false when the account changed meanwhile. While nothing is new, `state.chats` stays the same list. */
    async load(): Promise<boolean> {
      const owner = getOwner();
      const number = ++asked;
      const [reply] = await Promise.all([api("inbox", undefined, owner), owner && favorites.prepare(owner)]);
      if (!owner || owner !== getOwner()) return false;
      // a later question was answered already: this reply may not know the conversation that was just begun
      if (number < shown && loadedFor === owner) return true;
      if (!Array.isArray(reply)) throw new Error("Не удалось загрузить данные");
      shown = number;
      if (reply === latest && loadedFor === owner) return true;
      latest = reply;
      const rows = favorites.apply(owner, reply.filter(isInboxRow));
      applyChanges(rows);
      // the open conversation keeps its row, and what is being written in it is newer than the server's copy
      const open = loadedFor === owner ? ownRow(state.chats, state.chat) : undefined;
      const place = open ? rows.findIndex((row) => row.id === open.id) : -1;
      if (open && place >= 0) rows[place] = Object.assign(open, rows[place], { draft: open.draft });
      state.chats = rows;
      loadedFor = owner;
      return true;
    },
  };
}
