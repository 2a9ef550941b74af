/*
 * Answers reads of a chat's history in three forms: pages with fixed borders that a device stores,
 * pages of search results, and windows for the screen. The route opens the chat for the account,
 * picks the form from the query string, and runs one of the shared queries, which differ in range,
 * order and limit. The rows, put oldest first, then pass through complete, which adds reactions,
 * receipts, quotes and post actions. Cursors handed out in one answer come back as before or after
 * in a later request, so what is written here has to stay readable for readCursor.
 */
import type { Hono } from "hono";
import { postActions } from "../groups/channel-posts";
import { cardsOf } from "../groups/chat-cards";
import { createPhotoSizes } from "../media/photo-size";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { type Chat, openChat } from "./chats";
import { isVisible } from "./inbox";

/** The number of messages in a window on the screen. */
const windowSize = 50;
/** The number of messages on a plain page. It is large, so that a device needs few requests for a whole history. */
const pageSize = 250;

const capabilities = { windowedHistory: 1, replies: 1, demoReceipts: 1, demoGroupReceipts: 1 };

/** A position between two messages, as devices store it. */
type Cursor = [created: number, id: string];

/**
 * What complete needs to know of a row. It takes the reply_ columns out, except reply_to, and
 * passes on the others, also those that the query selects but that aren't named here.
 */
interface Row {
  id: string;
  sender: string;
  created: number;
  deleted: number;
  media: string | null;
  media_mime: string;
  reply_to: string | null;
  reply_available: number;
  reply_name: string | null;
  reply_body: string | null;
  reply_media: string | null;
  reply_expires: number | null;
}

/**
 * The conditions on the quoted original stand in its join, not in the where clause. When it is
 * deleted, not visible or of another chat, the reply itself still comes, with reply_available 0
 * and nulls for the quote. The queries below append to this text, so it has to end within its
 * where clause.
 */
const columns = `
  select shown.id, shown.sender, senders.name as name, shown.body, shown.created, shown.edited, shown.deleted,
    shown.forwarded, shown.pinned, shown.expires, shown.media, coalesce(files.mime, '') as media_mime,
    coalesce(files.name, '') as media_name,
    coalesce(mine.favorite, 0) as favorite, shown.reply_to,
    original.id is not null as reply_available, authors.name as reply_name, original.body as reply_body,
    original.media as reply_media, original.expires as reply_expires
  from messages shown join accounts senders on senders.id = shown.sender
    left join files on files.id = shown.media
    left join marks mine on mine.message = shown.id and mine.account = @account
    left join messages original on original.id = shown.reply_to and original.chat = shown.chat
      and original.deleted = 0 and ${isVisible("original")}
    left join accounts authors on authors.id = original.sender
  where shown.chat = @chat and ${isVisible("shown")}`;

const older = `${columns} and shown.created < @from order by shown.created desc limit @limit`;
const newer = `${columns} and shown.created >= @from order by shown.created limit @limit`;
/**
 * Has no limit, because pageToKeep picks both borders by counting. Messages that the reader can't
 * see are counted there but missing here, so a page can hold fewer than 250.
 */
const between = `${columns} and shown.created >= @first and shown.created < @from order by shown.created`;
const matching = `${columns} and shown.created < @from and shown.deleted = 0 and matches(@text, shown.body)
  order by shown.created desc limit @limit`;

/**
 * Only the time is used; the id is checked for its type and dropped. Broken JSON, null and a wrong
 * shape end in the same refusal, because taking null apart throws inside the try as well.
 */
function readCursor(text: string): number {
  try {
    const [created, id] = JSON.parse(text) as Cursor;
    if (Number.isSafeInteger(created) && typeof id === "string") return created;
  } catch {}
  throw new Refusal(400, "Место в переписке не найдено.");
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, now } = service;
  const withPhotoSize = createPhotoSizes(service);

  /** Adds everything that belongs to the messages, with two more queries for the whole page. */
  function complete(rows: Row[], chat: Chat, account: string): Record<string, unknown>[] {
    // One JSON parameter holds any number of ids, so the text of the query is the same for an
    // empty and a full page.
    const idsOf = (some: Row[]) => JSON.stringify(some.map((row) => row.id));
    const reactions = all<{ message: string; emoji: string; count: number; mine: number }>(
      `select message, reaction as emoji, count(*) as count, max(account = ?) as mine from marks
       where message in (select value from json_each(?)) and reaction is not null
       group by message, reaction order by count desc, emoji`,
      account,
      idsOf(rows),
    );
    // only the sender sees them, so that nobody else causes a count of all readers of a channel
    const receipts = new Map(
      all<{ message: string; delivered: number; read: number }>(
        `select message, count(*) as delivered, sum(receipt = 2) as read from marks
         where message in (select value from json_each(?)) and receipt > 0 and account <> ? group by message`,
        idsOf(rows.filter(({ sender }) => sender === account)),
        account,
      ).map((row) => [row.message, row]),
    );
    const actionsOf = postActions(
      service,
      chat,
      account,
      rows.map((row) => row.id),
    );

    return rows.map(({ reply_available, reply_name, reply_body, reply_media, reply_expires, ...message }) => {
      const { delivered = 0, read = 0 } = receipts.get(message.id) ?? {};
      // A group gets numbers, other chats get one word, in which reading outweighs delivery:
      // delivered 1 and read 1 give "read", 1 and 0 give "delivered", and no receipts at all give
      // "sent".
      const own =
        chat.scope === "group"
          ? { groupReceipts: { delivered, read } }
          : { receipt: read ? "read" : delivered ? "delivered" : "sent" };
      // When the quote can't be shown, the device still learns its id and that it isn't available;
      // name and body are then empty strings instead of null.
      const reply = {
        id: message.reply_to,
        available: reply_available === 1,
        name: reply_name ?? "",
        body: reply_body ?? "",
        media: reply_media,
        expires: reply_expires,
      };
      // Spreading false adds no field. So reply is there just for replies, receipts just for the
      // account's own messages, and actions just for messages that aren't deleted.
      return {
        ...withPhotoSize(message),
        reactions: reactions
          .filter((reaction) => reaction.message === message.id)
          .map(({ emoji, count, mine }) => ({ emoji, count, mine: mine === 1 })),
        ...(message.reply_to !== null && { reply }),
        ...(message.sender === account && own),
        ...(!message.deleted && { channelPostActions: actionsOf(message.id) }),
      };
    });
  }

  // Counts all messages of the chat, also those that the reader can't see, so the borders of pages
  // don't depend on who reads.
  const countBefore = (chat: string, created: number): number =>
    one<{ count: number }>("select count(*) as count from messages where chat = ? and created < ?", chat, created)
      ?.count ?? 0;
  // The index starts at 0 and runs over the same messages as countBefore. Past the last one there
  // is no row, and the result is null.
  function cursorAt(chat: string, index: number): string | null {
    const place = one<{ created: number; id: string }>(
      "select created, id from messages where chat = ? order by created limit 1 offset ?",
      chat,
      index,
    );
    return place ? JSON.stringify([place.created, place.id]) : null;
  }
  /** The position of the first message on the page that contains this one. */
  const pageStart = (index: number) => Math.floor(index / pageSize) * pageSize;

  /**
   * A page for a device to store. Pages are counted from the first message and hold 250 each, so they stay the same
   * whatever is written later. `since` is the revision that the device has; with it, the answer also names the next
   * older page that has changed.
   */
  function pageToKeep(chat: Chat, account: string, before?: string, since?: string) {
    const from = before ? readCursor(before) : Number.MAX_SAFE_INTEGER;
    const end = countBefore(chat.id, from);
    // The newest message before the cursor has index end - 1; Math.max covers an empty chat. With
    // 500 messages the page starts at 250 and is full. With 520 it starts at 500, but 20 messages
    // are less than a window, so without a cursor the start moves back to 250.
    const last = pageStart(Math.max(0, end - 1));
    // the newest page always fills at least one window
    const start = before || end - last >= windowSize ? last : Math.max(0, last - pageSize);
    // At index 0 nothing older is left. Otherwise this is the page's own first message: the query
    // below includes it, and the next request, which asks for what lies before it, doesn't.
    const nextCursor = start > 0 ? cursorAt(chat.id, start) : null;
    const first = nextCursor ? readCursor(nextCursor) : 0;
    const messages = complete(all<Row>(between, { account, chat: chat.id, now: now(), first, from }), chat, account);
    if (!since) return { messages, nextCursor };
    // Looks only before this page, because the page itself is being sent anyway. max gives null
    // when nothing there has changed.
    const changed = one<{ created: number | null }>(
      `select max(created) as created from messages where chat = @chat and created < @first
         and (revision > @since or sender = @account and receipt_revision > @since)`,
      { chat: chat.id, account, first, since: Number(since) },
    )?.created;
    // A page is asked for by the cursor at its end, so this names the first message of the
    // following page: a change at index 130 gives page start 0 and the cursor of index 250.
    const changedCursor = changed ? cursorAt(chat.id, pageStart(countBefore(chat.id, changed)) + pageSize) : null;
    return { messages, nextCursor, changedCursor };
  }

  app.get("/api/thread", (context) => {
    const { account } = context.var;
    const { scope, target, q, window, around, before, after, since } = context.req.query();
    const chat = openChat(service, account, scope, target);
    if (chat.scope === "group") {
      context.header("x-quilba-group", chat.id);
      context.header("x-quilba-access-checked-at", String(now()));
      context.header("x-quilba-access-expires-at", chat.access_expires === null ? "none" : String(chat.access_expires));
    }
    const read = (query: string, from: number, limit: number, text?: string) =>
      all<Row>(query, { account, chat: chat.id, now: now(), from, limit, ...(text && { text }) });
    // older pages that a device stores contain no counts of cards, so a change of a card leaves them valid
    const common = {
      ttl: chat.ttl,
      capabilities,
      ...(!(before && window !== "1") && { cards: cardsOf(service, chat.id) }),
    };

    if (window !== "1" && !q) return context.json({ ...pageToKeep(chat, account, before, since), ...common });
    if (window !== "1") {
      // Asks for one row more than fits. They come newest first, so of 251 rows slice drops the
      // oldest, which just proves that there is another page.
      const rows = read(matching, before ? readCursor(before) : Number.MAX_SAFE_INTEGER, pageSize + 1, q);
      const page = rows.slice(0, pageSize).reverse();
      const first = page[0];
      // Names the oldest match that is shown, not the dropped one: before excludes its own
      // position, so the next page begins with the dropped one.
      const nextCursor = rows.length > pageSize && first ? JSON.stringify([first.created, first.id]) : null;
      return context.json({ messages: complete(page, chat, account), nextCursor, ...common });
    }

    let rows: Row[];
    if (around) {
      // hidden, expired and deleted messages have a position, too
      const place = one<{ created: number }>("select created from messages where id = ? and chat = ?", around, chat.id);
      if (!place) throw new Refusal(404, "Сообщение не найдено.");
      const half = windowSize / 2;
      // Up to 25 messages before the place and 26 from it on, because newer includes the wanted
      // message itself.
      rows = [...read(older, place.created, half).reverse(), ...read(newer, place.created, half + 1)];
    } else if (after) {
      // Times in cursors are whole numbers, so plus one skips the message that the device already
      // has.
      rows = read(newer, readCursor(after) + 1, windowSize);
    } else {
      rows = read(older, before ? readCursor(before) : Number.MAX_SAFE_INTEGER, windowSize).reverse();
    }
    const first = rows[0];
    const last = rows.at(-1);
    // One visible message before the window tells whether there is more, and its time goes out as
    // previousCreated.
    const previous = first && read(older, first.created, 1)[0];
    const atOldest = !previous;
    // A window without rows counts as being at both ends, and then has no cursors.
    const atNewest = !last || read(newer, last.created + 1, 1).length === 0;
    return context.json({
      messages: complete(rows, chat, account),
      window: {
        beforeCursor: atOldest || !first ? null : JSON.stringify([first.created, first.id]),
        afterCursor: atNewest || !last ? null : JSON.stringify([last.created, last.id]),
        atOldest,
        atNewest,
        previousCreated: previous?.created,
      },
      ...common,
    });
  });
}
