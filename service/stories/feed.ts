import type { Hono } from "hono";
import { feedModes, newestInFeed, publicationTopics as topics } from "../../src/model/publication";
import { choiceOf, listOf, readBody, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { type PostRow, postColumns, postTables, shownPost } from "./posts";
import { isShown } from "./publication-privacy";

/** The recommendations: posts and reels, sorted by what the reader follows and likes. */
export const tables = `
  create table if not exists feed_choices (
    account text not null references accounts (id) on delete cascade,
    -- authors who are followed or muted, and hidden posts
    kind text not null check (kind in ('follow', 'mute', 'hide')),
    target text not null,
    primary key (account, kind, target)
  ) without rowid;
  create table if not exists feed_preferences (
    account text primary key references accounts (id) on delete cascade,
    interests text not null default '[]',
    personalized integer not null default 1
  ) without rowid;`;

const pageSize = 30;
const dayMs = 86_400_000;

interface Candidate extends PostRow {
  following: number;
  is_near: number;
}

export function routes(app: Hono<Env>, { one, all, run, now }: Service): void {
  // An account without a row gets no interests and a personalized feed, because `undefined !== 0`
  // holds. Only a stored 0 turns the ranking off.
  function preferencesOf(account: string): { interests: string[]; personalized: boolean } {
    const row = one<{ interests: string; personalized: number }>(
      "select interests, personalized from feed_preferences where account = ?",
      account,
    );
    return { interests: JSON.parse(row?.interests ?? "[]") as string[], personalized: row?.personalized !== 0 };
  }

  // Both arguments become part of the SQL text, so they must be fixed words or column names, not
  // values from a request. The column needs its table name, because `feed_choices` has columns of
  // its own called `account`, `kind` and `target`.
  const hasChosen = (kind: string, target: string) =>
    `exists (select 1 from feed_choices where account = @account and kind = '${kind}' and target = ${target})`;

  app.get("/api/feed", (context) => {
    const { account } = context.var;
    const mode = choiceOf(context.req.query("mode") ?? "for_you", feedModes);
    // Text that is no number gives 0, as do negative numbers; "30.7" gives 30.
    const offset = Math.max(0, Math.trunc(Number(context.req.query("offset")) || 0));
    const { interests, personalized } = preferencesOf(account);
    // Muted and hidden posts are left out before the limit, so they don't use up its places. A
    // repost of a status has the kind `post` and is recognized by its `expires` instead. A profile
    // without a city gives null, which counts as not near.
    const rows = all<Candidate>(
      `select ${postColumns}, ${hasChosen("follow", "posts.author")} as following,
         json_extract(profile, '$.city') = (select json_extract(profile, '$.city') from accounts where id = @account) as is_near
       from ${postTables}
       where posts.kind <> 'story' and posts.expires is null and ${isShown("posts")}
         and not ${hasChosen("mute", "posts.author")} and not ${hasChosen("hide", "posts.id")}
         ${mode === "following" ? `and ${hasChosen("follow", "posts.author")}` : ""}
       order by posts.created desc limit ${newestInFeed}`,
      { account, now: now() },
    );
    // Topics are taken from the posts just read: a like on a post that the limit has cut off has
    // no influence.
    const liked = new Set(rows.filter((row) => row.liked || row.saved).map(({ topic }) => topic));
    // Sorted by falling points, because the first reason that holds is the one shown to the
    // reader.
    const reasons: [points: number, reason: string, holds: (row: Candidate) => unknown][] = [
      [4, "вы подписаны на автора", (row) => row.following],
      [3, "ваши интересы", (row) => interests.includes(row.topic)],
      [2, "похоже на то, что вам нравится", (row) => row.topic && liked.has(row.topic)],
      [1, "рядом с вами", (row) => row.is_near],
    ];
    const isRanked = mode === "for_you" && personalized;
    const items = rows.map((row) => {
      // Own posts get no points. A followed author's post on a chosen topic has 4 + 3 = 7 points:
      // five days old, it ranks like one dated two days ahead, before a new post without points.
      const held = isRanked ? reasons.filter(([, , holds]) => row.author !== account && holds(row)) : [];
      // each point counts as much as a day
      const rank = row.created + held.reduce((sum, [points]) => sum + points, 0) * dayMs;
      const { is_near, following, ...post } = row;
      const reason = held[0]?.[1] ?? (row.author === account ? "ваша публикация" : "новая публикация");
      return { rank, post: { ...shownPost(post), following: Boolean(following), reason } };
    });
    // Posts of equal rank keep the order of the query, as the sort is stable. Without ranking the
    // newest stay first.
    if (isRanked) items.sort((a, b) => b.rank - a.rank);
    const end = offset + pageSize;
    // With 65 posts, offset 30 ends at 60 and names 60 as the next one; offset 60 ends at 90 and
    // gives null.
    return context.json({
      items: items.slice(offset, end).map(({ post }) => post),
      next_offset: end < items.length ? end : null,
    });
  });

  // Repeating a choice changes nothing: the primary key ignores a second insert, and deleting a
  // missing row has no effect.
  function saveChoice(account: string, kind: string, target: string, isActive: boolean): void {
    if (isActive)
      run("insert or ignore into feed_choices (account, kind, target) values (?, ?, ?)", account, kind, target);
    else run("delete from feed_choices where account = ? and kind = ? and target = ?", account, kind, target);
  }

  app.post("/api/feed/follow", async (context) => {
    const { peer, active } = await readBody(context);
    const { account } = context.var;
    const author = textOf(peer, 100);
    // `target` has no foreign key, as it holds accounts or posts, so the account is looked up
    // here.
    if (author === account || !one("select 1 from accounts where id = ?", author))
      throw new Refusal(404, "Пользователь не найден.");
    saveChoice(account, "follow", author, active === true);
    return context.json({ ok: true });
  });

  app.post("/api/feed/feedback", async (context) => {
    const { post, action } = await readBody(context);
    const row = one<{ id: string; author: string }>("select id, author from posts where id = ?", textOf(post, 100));
    if (!row) throw new Refusal(404, "Публикация недоступна.");
    const kind = choiceOf(action, ["hide", "mute"]);
    // Hiding stores the id of the post, muting that of its author. For a repost this is the person
    // who reposted.
    saveChoice(context.var.account, kind, kind === "hide" ? row.id : row.author, true);
    return context.json({ ok: true });
  });

  app.get("/api/feed/preferences", (context) => context.json({ topics, ...preferencesOf(context.var.account) }));

  app.post("/api/feed/preferences", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    // A reset clears interests, mutes and hidden posts; subscriptions remain.
    if (form.reset === true) {
      run("delete from feed_preferences where account = ?", account);
      run("delete from feed_choices where account = ? and kind <> 'follow'", account);
    } else {
      const interests = listOf(form.interests, topics.length, (topic) => choiceOf(topic, topics));
      run(
        "insert or replace into feed_preferences (account, interests, personalized) values (?, ?, ?)",
        account,
        JSON.stringify(interests),
        form.personalized === false ? 0 : 1,
      );
    }
    return context.json({ ok: true });
  });
}
