/*
 * Serves the requests by which devices start, answer, reject, end and follow calls. The database
 * holds the calls; the one thing kept in memory is the map of idle requests, which a new call
 * wakes so that it rings without delay. An action runs inside `atomic`: it finds the call, lets a
 * helper change the row and reads the call anew for the reply. Devices learn of changes by asking
 * again, and these same requests keep a call from being ended as forgotten.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { type CallRecord, callModes } from "../../src/model/call-records";
import { answerAvatar } from "../account/avatars";
import { choiceOf, idOf, readBody, textOf } from "../body";
import { acceptedFrom, isBlocked } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, needCurrent, type Session } from "../session";
import { countEvent } from "../statistics/event-counts";
import {
  type Call,
  callOver,
  described,
  endForgotten,
  findCall,
  isInCall,
  isRunning,
  otherOf,
  sdpOf,
  touchCall,
} from "./call-store";
import { stepVideo, upgradeOf, videoActions } from "./call-video";

export { tables } from "./call-store";

/** How long the caller can still find a rejected call, to learn of the rejection. */
const rejectedMs = 30_000;
/** Devices without a call get an answer only when there is a call, or after this time. */
const idleMs = 6000;
/** How long a device may still show a call that is over. */
const recentMs = 60_000;

/** The call as one of its two people sees it. */
function recordFor(service: Service, call: Call, reader: string): CallRecord {
  const { id, caller, callee, status, mode, section, chat, offer, answer } = call;
  const videoUpgrade = upgradeOf(service, call);
  // Parts that the call doesn't have are left out of the record rather than sent as null. The name
  // is looked up at each reading, so it is the current one of the other person.
  return {
    id,
    caller,
    callee,
    status,
    mode,
    name: service.one<{ name: string }>("select name from accounts where id = ?", otherOf(call, reader))?.name ?? "",
    offer: described("offer", offer),
    ...(answer !== null && { answer: described("answer", answer) }),
    notification_section: section,
    ...(chat !== null && { notification_chat: chat }),
    ...(videoUpgrade && { videoUpgrade }),
  };
}

type Form = Record<string, unknown>;

/** Deletes the details of finished calls and keeps only the history. */
export function hourly(service: Service): void {
  // This comes first, so that forgotten calls have a finishing time. That time is reckoned from
  // the last request of a device, so it may already lie more than an hour back.
  endForgotten(service);
  const hourAgo = service.now() - 3_600_000;
  service.run("update calls set offer = '', answer = null where offer <> '' and finished < ?", hourAgo);
  // Running calls have no finishing time, and null matches no comparison, so their rows stay.
  for (const table of ["call_upgrades", "call_restarts", "held_calls"]) {
    service.run(`delete from ${table} where call in (select id from calls where finished < ?)`, hourAgo);
  }
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, atomic, now } = service;

  /** The waiting requests for calls, by account. */
  const waiting = new Map<string, Set<() => void>>();

  // Resolves when a call for the account starts or when `idleMs` is over, whichever comes first.
  // The set is dropped with its last waiter, so the map holds only accounts with a waiting
  // request.
  async function waitForCall(account: string): Promise<void> {
    const waiters = waiting.get(account) ?? new Set();
    waiting.set(account, waiters);
    await new Promise<void>((done) => {
      // Uses `timer` before its declaration, which works because nothing can call `end` until both
      // are set up. Removing itself keeps a later call from waking a finished request.
      const end = () => {
        clearTimeout(timer);
        waiters.delete(end);
        if (waiters.size === 0) waiting.delete(account);
        done();
      };
      const timer = setTimeout(end, idleMs);
      waiters.add(end);
    });
  }

  // Counts calls that ended within the last minute too, so a device that may still show one hears
  // at once that it is over.
  const hadCall = (account: string) =>
    one(
      `select 1 from calls where (caller = @account or callee = @account) and (finished is null or finished > @recent)`,
      { account, recent: now() - recentMs },
    ) !== undefined;

  const isBusy = (account: string) =>
    one("select 1 from calls where finished is null and ? in (caller, callee)", account) !== undefined;

  function finish(id: string, status: Call["status"]): void {
    run("update calls set status = ?, finished = ? where id = ?", status, now(), id);
  }

  /** Notes that the other windows of this browser know of the call as long as its page lives. */
  function noteHeld(call: string, { held }: Form, { id }: Session): void {
    if (held === true) run("insert or ignore into held_calls (call, session) values (?, ?)", call, id);
  }

  // The order matters. The form and the permission are checked before any call is touched; then
  // dead calls of this session are cleared away, and only after that comes the busy check, which
  // they would otherwise fail.
  function startCall(form: Form, caller: Session): Call {
    const { id: session, account } = caller;
    const peer = textOf(form.peer, 100);
    const mode = choiceOf(form.mode, callModes);
    const offer = sdpOf(form.offer, "offer");
    if (peer === account) throw new Refusal(400, "Нельзя позвонить самому себе.");
    // An unknown account and a block give the same reply, so the caller can't tell which it was.
    if (!one("select 1 from accounts where id = ?", peer) || isBlocked(service, account, peer)) {
      throw new Refusal(403, "Пользователь недоступен для звонков.");
    }
    if (!acceptedFrom(service, peer, account).calls) {
      throw new Refusal(403, "Контакт не разрешил входящие звонки. Можно написать ему в QUILBA.");
    }
    endForgotten(service);
    // the reply to the start was lost, so nobody could end that call; the new one replaces it
    run("delete from calls where caller_session = ? and status = 'ringing' and seen = created", session);
    // no window of this browser holds a call, so the page of what one of them has held has died
    if (form.alone === true) {
      const left = all<Call>(
        "select * from calls where finished is null and id in (select call from held_calls where session = ?)",
        session,
      );
      // The empty form leaves out `ringing`, so a talk is ended as well as a call that rings.
      for (const call of left) end(call, {}, caller);
    }
    if (isBusy(account) || isBusy(peer)) throw new Refusal(409, "Вы или собеседник уже участвуете в звонке");
    // Accepts the conversation only if it is between these two, in either order. Otherwise the
    // call still starts, under "chats" and without a conversation.
    const chat = one<{ id: string; section: string }>(
      "select id, section from chats where id = ? and (first, second) in (values (?, ?), (?, ?))",
      textOf(form.notification_chat, 100),
      account,
      peer,
      peer,
      account,
    );
    const id = randomUUID();
    // `created` and `seen` start out equal, which marks a call whose caller hasn't asked for it
    // yet. The first request for it makes `seen` later by at least 1 ms.
    run(
      `insert into calls (id, caller, callee, mode, section, chat, offer, caller_session, created, seen)
       values (@id, @account, @peer, @mode, @section, @chat, @offer, @session, @now, @now)`,
      {
        id,
        account,
        peer,
        mode,
        section: chat?.section ?? "chats",
        chat: chat?.id ?? null,
        offer,
        session,
        now: now(),
      },
    );
    noteHeld(id, form, caller);
    countEvent(service, { kind: "call_start", section: mode });
    return findCall(service, id, account);
  }

  function accept(call: Call, form: Form, callee: Session): void {
    const { id: session, account } = callee;
    const answer = sdpOf(form.answer, "answer");
    if (account !== call.callee) throw new Refusal(403, "Ответить может только тот, кому звонят.");
    if (!isRunning(call)) throw callOver();
    if (call.status === "active") {
      // the same answer again, because its first reply was lost
      if (call.answer === answer) return;
      throw new Refusal(409, "На звонок ответили на другом устройстве.");
    }
    // Setting `seen` makes the time limit of the talk count from the answer and not from the
    // caller's last request.
    run(
      "update calls set status = 'active', answer = ?, callee_session = ?, seen = ? where id = ?",
      answer,
      session,
      now(),
      call.id,
    );
    noteHeld(call.id, form, callee);
    countEvent(service, { kind: "call_accept", section: call.mode });
  }

  function reject(call: Call, account: string): void {
    if (account !== call.callee) throw new Refusal(403, "Отклонить может только тот, кому звонят.");
    // Returning here also keeps a repeated rejection from being counted twice.
    if (call.status === "rejected") return;
    if (call.status !== "ringing") throw callOver();
    finish(call.id, "rejected");
    countEvent(service, { kind: "call_reject", section: call.mode });
  }

  /**
   * Ends a call, also for a device whose call was answered on another device. With `ringing` it ends only a ringing
   * call, because another window of the same browser may have answered.
   */
  function end(call: Call, { ringing }: Form, session: Session): void {
    // While it rings, both people may end the call from any of their devices. A talk can be ended
    // only by a device in it, and only without `ringing`. In other cases, such as a call that is
    // over, nothing happens and the reply is still a success.
    const isTheirs = call.status === "ringing" || (call.status === "active" && !ringing && isInCall(call, session));
    if (!isTheirs) return;
    // A caller who hangs up early leaves a missed call for the callee; every other end is plain.
    finish(call.id, call.status === "ringing" && session.account === call.caller ? "missed" : "ended");
    countEvent(service, { kind: "call_end", section: call.mode });
  }

  app.get("/api/calls", async (context) => {
    const { account, session } = context.var;
    const active = context.req.query("active");
    endForgotten(service);
    // A device in a call is answered at once, and its request counts as a sign of life. Others
    // wait if they had no call lately.
    if (active !== undefined) touchCall(service, active, account);
    else if (!hadCall(account)) {
      await waitForCall(account);
      // The session may have ended during the wait, so it is checked again before any calls are
      // shown.
      needCurrent(service, session);
    }
    // A rejected call is listed only for its caller, and only for 30 s.
    const calls = all<Call>(
      `select * from calls where (caller = @account or callee = @account)
         and (finished is null or caller = @account and status = 'rejected' and finished > @recent) order by created`,
      { account, recent: now() - rejectedMs },
    );
    return context.json({ items: calls.map((call) => recordFor(service, call, account)) });
  });

  app.post("/api/calls", async (context) => {
    const form = await readBody(context);
    const { session, account } = context.var;
    const action = choiceOf(form.action, ["start", "accept", "reject", "end", "presence", ...videoActions]);
    const call = atomic(() => {
      if (action === "start") return startCall(form, session);
      const found = findCall(service, idOf(form.id), account);
      if (action === "accept") accept(found, form, session);
      else if (action === "reject") reject(found, account);
      else if (action === "end") end(found, form, session);
      else if (action === "presence") {
        // Tells the device with an error that the call is over, because `touchCall` would just
        // change nothing.
        if (!isRunning(found)) throw callOver();
        touchCall(service, found.id, account);
      } else stepVideo(service, found, action, form, session);
      // The helpers change only the row, so `found` is out of date by now.
      return findCall(service, found.id, account);
    });
    if (action === "start") {
      // Wakes the devices of both people once the call is stored, so that they find it. The set is
      // copied first, because each waiter removes itself from it.
      for (const party of [account, call.callee]) for (const answer of [...(waiting.get(party) ?? [])]) answer();
    }
    return context.json(action === "end" ? { ok: true } : recordFor(service, call, account));
  });

  app.get("/api/call-avatar", (context) => {
    const { account } = context.var;
    // Only the two people in the call get past this, and each receives the picture of the other.
    const call = findCall(service, context.req.query("call"), account);
    const response = answerAvatar(service, context, otherOf(call, account));
    // the screen of a call is redrawn often
    response.headers.set("cache-control", "private, max-age=600");
    return response;
  });
}
