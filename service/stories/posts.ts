import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { longestPost } from "../../src/model/longest-texts";
import { type PublicationKind, publicationAudiences, publicationKinds } from "../../src/model/publication";
import { mostStatusesADay, readStatusDays, statusDays, statusEnd } from "../../src/model/status-life";
import { choiceOf, idOf, neededText, numberOf, pointOf, readBody, textOf } from "../body";
import { oneOf } from "../database";
import { needOwnFile } from "../media/files";
import { once } from "../once";
import { Refusal } from "../refusal";
import { readPlace } from "../searched-place";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { isShown, isWelcome } from "./publication-privacy";

/** Posts, reels and statuses. A repost is a row that refers to another post in `shared`. */
export const tables = `
  create table if not exists posts (
    id text primary key,
    author text not null references accounts (id) on delete cascade,
    kind text not null ${oneOf("kind", publicationKinds)},
    body text not null default '',
    topic text not null default '',
    audience text not null ${oneOf("audience", publicationAudiences)},
    allow_comments integer not null default 1,
    media text,
    shared text references posts (id) on delete cascade,
    country text not null default '',
    city text not null default '',
    district text not null default '',
    lat real,
    lng real,
    radius real,
    pinned integer not null default 0,
    created integer not null,
    -- only statuses expire
    expires integer
  );
  create index if not exists posts_kind on posts (kind, created);
  create index if not exists posts_author on posts (author, created);
  create index if not exists posts_media on posts (media) where media is not null;
  create index if not exists posts_shared on posts (shared) where shared is not null;
  create index if not exists posts_expires on posts (expires) where expires is not null;
  create table if not exists post_marks (
    post text not null references posts (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    kind text not null check (kind in ('like', 'save')),
    created integer not null,
    primary key (post, kind, account)
  ) without rowid;
  create index if not exists post_marks_account on post_marks (account, kind, created);
  create table if not exists post_comments (
    id text primary key,
    post text not null references posts (id) on delete cascade,
    author text not null references accounts (id) on delete cascade,
    body text not null,
    created integer not null
  );
  create index if not exists post_comments_post on post_comments (post, created);`;

const dayMs = 86_400_000;
const mostPins = 3;
/** The most posts in one answer; a phone can't draw more at once. */
const mostCards = 300;

/**
 * Stands inside a query that has a table named `posts`; the counted table needs a column `post`.
 * Both arguments become SQL text, so they must come from the code.
 */
const countOf = (table: string, more = "") => `(select count(*) from ${table} where post = posts.id ${more})`;
/** SQL: whether `@account` may read the comment. People who have blocked each other don't see each other's comments. */
const isCommentShown = `(post_comments.author = @account or ${isWelcome("post_comments.author")})`;
const isMarked = (kind: string) =>
  `exists (select 1 from post_marks where post = posts.id and kind = '${kind}' and account = @account)`;

/**
 * A row as SQLite returns it: it has no booleans, so `liked` and `saved` are 0 or 1 until
 * `shownPost` converts them.
 */
export interface PostRow {
  id: string;
  author: string;
  kind: PublicationKind;
  created: number;
  topic: string;
  city: string;
  liked: number;
  saved: number;
  /** The titles of the author's folders that keep this status, as JSON; only the author gets them. */
  folders: string | null;
  /**
   * Lets `shownPost` read the flags by name, and covers the columns that aren't listed here.
   */
  [field: string]: unknown;
}

/** The columns of a post as readers get it. A repost has the text and the picture of the original. */
export const postColumns = `posts.id, posts.author, posts.kind, posts.created, posts.expires, posts.pinned,
  posts.shared as shared_id, source.body, source.topic, source.audience, source.allow_comments, source.media,
  coalesce(files.mime, '') as media_mime, coalesce(accounts.name, '') as name,
  coalesce(json_extract(profile, '$.city'), '') as city, coalesce(json_extract(profile, '$.allow_messages'), 1) as allow_messages,
  ${countOf("post_marks", "and kind = 'like'")} as likes, ${countOf("post_comments", `and ${isCommentShown}`)} as comments,
  ${isMarked("like")} as liked, ${isMarked("save")} as saved,
  case when posts.author = @account and posts.kind = 'story' then (
    select nullif(json_group_array(title), '[]') from highlight_items
      join highlight_folders on highlight_folders.id = folder where post = posts.id
  ) end as folders`;
/**
 * For an ordinary post `source` is the row itself, for a repost the original. One join is enough,
 * because a repost of a repost is stored with a reference to the first post. Likes and comments
 * are counted for `posts.id`, so a repost has its own. Posts without a file stay in the result
 * through the left join.
 */
export const postTables = `posts join posts source on source.id = coalesce(posts.shared, posts.id)
  join accounts on accounts.id = posts.author left join files on files.id = source.media`;

/**
 * Columns with 0 or 1 that readers get as booleans. A new column of this sort has to be added
 * here, or the answer contains the number.
 */
const flags = ["liked", "saved", "pinned", "allow_comments", "allow_messages"];
/**
 * `folders` is null for other readers and for statuses in no folder. It becomes undefined, which
 * JSON leaves out.
 */
export const shownPost = (row: PostRow) => ({
  ...row,
  ...Object.fromEntries(flags.map((name) => [name, Boolean(row[name])])),
  folders: row.folders === null ? undefined : JSON.parse(row.folders),
});

/** Deletes expired statuses that aren't in a folder. */
export function hourly({ run, now }: Service): void {
  // Posts and reels have no `expires`, and a comparison with null doesn't hold, so they stay. `not
  // in` works here because `highlight_items.post` can't be null: a single null in that list would
  // keep every row. Marks, comments and reposts of a deleted status go by cascade.
  run("delete from posts where expires <= ? and id not in (select post from highlight_items)", now());
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  /** Finds a post that the account may see, for an answer, a like or a repost. */
  function readPost(id: unknown, account: string): { id: string; author: string; kind: string; shared: string | null } {
    // A hidden post and a missing one give the same 404. Callers need `shared` to get from a
    // repost to its original.
    const post = one<{ id: string; author: string; kind: string; shared: string | null }>(
      `select id, author, kind, shared from posts where id = @id and ${isShown("posts")}`,
      { id: textOf(id, 100), account, now: now() },
    );
    if (!post) throw new Refusal(404, "Публикация недоступна.");
    return post;
  }

  app.get("/api/posts", (context) => {
    // What remains in `query` describes the place and goes to `readPlace`.
    const { kind, saved, mine, q, ...query } = context.req.query();
    const { account } = context.var;
    const wanted = {
      account,
      now: now(),
      kind: kind ?? "post",
      words: q ?? "",
      place: JSON.stringify(readPlace(service, account, query)),
    };
    // `matches` and `is_inside` aren't built into SQLite, so the connection must have them
    // registered. Text and place are those of the original, while the name is that of the person
    // who reposted.
    const isWanted = `matches(@words, source.body, source.topic, accounts.name, '@' || nickname)
      and is_inside(@place, source.country, source.city, source.district)`;
    // `which` stands before an `and` without brackets, so a condition with `or` would need its
    // own. The search for words and place applies to each of the lists below.
    const readPosts = (which: string, order: string) =>
      all<PostRow>(
        `select ${postColumns} from ${postTables} where ${which} and ${isShown("posts")} and ${isWanted} order by ${order}`,
        wanted,
      ).map(shownPost);
    // Own and saved posts come without a limit. If a request asks for both, its own posts win, and
    // `kind` has no effect on either.
    if (mine === "1") return context.json(readPosts("posts.author = @account", "posts.created desc"));
    if (saved === "1") return context.json(readPosts(isMarked("save"), "posts.created desc"));
    // Gives 1 for the reader's own statuses and those of his contacts, so `desc` puts them first.
    // As the limit is applied after sorting, many newer statuses by strangers can't push them out.
    // It contains an `or`, so it is used for sorting and not as `which`.
    const isNear = `posts.author = @account or posts.author in
      (select peer from relations where account = @account and kind = 'contacts')`;
    const first = kind === "story" ? `${isNear} desc, ` : "";
    return context.json(readPosts("posts.kind = @kind", `${first}posts.created desc limit ${mostCards}`));
  });

  // Checks the form and writes the post. It runs inside `once` and `atomic`, so the check of the
  // id, the count of the day and the insert belong together.
  function addPost(account: string, id: string, form: Record<string, unknown>): { expires: number | null } {
    const kind = choiceOf(form.kind, publicationKinds);
    // Trimmed before the check below, so that a text of spaces counts as empty and needs a file.
    const body = textOf(form.body, longestPost).trim();
    const media = textOf(form.media, 100) || null;
    const file = media ? needOwnFile(service, account, media) : undefined;
    if (!body && !file) throw new Refusal(400, "Добавьте текст, фото или видео.");
    if (file && !/^(image|video)\//.test(file.mime)) throw new Refusal(415, "Выберите фотографию или видео.");
    // Refuses a reel without a file as well, since `file?.mime` is then undefined.
    if (kind === "reel" && !file?.mime.startsWith("video/")) throw new Refusal(400, "Выберите видео");
    // Devices choose the ids, so another account may have this one already. The check answers with
    // a code in place of a failed insert.
    if (one("select 1 from posts where id = ?", id))
      throw new Refusal(403, "Такая запись уже есть.", { code: "request-taken" });
    let expires: number | null = null;
    if (kind === "story") {
      // Counts the last 24 hours, not the calendar day: a status published exactly a day ago no
      // longer counts. Rows are counted, so a deleted status frees its place.
      const today = one<{ count: number }>(
        "select count(*) as count from posts where author = ? and kind = 'story' and created > ?",
        account,
        now() - dayMs,
      );
      if ((today?.count ?? 0) >= mostStatusesADay)
        throw new Refusal(422, `За сутки можно опубликовать ${mostStatusesADay} Stories. Повторите позже.`);
      // Without a duration the first of `statusDays` applies.
      expires = statusEnd(now(), choiceOf(readStatusDays(form.duration ?? statusDays[0]), statusDays));
    }
    // The keys are the names of the columns. `shared` and `pinned` are missing and get their
    // defaults, null and 0. Comments are on unless the form says exactly `false`, and a missing
    // radius stays null, while a given one must be from 1 to 40,000.
    const post = {
      id,
      author: account,
      kind,
      body,
      media,
      expires,
      created: now(),
      topic: textOf(form.topic, 100),
      audience: choiceOf(form.audience, publicationAudiences),
      allow_comments: form.allow_comments === false ? 0 : 1,
      country: textOf(form.country, 100).trim(),
      city: textOf(form.city, 100).trim(),
      district: textOf(form.district, 100).trim(),
      ...pointOf(form),
      radius: (form.radius ?? null) === null ? null : numberOf(form.radius, 1, 40_000),
    };
    insertRow(service, "posts", post);
    return { expires };
  }

  app.post("/api/posts", async (context) => {
    const { client_id, ...form } = await readBody(context);
    const { account } = context.var;
    const id = idOf(client_id);
    // The look at `cancelled` comes before `once`. If a post was published, deleted and is then
    // sent again, the device gets `cancelled` and not the stored reply of the first time.
    return context.json(
      atomic(() => {
        // the post was deleted before it arrived: the device learns that nothing is left to send
        if (one("select 1 from cancelled where account = ? and message = ?", account, id))
          return { ok: true, id, expires: now(), cancelled: true };
        // `conflict` is the status for an id that comes again with other content. It matches the
        // 403 in `addPost` for an id taken by another account.
        return once(service, { account, call: "post", key: id, body: form, conflict: 403 }, () => ({
          ok: true,
          id,
          ...addPost(account, id, form),
        }));
      }),
    );
  });

  app.post("/api/posts/delete", async (context) => {
    const id = idOf((await readBody(context)).post);
    const { account } = context.var;
    atomic(() => {
      // A missing post is no error, as it may not have arrived yet. For a post of somebody else
      // the refusal comes before anything is written, so its id isn't noted as cancelled.
      const post = one<{ author: string }>("select author from posts where id = ?", id);
      if (post && post.author !== account) throw new Refusal(404, "Публикация недоступна.");
      // Cascades take the likes, comments, reposts and folder items along.
      run("delete from posts where id = ?", id);
      // a deleted post that is still on its way stays deleted when it arrives
      run("insert or ignore into cancelled (account, message) values (?, ?)", account, id);
    });
    return context.json({ ok: true });
  });

  app.post("/api/posts/react", async (context) => {
    const { post, kind, active } = await readBody(context);
    const { account } = context.var;
    const mark = choiceOf(kind, ["like", "save"]);
    // A new mark needs a post that the account may see. Taking one back doesn't go through
    // `readPost`, so it also works after the post has been hidden from this account. A second like
    // is ignored by the primary key.
    if (active === true)
      run(
        "insert or ignore into post_marks (post, account, kind, created) values (?, ?, ?, ?)",
        readPost(post, account).id,
        account,
        mark,
        now(),
      );
    else run("delete from post_marks where post = ? and account = ? and kind = ?", textOf(post, 100), account, mark);
    return context.json({ ok: true });
  });

  app.post("/api/posts/repost", async (context) => {
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    const reply = once(service, { account, call: "repost", key: idOf(requestId), body: form }, () => {
      const { id, shared } = readPost(form.post, account);
      // `shared ?? id` keeps references one step deep: if B reposts A and C reposts B, the row of
      // C refers to A. The copied `expires` lets the repost of a status end with it. The audience
      // `all` just fills the column, since readers get the one of the original.
      run(
        `insert into posts (id, author, kind, audience, allow_comments, shared, created, expires)
         select ?, ?, 'post', 'all', allow_comments, id, ?, expires from posts where id = ?`,
        randomUUID(),
        account,
        now(),
        shared ?? id,
      );
      return { ok: true };
    });
    return context.json(reply);
  });

  app.post("/api/post-pin", async (context) => {
    const { post, active } = await readBody(context);
    const { account } = context.var;
    const { id, author, kind } = readPost(post, account);
    // `readPost` also finds posts of other people, so the author is checked separately. Statuses
    // can't be pinned.
    if (author !== account || kind === "story") throw new Refusal(403, "Закрепить можно только свою публикацию.");
    atomic(() => {
      // The post itself isn't counted, so pinning it again passes. With a, b and c pinned, c sees
      // two others and is accepted; d sees three and gets 422. Unpinning skips the limit.
      const pinned = all<{ id: string }>(
        "select id from posts where author = ? and pinned = 1 and id <> ?",
        account,
        id,
      );
      if (active === true && pinned.length >= mostPins)
        throw new Refusal(422, `Закрепить можно не больше ${mostPins} публикаций.`);
      run("update posts set pinned = ? where id = ?", active === true ? 1 : 0, id);
    });
    return context.json({ ok: true });
  });

  app.get("/api/posts/comments", (context) => {
    const { account } = context.var;
    const { id } = readPost(context.req.query("post"), account);
    // Uses the same condition as the number in `postColumns`, so the count and the list agree for
    // each reader. The oldest come first, and `rowid` orders those of the same millisecond.
    return context.json(
      all(
        `select name, body from post_comments join accounts on accounts.id = author
         where post = @id and ${isCommentShown} order by post_comments.created, post_comments.rowid`,
        { id, account },
      ),
    );
  });

  app.post("/api/posts/comments", async (context) => {
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    const reply = once(service, { account, call: "post-comment", key: idOf(requestId), body: form }, () => {
      const { id, shared } = readPost(form.post, account);
      // The original decides for its reposts whether comments are allowed, as `postColumns` also
      // shows its setting.
      const isAllowed = one("select 1 from posts where id = ? and allow_comments = 1", shared ?? id);
      if (!isAllowed) throw new Refusal(403, "Автор отключил комментарии");
      // The comment belongs to the post on which it was written: under a repost it gets the id of
      // the repost and doesn't appear at the original.
      run(
        "insert into post_comments (id, post, author, body, created) values (?, ?, ?, ?, ?)",
        randomUUID(),
        id,
        account,
        neededText(form.body, 2000, "Комментарий"),
        now(),
      );
      return { ok: true };
    });
    return context.json(reply);
  });
}
