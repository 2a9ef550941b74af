import type { Hono } from "hono";
import { cutText } from "../../src/kit/cut-text";
import { previewName } from "../../src/model/attachment-names";
import { invitationsHeader } from "../../src/model/chat-records";
import { readInvitations } from "../groups/groups";
import { tagOf } from "../light-replies";
import { isApart, visiblePhone } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { revisionFor } from "./thread-revisions";

/**
 * Only the columns that the handler touches. The query selects more, such as `unread` and
 * `revision`, and those pass to the answer through the rest spread without a type here.
 */
interface Row {
  id: string;
  scope: string;
  peer: string | null;
  name: string;
  format: string;
  /**
   * Comes from a left join and is null at run time while the chat has no visible message, which is
   * why its readers fall back with `??`.
   */
  updated: number;
  created: number;
  sender: string | null;
  sender_name: string | null;
  body: string | null;
  deleted: number;
  expires: number | null;
  media_name: string | null;
  media_mime: string | null;
  /** The last entry on the page of a forum. */
  entry_created: number | null;
  entry_author: string | null;
  entry_name: string | null;
  entry_title: string | null;
  entry_body: string | null;
  unread_entries: number;
  entries_read_at: number;
  /** Who waits to be let into the reader's own community. */
  requests: number | null;
}

/** SQL: whether a reader still sees the message. */
export const isVisible = (message: string) => `
  (${message}.expires is null or ${message}.expires > @now) and not exists (
    select 1 from marks where marks.message = ${message}.id and marks.account = @account and hidden = 1)`;

/** Fails when the account can't see the message that it wants to act on. */
export function needShown({ one, now }: Service, account: string, id: string): void {
  // `deleted = 0` is asked separately, because `isVisible` covers only expiry and hiding: the
  // inbox goes on showing a deleted message as a notice.
  const sql = `select 1 from messages where id = @id and deleted = 0 and ${isVisible("messages")}`;
  if (!one(sql, { id, account, now: now() })) throw new Refusal(404, "Сообщение удалено.");
}

/**
 * The large number stands for "no end": SQLite's two-argument min gives null when either side is
 * null, so nulls are replaced first and `nullif` restores null when both were missing. A message
 * without expiry and a membership ending at 5000 give 5000. The last sort key repeats the sum
 * behind `updated` in the handler; change them together, or the order won't match the times shown.
 */
const inboxQuery = `
  select chats.id, scope, ttl, chats.owner, format, context, section as notification_section, chats.created,
    draft, draft_revision, theme, mute_until, members.pinned, favorite, archived, read_at,
    case scope when 'group' then chats.title else peers.name end as name, chats.title,
    peers.id as peer, coalesce(peers.nickname, '') as nickname, ${visiblePhone("peers")} as phone,
    coalesce(json_extract(peers.profile, '$.city'), chats.city) as city,
    coalesce((select revision from avatars where account = peers.id), '') as avatar_revision,
    last.created as updated, last.sender, senders.name as sender_name, last.body, last.deleted,
    -- when the last message expires or the member's access ends, whichever comes first
    nullif(min(coalesce(last.expires, 9000000000000000), coalesce(members.expires, 9000000000000000)), 9000000000000000) as expires,
    files.name as media_name, files.mime as media_mime,
    (select count(*) from messages unread where chat = chats.id and unread.created > read_at
      and sender <> @account and deleted = 0 and ${isVisible("unread")}) as unread,
    case chats.format when 'Форум' then (select count(*) from discussions fresh
      where fresh.chat = chats.id and fresh.created > entries_read_at and author <> @account) end as unread_entries,
    entries_read_at,
    entry.created as entry_created, entry.author as entry_author, writers.name as entry_name,
    entry.title as entry_title, entry.body as entry_body,
    ${revisionFor("chats.id", "@account")} as revision,
    case when chats.owner = @account then
      (select count(*) from members asking where asking.chat = chats.id and asking.status = 'pending') end as requests
  from members join chats on chats.id = members.chat
    left join accounts peers on peers.id = case first when @account then second else first end
    left join messages last on last.id = (select id from messages newest
      where chat = chats.id and ${isVisible("newest")} order by newest.created desc limit 1)
    left join accounts senders on senders.id = last.sender
    left join files on files.id = last.media
    left join discussions entry on entry.id = case chats.format when 'Форум' then
      (select id from discussions newest where newest.chat = chats.id order by newest.created desc limit 1) end
    left join accounts writers on writers.id = entry.author
  -- demo groups are on a page of their own
  where members.account = @account and chats.id not like 'demo-group-%' and status = 'accepted' and (members.expires is null or members.expires > @now)
    and not ${isApart("peers.id", "@account")}
  order by members.pinned desc,
    max(coalesce(last.created, chats.created), coalesce(entry.created, 0)) desc`;

/**
 * Runs of whitespace, line breaks included, shrink to one space before the cut, so they don't use
 * up the limit.
 */
const oneLine = (text: string): string => cutText(text.replace(/\s+/g, " "), 200);

/** Whether the last thing in a forum was written on its page, and not in its conversation. */
const endsOnPage = ({ entry_created, updated }: Row): boolean => (entry_created ?? 0) > (updated ?? 0);

/** The last message as one line; in a group it begins with the author. */
function previewOf(row: Row, account: string): string {
  if (endsOnPage(row)) {
    const writer = row.entry_author === account ? "Вы" : row.entry_name?.split(" ")[0];
    // Empty parts are dropped before joining, so an entry with only a title gets no trailing ". ".
    return `${writer}: ${oneLine([row.entry_title, row.entry_body].filter(Boolean).join(". "))}`;
  }
  // A null body means that the join found no visible message. A media message without words has an
  // empty string instead and gets its line from `previewName` below.
  if (row.body === null) return "";
  if (row.deleted) return "Сообщение удалено";
  const text = oneLine(row.body) || previewName(row);
  // In a conversation of two and in a channel the author is clear from the chat's name, so no
  // prefix is added.
  if (row.scope === "chat" || row.format === "Канал") return text;
  return `${row.sender === account ? "Вы" : row.sender_name?.split(" ")[0]}: ${text}`;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { all, now } = service;
  app.get("/api/inbox", (context) => {
    const { account } = context.var;
    // The clock is read once for the whole query, so the last message and the unread count are
    // judged at the same moment.
    const rows = all<Row>(inboxQuery, { account, now: now() });
    // a page that polls this list reads the invitations only when the header is another one
    const invitations = readInvitations(service, account);
    if (invitations.length > 0) context.header(invitationsHeader, tagOf(Buffer.from(JSON.stringify(invitations))));
    return context.json(
      rows.map((row) => {
        // These three lines name columns in order to keep them out of `shown`. A column newly
        // added to the query goes to the client unless it is named here.
        const { created, sender, sender_name, body, deleted, expires, media_name, media_mime, requests, ...more } = row;
        const { entry_created, entry_author, entry_name, entry_title, entry_body, ...others } = more;
        const { unread_entries, entries_read_at, ...shown } = others;
        // Later keys win over the spread: `updated` is still in `shown`, perhaps as null, and the
        // last key replaces it. A chat created at 100 with no message and a forum entry at 250
        // gets 250. `requests` of null or 0 spreads nothing, so the key is then absent.
        return {
          ...shown,
          // pages that count only messages go on with `unread`
          ...(row.format === "Форум" && { unread_entries, entries_read_at }),
          ...(requests && { requests }),
          preview: previewOf(row, account),
          preview_expires: expires,
          updated: Math.max(row.updated ?? created, entry_created ?? 0),
        };
      }),
    );
  });
}
