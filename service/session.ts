import { createHash, createHmac, randomBytes, randomUUID } from "node:crypto";
import type { Context, MiddlewareHandler } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import { keepConnection } from "./connections";
import { whenDiskHasRoom } from "./database";
import { accountChanged, Refusal } from "./refusal";
import type { Service } from "./service";

/**
 * A cookie identifies the browser. A browser has one session for each signed-in account, and one of them is the
 * current one. The database stores only a hash of the cookie.
 */
export interface Session {
  id: string;
  browser: string;
  account: string;
  expires: number;
}

export type Env = { Variables: { session: Session; account: string } };

export const cookieName = "quilba_browser";
const yearMs = 365 * 86_400_000;

export const tables = `
  create table if not exists accounts (
    id text primary key,
    created integer not null,
    nickname text unique,
    phone_visibility text not null default 'none',
    -- when the owner began to show the number
    phone_chosen integer not null default 0,
    account_type text not null default 'personal',
    caption text not null default '',
    birth text not null default '',
    profile text,
    name text generated always as (coalesce(json_extract(profile, '$.name'), '')) virtual
  );
  create table if not exists browsers (hash text primary key, session text);
  -- The next cookie of a browser, until the browser sends it.
  create table if not exists next_browsers (
    hash text primary key references browsers (hash) on delete cascade,
    old text not null unique references browsers (hash) on delete cascade
  ) without rowid;
  create table if not exists sessions (
    id text primary key,
    browser text not null references browsers (hash) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    created integer not null,
    expires integer not null,
    unique (browser, account)
  );
  create index if not exists sessions_account on sessions (account);
  -- Browsers that an account has used. They stay known after a sign-out, so that a phone number opens the account there.
  create table if not exists known_browsers (
    account text not null references accounts (id) on delete cascade,
    browser text not null references browsers (hash) on delete cascade,
    primary key (account, browser)
  ) without rowid;`;

export const hashOf = (token: string) => createHash("sha256").update(token).digest("hex");

function giveCookie(service: Service, context: Context, token: string): void {
  setCookie(context, cookieName, token, {
    httpOnly: true,
    sameSite: "Lax",
    path: "/",
    secure: service.settings.site.startsWith("https:"),
    maxAge: yearMs / 1000,
  });
}

function addBrowser(service: Service, context: Context, token: string): string {
  giveCookie(service, context, token);
  service.run("insert or ignore into browsers (hash) values (?)", hashOf(token));
  return hashOf(token);
}

/** The key of the browser's row. The row and the cookie are created when they are first needed. */
export function browserOf(service: Service, context: Context): string {
  const browser = readBrowser(service, context);
  if (browser && service.one("select 1 from browsers where hash = ?", browser)) return browser;
  return addBrowser(service, context, randomBytes(32).toString("base64url"));
}

/**
 * Gives the browser a new cookie at a sign-in, so that somebody who knows the old one gains nothing. The reply may
 * get lost, so the old cookie stays valid until the browser sends the new one, and repeating the same sign-in gives
 * the same cookie.
 */
export function renewBrowser(service: Service, context: Context, signIn: string): string {
  const token = getCookie(context, cookieName) ?? "";
  const next = addBrowser(service, context, createHmac("sha256", token).update(signIn).digest("base64url"));
  service.run(
    "delete from browsers where hash in (select hash from next_browsers where old = ? and hash <> ?)",
    hashOf(token),
    next,
  );
  service.run("insert or ignore into next_browsers (hash, old) values (?, ?)", next, hashOf(token));
  return next;
}

/**
 * Removes the push subscriptions of sessions that aren't current any more, because pushes contain messages. The
 * account subscribes again when it is opened.
 */
function endLeftPushes({ run }: Service, browser: string): void {
  for (const table of ["push_subscriptions", "phones"]) {
    run(
      `delete from ${table} where session in (select sessions.id from browsers
         join sessions on sessions.browser = hash where hash = ? and sessions.id <> browsers.session)`,
      browser,
    );
  }
}

/** The key of the browser's row; null for an unknown browser. */
export function readBrowser(service: Service, context: Context): string | null {
  const token = getCookie(context, cookieName);
  if (!token) return null;
  const hash = hashOf(token);
  const next = service.one<{ old: string }>("select old from next_browsers where hash = ?", hash);
  if (next) {
    const takeOver = () => {
      for (const table of ["sessions", "known_browsers", "sign_ins"]) {
        service.run(`update or ignore ${table} set browser = ? where browser = ?`, hash, next.old);
      }
      service.run("delete from browsers where hash = ?", next.old);
      endLeftPushes(service, hash);
    };
    // the new session is already stored under the new cookie
    whenDiskHasRoom(() => service.atomic(takeOver));
  }
  return hash;
}

/** Signs an account in on this browser and makes it the current one. An existing session is kept. */
export function openSession(service: Service, browser: string, account: string): void {
  const now = service.now();
  service.atomic(() => {
    service.run(
      `insert into sessions (id, browser, account, created, expires) values (?, ?, ?, ?, ?)
       on conflict (browser, account) do update set expires = excluded.expires`,
      randomUUID(),
      browser,
      account,
      now,
      now + yearMs,
    );
    service.run(
      "update browsers set session = (select id from sessions where browser = hash and account = ?) where hash = ?",
      account,
      browser,
    );
    service.run("insert or ignore into known_browsers (account, browser) values (?, ?)", account, browser);
    endLeftPushes(service, browser);
  });
}

/** The current session of the browser that has sent the request. */
export function readSession(service: Service, context: Context): Session | null {
  const browser = readBrowser(service, context);
  if (!browser) return null;
  const session = service.one<Session>(
    `select sessions.id, browser, account, expires from browsers join sessions on sessions.id = browsers.session
     where hash = ? and expires > ?`,
    browser,
    service.now(),
  );
  if (session) keepConnection(context);
  return session ?? null;
}

/** Fails when the browser has changed to another account, which another tab can do during a request. */
export function needCurrent({ one }: Service, { id }: Session): void {
  const isCurrent = one("select 1 from sessions join browsers on hash = browser where id = ? and session = id", id);
  if (!isCurrent) throw accountChanged();
}

/** Requires a signed-in account, and the one that the page names: another tab may have switched to a second one. */
export function needSession(service: Service, context: Context): Session {
  const session = readSession(service, context);
  if (!session) throw new Refusal(401, "Войдите в аккаунт.");
  const expected = context.req.header("x-quilba-account");
  if (expected !== undefined && expected !== session.account) throw accountChanged();
  return session;
}

/** Lets only signed-in accounts through. */
export function requireAccount(service: Service): MiddlewareHandler<Env> {
  return async (context, next) => {
    const session = needSession(service, context);
    context.set("session", session);
    context.set("account", session.account);
    await next();
    // prolongs the session of somebody who uses it
    const token = getCookie(context, cookieName);
    if (token && session.expires - service.now() < yearMs / 2) {
      whenDiskHasRoom(() => {
        service.run("update sessions set expires = ? where id = ?", service.now() + yearMs, session.id);
        giveCookie(service, context, token);
      });
    }
  };
}
