import type { Hono } from "hono";
import { publicationAudiences } from "../../src/model/publication";
import { choiceOf, listOf, readBody, textOf } from "../body";
import { oneOf } from "../database";
import { isApart, readContacts } from "../privacy";
import type { Service } from "../service";
import type { Env } from "../session";

/** For whom people publish, and whom they exclude. */
export const tables = `
  create table if not exists publication_audiences (
    account text primary key references accounts (id) on delete cascade,
    audience text not null ${oneOf("audience", publicationAudiences)}
  ) without rowid;
  create table if not exists publication_exclusions (
    account text not null references accounts (id) on delete cascade,
    peer text not null references accounts (id) on delete cascade,
    primary key (account, peer)
  ) without rowid;`;

/**
 * SQL: whether `@account` may meet the author's publications, because neither has blocked the other and the author
 * hasn't excluded the reader.
 */
export const isWelcome = (author: string) => `(
  not ${isApart(author, "@account")}
  and not exists (select 1 from publication_exclusions where account = ${author} and peer = @account))`;

/** SQL: whether `@account` belongs to those for whom the author has published. */
export const isMeantFor = (post: string) => `(${post}.author = @account
  or ${isWelcome(`${post}.author`)} and (${post}.audience = 'all'
    or exists (select 1 from relations where account = ${post}.author and kind = 'contacts' and peer = @account)))`;

const isOpen = (post: string) => `(${post}.expires is null or ${post}.expires > @now) and ${isMeantFor(post)}`;

/** SQL: whether `@account` may see the post at `@now`. For a repost, the original must be visible, too. */
export const isShown = (post: string) => `(${isOpen(post)} and (${post}.shared is null
  or exists (select 1 from posts originals where originals.id = ${post}.shared and ${isOpen("originals")})))`;

/** SQL: whether `@account` may open the folder of statuses. */
export const isOpenFolder = (folder: string) =>
  `(${folder}.owner = @account or ${folder}.visibility = 'public' and ${isWelcome(`${folder}.owner`)})`;

/**
 * SQL: whether `@account` may see the publication at `@now`, either by itself or in a folder, where it doesn't
 * expire.
 */
export const isPublished = (post: string) => `(${isShown(post)} or ${isMeantFor(post)} and exists (
  select 1 from highlight_items join highlight_folders on highlight_folders.id = folder
  where post = ${post}.id and ${isOpenFolder("highlight_folders")}))`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, atomic } = service;

  const readAudience = (account: string) => ({
    audience:
      one<{ audience: string }>("select audience from publication_audiences where account = ?", account)?.audience ??
      "all",
    excluded: all<{ peer: string }>("select peer from publication_exclusions where account = ?", account).map(
      ({ peer }) => peer,
    ),
    contacts: readContacts(service, account).map(({ id, name }) => ({ id, name })),
  });

  app.get("/api/publication-privacy", (context) => context.json(readAudience(context.var.account)));

  app.post("/api/publication-privacy", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const audience = choiceOf(form.audience, publicationAudiences);
    const excluded = listOf(form.excluded, 10_000, (id) => textOf(id, 100));
    atomic(() => {
      run("insert or replace into publication_audiences (account, audience) values (?, ?)", account, audience);
      run("delete from publication_exclusions where account = ?", account);
      for (const peer of excluded)
        run(
          "insert or ignore into publication_exclusions (account, peer) select ?, id from accounts where id = ? and id <> ?",
          account,
          peer,
          account,
        );
    });
    return context.json(readAudience(account));
  });
}
