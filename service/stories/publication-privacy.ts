import type { Hono } from "hono";
import { choiceOf, listOf, readBody, textOf } from "../body";
import { readContacts } from "../privacy";
import type { Service } from "../service";
import type { Env } from "../session";

/** For whom people publish, and whom they exclude. */
export const tables = `
  create table if not exists publication_audiences (
    account text primary key references accounts (id) on delete cascade,
    audience text not null check (audience in ('all', 'contacts', 'contacts_except'))
  ) without rowid;
  create table if not exists publication_exclusions (
    account text not null references accounts (id) on delete cascade,
    peer text not null references accounts (id) on delete cascade,
    primary key (account, peer)
  ) without rowid;`;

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
    const audience = choiceOf(form.audience, ["all", "contacts", "contacts_except"]);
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
