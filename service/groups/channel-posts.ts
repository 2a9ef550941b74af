/*
 * Keeps and serves what stands under the posts of a channel: the owner's choice of buttons, the
 * lanes of entries, a linked poll and the way to write to the author. The routes find their post
 * through openPost, which checks access to the channel and reads the buttons, and then test the
 * button they need. The history takes the same buttons, with counts, from postActions for a whole
 * page at once. Both share channel_posts, where a missing row means that no button is on and whose
 * counters addComment keeps in step with channel_comments.
 */
import type { Hono } from "hono";
import { cutText } from "../../src/kit/cut-text";
import { previewName } from "../../src/model/attachment-names";
import type { ChannelPostActions } from "../../src/model/chat-records";
import { type PostLane, postLanes } from "../../src/model/communities";
import { longestMessage } from "../../src/model/longest-texts";
import { idOf, neededText, readBody, textOf } from "../body";
import { type Chat, openChat } from "../chats/chats";
import { isVisible } from "../chats/inbox";
import { oneOf } from "../database";
import { once } from "../once";
import { isBlocked } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { cardRows } from "./chat-cards";

/** What readers write under the posts of a channel. Everybody who can read the channel sees it. */
export const tables = `
  create table if not exists channel_posts (
    post text primary key references messages (id) on delete cascade,
    -- the buttons that the owner has enabled
    comments integer not null default 0,
    discuss integer not null default 0,
    question integer not null default 0,
    direct integer not null default 0,
    poll text,
    -- the numbers of entries, which every page of the history shows
    comments_count integer not null default 0,
    discussion_count integer not null default 0,
    questions_count integer not null default 0
  ) without rowid;
  create table if not exists channel_comments (
    number integer primary key,
    post text not null references channel_posts (post) on delete cascade,
    lane text not null ${oneOf("lane", postLanes)},
    author text not null references accounts (id),
    body text not null
  );
  create index if not exists channel_comments_post on channel_comments (post, lane, number);`;

/**
 * The flags are 0 or 1, since SQLite has no boolean type. `poll` is the result of shownPoll and
 * not the bare column, so it is null for a deleted or expired poll, too.
 */
interface Row {
  post: string;
  comments: number;
  discuss: number;
  question: number;
  direct: number;
  poll: string | null;
  comments_count: number;
  discussion_count: number;
  questions_count: number;
}

/**
 * The media fields come from a left join and are null for a post without a file.
 */
interface Post {
  id: string;
  sender: string;
  body: string;
  media_name: string | null;
  media_mime: string | null;
}

/** The button that opens each section. */
const lanes = { comments: "comments", discussion: "discuss", questions: "question" } as const satisfies Record<
  PostLane,
  keyof ChannelPostActions
>;

const pageSize = 30;

/**
 * Without a row each comparison with 1 is false and pollId becomes null, so a post that the owner
 * hasn't configured has all its sections closed.
 */
const buttonsOf = (row: Row | undefined): ChannelPostActions => ({
  comments: row?.comments === 1,
  discuss: row?.discuss === 1,
  question: row?.question === 1,
  direct: row?.direct === 1,
  pollId: row?.poll ?? null,
});

/** A deleted poll loses its button. */
const shownPoll = `(select id from messages where id = poll and deleted = 0 and (expires is null or expires > @now))`;
const columns = `post, comments, discuss, question, direct, ${shownPoll} as poll,
  comments_count, discussion_count, questions_count`;

/** What appears under the posts on a page of the history, for this reader. */
export function postActions(
  { all, now }: Service,
  chat: Chat,
  account: string,
  posts: readonly string[],
): (post: string) => object | undefined {
  if (chat.format !== "Канал") return () => undefined;
  // One query serves the whole page: the ids travel as a single JSON array that json_each unfolds,
  // and the returned function then looks into the map without touching the database.
  const rows = new Map(
    all<Row>(`select ${columns} from channel_posts where post in (select value from json_each(@posts))`, {
      posts: JSON.stringify(posts),
      now: now(),
    }).map((row) => [row.post, row]),
  );
  const canConfigure = chat.owner === account;
  return (post) => {
    const row = rows.get(post);
    const {
      comments_count: comments = 0,
      discussion_count: discussion = 0,
      questions_count: questions = 0,
    } = row ?? {};
    const buttons = buttonsOf(row);
    // the owner can't write to themselves
    const direct = buttons.direct && !canConfigure;
    // `direct` has to follow the spread, or the stored value would replace the corrected one. It
    // tells whether the button is shown; whether the author accepts messages is decided by
    // canWriteTo in the routes.
    return { ...buttons, direct, canConfigure, counts: { comments, discussion, questions } };
  };
}

/**
 * The two statements belong together, because the history shows the counter and doesn't count the
 * rows. The lane is written into the SQL as part of a column name, such as comments_count, since a
 * name can't be bound as a parameter; PostLane limits it to columns that exist. The post needs its
 * row in channel_posts first, which openLane ensures: without a row each lane is closed.
 */
export function addComment({ run }: Service, post: string, lane: PostLane, author: string, body: string): void {
  run("insert into channel_comments (post, lane, author, body) values (?, ?, ?, ?)", post, lane, author, body);
  run(`update channel_posts set ${lane}_count = ${lane}_count + 1 where post = ?`, post);
}

/** Deletes what was written under posts that no longer exist. */
export function hourly({ run, now }: Service): void {
  // A deleted message stays in its table with deleted = 1, so the cascade from messages doesn't
  // start by itself. Removing the channel_posts row takes its comments along through their own
  // cascade. A post whose expires is null fails the comparison and stays.
  run(
    `delete from channel_posts where post in
       (select id from channel_posts join messages on id = post where deleted = 1 or expires <= ?)`,
    now(),
  );
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  /** Finds the post for somebody who can read its channel. */
  function openPost(
    account: string,
    group: unknown,
    id: unknown,
  ): { chat: Chat; post: Post; buttons: ChannelPostActions } {
    // This check comes first, so that somebody who can't read the channel is refused before the
    // lookup and doesn't learn which posts exist.
    const chat = openChat(service, account, "group", group);
    // The condition on chat ties the post to the group just opened. Without it, a member of one
    // channel could name a post of another.
    const post = one<Post>(
      `select messages.id, sender, body, files.name as media_name, files.mime as media_mime
       from messages left join files on files.id = media
       where messages.id = @id and chat = @chat and deleted = 0 and ${isVisible("messages")}`,
      { id: textOf(id, 100), chat: chat.id, account, now: now() },
    );
    if (chat.format !== "Канал" || !post) throw new Refusal(404, "Публикация удалена.");
    const row = one<Row>(`select ${columns} from channel_posts where post = @id`, { id: post.id, now: now() });
    return { chat, post, buttons: buttonsOf(row) };
  }

  const previewOf = (post: Post, most: number): string => {
    // A post without text is previewed by its file. The length is tested before the cut so that
    // the ellipsis marks shortened texts only: at a limit of 100, a text of exactly 100 comes back
    // as it is.
    const text = post.body || previewName(post);
    return text.length > most ? `${cutText(text, most).trimEnd()}…` : text;
  };

  /** Applies the same rules as for a new personal chat. */
  const canWriteTo = (author: string, account: string): boolean =>
    author !== account &&
    !isBlocked(service, account, author) &&
    one(
      `select 1 from accounts where id = @author and (coalesce(json_extract(profile, '$.allow_messages'), 1)
         or exists (select 1 from chats join messages on chat = chats.id
           where (first, second) in (values (@author, @account), (@account, @author))))`,
      { author, account },
    ) !== undefined;

  app.get("/api/channel-posts/options", (context) => {
    const { account } = context.var;
    const { group, post: id } = context.req.query();
    const { chat, post, buttons } = openPost(account, group, id);
    // The buttons are sent twice, nested and at the top level. canDirect leaves the `direct`
    // button out of account, so both have to be looked at, as the route for direct messages does.
    return context.json({
      actions: buttons,
      ...buttons,
      canConfigure: chat.owner === account,
      canDirect: canWriteTo(post.sender, account),
      access: { checkedAt: now(), expiresAt: chat.access_expires },
      source: { preview: previewOf(post, 300) },
    });
  });

  // A missing or null value becomes an empty object and then ends in the 400 of `wrong`, where
  // destructuring null would throw a TypeError. "No poll" must be said with null; undefined goes
  // to idOf and is refused.
  function readButtons(value: unknown, chat: Chat, account: string): ChannelPostActions {
    const wrong = () => new Refusal(400, "Неверные кнопки публикации.");
    const { comments, discuss, question, direct, pollId } = (value ?? {}) as Record<string, unknown>;
    const flag = (button: unknown): boolean => {
      if (typeof button !== "boolean") throw wrong();
      return button;
    };
    const poll = pollId === null ? null : idOf(pollId, wrong);
    // The poll must stand in the same chat, or the button would lead readers to a group they may
    // not be able to open. An unknown id yields no row, and undefined differs from chat.id, so it
    // gets the same 404.
    if (poll && cardRows(service, "chat_polls", account, { id: poll })[0]?.target !== chat.id) {
      throw new Refusal(404, "Опрос не найден.");
    }
    return {
      comments: flag(comments),
      discuss: flag(discuss),
      question: flag(question),
      direct: flag(direct),
      pollId: poll,
    };
  }

  app.post("/api/channel-posts/options", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const { chat, post } = openPost(account, form.group, form.post);
    if (chat.owner !== account) throw new Refusal(403, "Кнопки настраивает владелец канала.");
    // The form is examined after the ownership, so anybody but the owner gets 403 even for
    // malformed buttons.
    const actions = readButtons(form.actions, chat, account);
    const { comments, discuss, question, direct, pollId } = actions;
    // The update names the buttons and leaves the counters alone. "insert or replace" would delete
    // the old row first, and the cascade would take the comments with it.
    run(
      `insert into channel_posts (post, comments, discuss, question, direct, poll) values (?, ?, ?, ?, ?, ?)
       on conflict (post) do update set comments = excluded.comments, discuss = excluded.discuss,
         question = excluded.question, direct = excluded.direct, poll = excluded.poll`,
      post.id,
      ...[comments, discuss, question, direct].map(Number),
      pollId,
    );
    return context.json({ group: chat.id, post: post.id, actions, ...actions });
  });

  // Reading and writing both pass through here. Closing a section hides its entries but keeps
  // them, so they return when the owner opens it again.
  function openLane(account: string, group: unknown, id: unknown, lane: PostLane): Post {
    const { post, buttons } = openPost(account, group, id);
    if (!buttons[lanes[lane]]) throw new Refusal(403, "Владелец канала закрыл это обсуждение.");
    return post;
  }

  for (const lane of postLanes) {
    const path = `/api/channel-posts/${lane}`;

    // the newest entries come first, and older ones page by page
    app.get(path, (context) => {
      const { group, post: id, before } = context.req.query();
      const post = openLane(context.var.account, group, id, lane);
      // Asks for 31 rows to show 30: the extra one proves that an older page exists. Paging goes
      // by the number of the last entry shown and not by an offset, so new comments don't shift
      // the older pages. A `before` that isn't a number becomes 0 and gives an empty page.
      const rows = all<{ number: number; name: string; body: string }>(
        `select number, name, body from channel_comments join accounts on accounts.id = author
         where post = ? and lane = ? and number < ? order by number desc limit ?`,
        post.id,
        lane,
        before === undefined ? Number.MAX_SAFE_INTEGER : Number(before) || 0,
        pageSize + 1,
      );
      const page = rows.slice(0, pageSize);
      const last = rows.length > pageSize && page.at(-1);
      return context.json({
        comments: page.map(({ name, body }) => ({ name, body })),
        next: last ? { before: String(last.number) } : null,
      });
    });

    app.post(path, async (context) => {
      // `id` is the request key and stays out of the compared body, while the lane goes in: the
      // same key sent to another lane is then a different request and not a repeat.
      const { id, ...form } = await readBody(context);
      const { account } = context.var;
      const body = { lane, ...form };
      // The checks run inside the callback and before addComment, so a refusal leaves nothing
      // written.
      const reply = once(service, { account, call: "channel-comment", key: idOf(id), body }, () => {
        const post = openLane(account, form.group, form.post, lane);
        const text = neededText(form.body, longestMessage, "Текст");
        addComment(service, post.id, lane, account, text);
        return { ok: true };
      });
      return context.json(reply);
    });
  }

  app.get("/api/channel-posts/poll", (context) => {
    const { group, post } = context.req.query();
    // openPost reads the id through shownPoll, so a poll that was deleted after being chosen ends
    // in this 404, too.
    const { pollId } = openPost(context.var.account, group, post).buttons;
    if (!pollId) throw new Refusal(404, "У публикации нет опроса.");
    return context.json({ id: pollId });
  });

  app.get("/api/channel-posts/direct", (context) => {
    const { account } = context.var;
    const { group, post: id } = context.req.query();
    const { post, buttons } = openPost(account, group, id);
    // The button and the author must both allow it. A profile without allow_messages counts as 1;
    // if it is false, a chat between the two that already holds a message still lets the reader
    // write.
    if (!buttons.direct || !canWriteTo(post.sender, account)) {
      throw new Refusal(403, "Автор не принимает личные сообщения по этой публикации.");
    }
    return context.json({ peer: post.sender, source: { message: previewOf(post, 100) } });
  });
}
