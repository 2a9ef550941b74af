import type { Context, Hono } from "hono";
import { readBody, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, hashOf, needSession, openSession, readBrowser, readSession, type Session } from "../session";
import { countEvent } from "../statistics/event-counts";

/** Where an account is signed in, and which accounts a browser has: to see them, to switch, to leave. */

/** What a session shares ends with it, however it ends. */
export const triggers = `
  create trigger if not exists session_over after delete on sessions begin
    update live_places set stopped = 1 where session = old.id and stopped = 0;
  end;`;

/** The name of a signed-in account in its browser's own list; worth nothing in another browser. */
const savedId = (session: { id: string }) => hashOf(session.id);

/** Ends sessions; a code that was just used there cannot open the account again. */
function endSessions({ run, atomic, now }: Service, sessions: { id: string; account: string }[]): void {
  atomic(() => {
    for (const { id, account } of sessions) {
      run("delete from sessions where id = ?", id);
      run("update sign_ins set expires = ? where opens = ? and is_done = 1", now(), account);
    }
  });
}

/** Ends every session of the account and forgets its browsers, all but one. */
export function endOtherSessions(service: Service, account: string, browser: string): void {
  const others = service.all<Session>("select * from sessions where account = ? and browser <> ?", account, browser);
  endSessions(service, others);
  service.run("delete from known_browsers where account = ? and browser <> ?", account, browser);
}

/** The exit was confirmed for this session: another tab may have changed it since. */
function checkExpected(session: Session | null, expected: unknown): void {
  if ((expected ?? null) !== (session?.id ?? null)) {
    throw new Refusal(409, "Аккаунт или сеанс изменился. Повторите подтверждение выхода.");
  }
}

export function routes(app: Hono<Env>, service: Service): void {
  const { all, one, run, now } = service;

  /** The account of this browser that the page names by its saved id. */
  function savedAccount(context: Context, id: unknown): Session | undefined {
    const rows = all<Session>(
      "select * from sessions where browser = ? and expires > ?",
      readBrowser(service, context),
      now(),
    );
    return rows.find((row) => savedId(row) === id);
  }

  /** The browser's push address may hang on an older session, whose cookie is lost: it ends with the account all the same. */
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
        // what the device keeps for an account goes with its exit, also when the exit's reply got lost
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
