import type { Context, Hono } from "hono";
import { readBody, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, hashOf, needSession, openSession, readBrowser, readSession, type Session } from "../session";
import { countEvent } from "../statistics/event-counts";

/** The sessions of an account, and the accounts of a browser: reading them, switching and signing out. */

/** Whatever ends a session also ends the positions that it shares. */
export const triggers = `
  create trigger if not exists session_over after delete on sessions begin
    update live_places set stopped = 1 where session = old.id and stopped = 0;
  end;`;

/** The id of an account in this browser's own list. It is useless in another browser. */
const savedId = (session: { id: string }) => hashOf(session.id);

/** Ends sessions, and makes codes useless that were just used in them. */
function endSessions({ run, atomic, now }: Service, sessions: { id: string; account: string }[]): void {
  atomic(() => {
    for (const { id, account } of sessions) {
      run("delete from sessions where id = ?", id);
      run("update sign_ins set expires = ? where opens = ? and is_done = 1", now(), account);
    }
  });
}

/** Ends all other sessions of the account, and forgets the browsers that know it. */
export function endOtherSessions(service: Service, account: string, browser: string): void {
  const others = service.all<Session>("select * from sessions where account = ? and browser <> ?", account, browser);
  endSessions(service, others);
  service.run("delete from known_browsers where account = ? and browser <> ?", account, browser);
}

/**
 * Fails when the session isn't the one for which the user has confirmed the exit, because another tab may have
 * switched it.
 */
function checkExpected(session: Session | null, expected: unknown): void {
  if ((expected ?? null) !== (session?.id ?? null)) {
    throw new Refusal(409, "Аккаунт или сеанс изменился. Повторите подтверждение выхода.");
  }
}

export function routes(app: Hono<Env>, service: Service): void {
  const { all, one, run, now } = service;

  /** Finds an account of this browser by its id in the list. */
  function savedAccount(context: Context, id: unknown): Session | undefined {
    const rows = all<Session>(
      "select * from sessions where browser = ? and expires > ?",
      readBrowser(service, context),
      now(),
    );
    return rows.find((row) => savedId(row) === id);
  }

  /** Removes a push subscription that belongs to an older session whose cookie was lost. */
  function endLeftPush(endpoint: unknown, account = ""): void {
    run(
      "delete from push_subscriptions where endpoint = ? and session not in (select id from sessions where account = ?)",
      typeof endpoint === "string" ? endpoint : "",
      account,
    );
  }

  app.get("/auth/sessions", (context) => {
    const session = needSession(service, context);
    const rows = all<Session>(
      "select id, expires from sessions where account = ? and expires > ? order by created desc",
      session.account,
      now(),
    );
    return context.json(rows.map(({ id, expires }) => ({ id, current: id === session.id, expires })));
  });

  app.get("/auth/contacts", (context) => {
    const { account } = needSession(service, context);
    const rows = all<{ contact: string }>("select contact from logins where account = ? order by confirmed", account);
    return context.json(rows.map(({ contact }) => contact));
  });

  app.post("/auth/session-revoke", async (context) => {
    const { expectedSession, ...form } = await readBody(context);
    const id = textOf(form.id, 100);
    const session = needSession(service, context);
    checkExpected(session, expectedSession);
    const ended = one<Session>("select * from sessions where id = ? and account = ?", id, session.account);
    if (ended) endSessions(service, [ended]);
    const current = id === session.id;
    if (ended && !current) {
      run("delete from known_browsers where account = ? and browser = ?", ended.account, ended.browser);
    }
    return context.json({ current });
  });

  app.post("/auth/logout", async (context) => {
    const { expectedSession } = await readBody(context);
    const session = needSession(service, context);
    checkExpected(session, expectedSession);
    endOtherSessions(service, session.account, session.browser);
    endSessions(service, [session]);
    countEvent(service, { kind: "logout" });
    return context.json({ ok: true });
  });

  app.get("/auth/accounts", (context) => {
    const browser = readBrowser(service, context);
    const current = readSession(service, context)?.id;
    const rows = all<{ id: string; owner: string; name: string }>(
      `select sessions.id, account as owner, name from sessions join accounts on accounts.id = account
       where browser = ? and expires > ? order by sessions.created`,
      browser,
      now(),
    );
    return context.json({
      items: rows.map((row) => ({
        id: savedId(row),
        // the device deletes the data of this account, also after a lost reply
        owner: row.owner,
        name: row.name,
        current: row.id === current,
      })),
    });
  });

  app.post("/auth/account-switch", async (context) => {
    const { id, pushEndpoint } = await readBody(context);
    const saved = savedAccount(context, id);
    if (!saved) throw new Refusal(404, "Этот аккаунт больше не сохранён на устройстве. Войдите в него заново.");
    openSession(service, saved.browser, saved.account);
    endLeftPush(pushEndpoint, saved.account);
    return context.json({ ok: true });
  });

  app.post("/auth/account-forget", async (context) => {
    const { id, expectedSession, pushEndpoint } = await readBody(context);
    const session = readSession(service, context);
    checkExpected(session, expectedSession);
    const saved = savedAccount(context, id);
    if (saved) endSessions(service, [saved]);
    endLeftPush(pushEndpoint, readSession(service, context)?.account);
    return context.json({ current: saved !== undefined && saved.id === session?.id });
  });
}
