/*
 * Lets an account list its finished calls, list the ones it missed, and mark those as read. Both
 * lists run endForgotten before they query, since they show only calls that have come to an end,
 * and one shared condition decides what counts as missed for the list and its counter alike.
 */
import type { Hono } from "hono";
import { choiceOf, idOf, listOf, readBody, textOf } from "../body";
import { isApart } from "../privacy";
import type { Service } from "../service";
import type { Env } from "../session";
import { endForgotten } from "./call-store";

/**
 * The history of calls for both people, and the missed ones for the callee. Like their conversation, it is out of sight
 * while one of the two has blocked the other.
 */

const most = 100;

const isMissed = `callee = @account and status = 'missed' and not ${isApart("caller", "callee")}`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  app.get("/api/calls/history", (context) => {
    endForgotten(service);
    const items = all(
      `select accounts.id as peer, name, mode, status, calls.created
       from calls join accounts on accounts.id = case caller when @account then callee else caller end
       where (caller = @account or callee = @account) and finished is not null and not ${isApart("caller", "callee")}
       order by calls.created desc limit 200`,
      { account: context.var.account },
    );
    return context.json({ items });
  });

  app.get("/api/calls/missed", (context) => {
    endForgotten(service);
    const { account } = context.var;
    const peer = context.req.query("peer") ?? null;
    const items = all(
      `select calls.id, caller as peer, name, mode, finished, read_at from calls join accounts on accounts.id = caller
       where ${isMissed} and (@peer is null or caller = @peer)
       order by finished desc limit ${most}`,
      { account, peer },
    );
    // The count ignores both the peer and the limit of the list: with three unread calls from one
    // person and two from another, a request for the first lists three and counts five.
    const unread = one<{ count: number }>(`select count(*) as count from calls where ${isMissed} and read_at is null`, {
      account,
    });
    return context.json({ items, unread: unread?.count ?? 0 });
  });

  app.post("/api/calls/missed", async (context) => {
    const form = await readBody(context);
    choiceOf(form.action, ["read"]);
    const ids = listOf(form.ids, most, (id) => idOf(id));
    // Calls to other accounts are left alone even if their ids are sent, and a call read earlier
    // keeps its first time.
    run(
      `update calls set read_at = ? where callee = ? and caller = ? and status = 'missed' and read_at is null
         and id in (select value from json_each(?))`,
      now(),
      context.var.account,
      textOf(form.peer, 100),
      JSON.stringify(ids),
    );
    return context.json({ ok: true });
  });
}
