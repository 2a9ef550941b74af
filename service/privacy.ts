import type { Hono } from "hono";
import { choiceOf, readBody, textOf } from "./body";
import { Refusal } from "./refusal";
import type { Service } from "./service";
import type { Env } from "./session";

export const tables = `
  -- the contacts and blocks of an account
  create table if not exists relations (
    account text not null references accounts (id) on delete cascade,
    kind text not null check (kind in ('contacts', 'blocks')),
    peer text not null references accounts (id) on delete cascade,
    primary key (account, kind, peer)
  ) without rowid;
  create index if not exists relations_peer on relations (peer, kind);
  create table if not exists call_preferences (
    account text not null references accounts (id) on delete cascade,
    -- "*" for everybody
    peer text not null,
    calls integer not null,
    voice integer not null,
    primary key (account, peer)
  ) without rowid;`;

/** SQL: whether one of the two accounts has blocked the other. */
export const isApart = (one: string, other: string): string => `exists (select 1 from relations
  where kind = 'blocks' and (relations.account, peer) in (values (${one}, ${other}), (${other}, ${one})))`;

/** Whether one of the two has blocked the other. */
export const isBlocked = ({ one }: Service, account: string, peer: string): boolean =>
  one(
    `select 1 from relations where kind = 'blocks' and (account, peer) in (values (?, ?), (?, ?))`,
    account,
    peer,
    peer,
    account,
  ) !== undefined;

export const isContact = ({ one }: Service, account: string, peer: string): boolean =>
  one("select 1 from relations where account = ? and kind = 'contacts' and peer = ?", account, peer) !== undefined;

/** The contacts of an account as its owner sees them: without those who have blocked him, or whom he has blocked. */
export const readContacts = ({ all }: Service, account: string) =>
  all<{ id: string; name: string; city: string }>(
    `select id, coalesce(name, '') as name, coalesce(json_extract(profile, '$.city'), '') as city
     from relations mine join accounts on id = mine.peer
     where mine.account = @account and mine.kind = 'contacts' and not ${isApart("id", "@account")} order by name`,
    { account },
  );

/** SQL: 1 when the account accepts calls from this peer. A general refusal overrides the setting for a single peer. */
export const takesCalls = (account: string, peer: string): string => `min(
  coalesce((select min(calls) from call_preferences
    where call_preferences.account = ${account} and call_preferences.peer in ('*', ${peer})), 1),
  coalesce((select json_extract(profile, '$.allow_calls') from accounts where id = ${account}), 1))`;

/** Whether the account accepts calls and voice messages from this peer. */
export function acceptedFrom({ one }: Service, account: string, peer: string): { calls: boolean; voice: boolean } {
  const row = one<{ calls: number; voice: number }>(
    `select ${takesCalls("@account", "@peer")} as calls, coalesce((select min(voice) from call_preferences
       where account = @account and peer in ('*', @peer)), 1) as voice`,
    { account, peer },
  );
  return { calls: row?.calls === 1, voice: row?.voice === 1 };
}

/**
 * SQL: the number that a person shows. It stays the same when he adds another one to sign in with, until he hides it
 * and shows the newest.
 */
export const phoneOf = (person: string) => `
  coalesce((select contact from logins where account = ${person}.id and contact like '+%'
    order by ${person}.phone_visibility <> 'none' and confirmed > ${person}.phone_chosen,
      case when ${person}.phone_visibility = 'none' or confirmed <= ${person}.phone_chosen then -confirmed
        else confirmed end limit 1), '')`;

/** SQL: the number of a person, if the reader may see it. */
export const visiblePhone = (person: string) => `
  case when ${person}.phone_visibility = 'all' or (${person}.phone_visibility = 'contacts' and exists (
      select 1 from relations where account = ${person}.id and kind = 'contacts' and relations.peer = @account))
    then ${phoneOf(person)} else '' end`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, atomic } = service;

  app.get("/api/privacy", (context) => {
    const { account } = context.var;
    return context.json({
      contacts: readContacts(service, account),
      blocks: all(
        "select id, name from relations join accounts on id = peer where account = ? and kind = 'blocks' order by name",
        account,
      ),
    });
  });

  app.post("/api/privacy", async (context) => {
    const body = await readBody(context);
    const kind = choiceOf(body.kind, ["contacts", "blocks"]);
    const peer = textOf(body.peer, 100);
    const { account } = context.var;
    if (body.active !== true) {
      run("delete from relations where account = ? and kind = ? and peer = ?", account, kind, peer);
    } else {
      const isPerson = peer !== account && one("select 1 from accounts where id = ?", peer);
      if (!isPerson) throw new Refusal(404, "Пользователь не найден.");
      run("insert or ignore into relations (account, kind, peer) values (?, ?, ?)", account, kind, peer);
    }
    return context.json({ ok: true });
  });

  /** The account's own settings for one peer or for everybody, as the dialog shows them. */
  function readPreferences(account: string, peer: string) {
    const row = one<{ calls: number; voice: number }>(
      "select calls, voice from call_preferences where account = ? and peer = ?",
      account,
      peer,
    );
    const calls = peer === "*" ? acceptedFrom(service, account, "*").calls : row?.calls !== 0;
    return { peer, calls, voice: row?.voice !== 0 };
  }

  app.get("/api/communication-preferences", (context) =>
    context.json(readPreferences(context.var.account, context.req.query("peer") ?? "*")),
  );

  app.post("/api/communication-preferences", async (context) => {
    const body = await readBody(context);
    const peer = textOf(body.peer, 100) || "*";
    const { account } = context.var;
    const calls = body.calls !== false;
    atomic(() => {
      run(
        "insert or replace into call_preferences (account, peer, calls, voice) values (?, ?, ?, ?)",
        account,
        peer,
        calls ? 1 : 0,
        body.voice === false ? 0 : 1,
      );
      // for everybody, the box in the profile says the same as soon as there is one
      if (peer === "*") {
        run(
          "update accounts set profile = json_set(profile, '$.allow_calls', json(?)) where id = ?",
          String(calls),
          account,
        );
      }
    });
    return context.json(readPreferences(account, peer));
  });
}
