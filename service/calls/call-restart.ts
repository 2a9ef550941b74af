/*
 * Lets the two sides of a call renegotiate its connection through the service. A request loads the
 * call and the saved negotiation, rebuilds the session object around them, applies the form to it
 * and stores the state that results. Nothing is kept in memory between requests, so the row in
 * `call_restarts` carries the negotiation from one device's request to the next.
 */
import type { Hono } from "hono";
import {
  createIceRestartSession,
  type RestartNegotiation,
  RestartRefusal,
} from "../../src/calls/demo-ice-restart-session";
import { idOf, readBody } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { findCall } from "./call-store";

export const tables = `
  -- The state of renegotiating a broken call, as JSON.
  create table if not exists call_restarts (
    call text primary key references calls (id) on delete cascade,
    state text not null
  ) without rowid;`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic, now } = service;

  app.post("/api/calls/restart", async (context) => {
    const form = await readBody(context);
    const { account, session } = context.var;
    const reply = atomic(() => {
      const call = findCall(service, idOf(form.id), account);
      const { id, caller, caller_session, callee, callee_session } = call;
      const before = one<{ state: string }>("select state from call_restarts where call = ?", id)?.state;
      const negotiation = createIceRestartSession({
        caller: { account: caller, session: caller_session },
        callee: { account: callee, session: callee_session ?? "not answered" },
        state: before === undefined ? undefined : (JSON.parse(before) as RestartNegotiation),
        clock: now,
      });
      // The negotiation is ended before the request is applied, so a call that still rings or is
      // over can't begin a new one.
      if (call.status !== "active") negotiation.end();
      try {
        return negotiation.act({ account, session: session.id }, form);
      } catch (error) {
        // Only a refusal by the negotiation becomes a reply with its own status and text; other
        // errors pass through unchanged.
        throw error instanceof RestartRefusal ? new Refusal(error.status, error.message) : error;
      } finally {
        // both sides ask every two seconds, so only a change is written
        const state = JSON.stringify(negotiation.state);
        if (state !== before) run("insert or replace into call_restarts (call, state) values (?, ?)", id, state);
      }
    });
    return context.json(reply);
  });
}
