import { createHash, randomBytes, randomUUID } from "node:crypto";
import type { Context, MiddlewareHandler } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import { accountChanged, Refusal } from "./refusal";
import type { Service } from "./service";

/**
 * One cookie names the browser; the browser has a session for each account that is signed in, and one current session.
 * The database keeps only the cookie's hash.
 */
export interface Session {
  id: string;
  browser: string;
  account: string;
  expires: number;
}

export type Env = { Variables: { session: Session; account: string } };

const cookieName = "quilba_browser";
const yearMs = 365 * 86_400_000;

export const sessionTables = `
  create table if not exists accounts (
    id text primary key,
    created integer not null,
    profile text,
    name text generated always as (coalesce(json_extract(profile, '$.name'), '')) virtual
  );
  create table if not exists browsers (hash text primary key, session text);
  create table if not exists sessions (
    id text primary key,
    browser text not null references browsers (hash) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    created integer not null,
    expires integer not null,
    unique (browser, account)
  );`;

const hashOf = (token: string) => createHash("sha256").update(token).digest("hex");

/** The browser's own row key, made with its cookie at the first need. */
export function browserOf(service: Service, context: Context): string {
  let token = getCookie(context, cookieName);
  if (!token) {
    token = randomBytes(32).toString("base64url");
    setCookie(context, cookieName, token, {
      httpOnly: true,
      sameSite: "Lax",
      path: "/",
      secure: service.settings.site.startsWith("https:"),
      maxAge: yearMs / 1000,
    });
  }
  const hash = hashOf(token);
  service.db.prepare("insert or ignore into browsers (hash) values (?)").run(hash);
  return hash;
}

/** Signs an account in on this browser and makes it the current one. */
export function openSession(service: Service, browser: string, account: string): Session {
  const now = service.now();
  const session = { id: randomUUID(), browser, account, expires: now + yearMs };
  service.db.transaction(() => {
    service.db.prepare("delete from sessions where browser = ? and account = ?").run(browser, account);
    service.db
      .prepare("insert into sessions (id, browser, account, created, expires) values (?, ?, ?, ?, ?)")
      .run(session.id, browser, account, now, session.expires);
    service.db.prepare("update browsers set session = ? where hash = ?").run(session.id, browser);
  })();
  return session;
}

/** The current session of the request's browser. */
export function readSession(service: Service, context: Context): Session | null {
  const token = getCookie(context, cookieName);
  if (!token) return null;
  const row = service.db
    .prepare(
      `select sessions.id, browser, account, expires from browsers join sessions on sessions.id = browsers.session
       where hash = ? and expires > ?`,
    )
    .get(hashOf(token), service.now());
  return (row as Session | undefined) ?? null;
}

/** Lets only a signed-in browser through, and only for the account that the page believes in. */
export function requireAccount(service: Service): MiddlewareHandler<Env> {
  return async (context, next) => {
    const session = readSession(service, context);
    if (!session) throw new Refusal(401, "Войдите в аккаунт.");
    const expected = context.req.header("x-quilba-account");
    if (expected !== undefined && expected !== session.account) throw accountChanged();
    context.set("session", session);
    context.set("account", session.account);
    await next();
  };
}
