import { isRecord } from "../../src/kit/records";
import {
  type CallDescription,
  type CallMode,
  type CallStatus,
  callModes,
  callStatuses,
} from "../../src/model/call-records";
import { forgottenMs, longestRingMs, outageMs } from "../../src/model/call-times";
import { oneOf } from "../database";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Session } from "../session";

/** The stored state of calls. Everything is in the database, so running calls survive a restart of the service. */
export const tables = `
  create table if not exists calls (
    id text primary key,
    caller text not null references accounts (id) on delete cascade,
    callee text not null references accounts (id) on delete cascade,
    status text not null default 'ringing' ${oneOf("status", callStatuses)},
    mode text not null ${oneOf("mode", callModes)},
    section text not null,
    -- the personal chat in which the call was started
    chat text,
    -- session descriptions; the answer is set when the call is accepted
    offer text not null,
    answer text,
    -- the sessions of the two devices in the call
    caller_session text not null,
    callee_session text,
    created integer not null,
    -- when a device in the call last asked for it; at first the time of the start
    seen integer not null,
    finished integer,
    -- when the callee has seen the missed call
    read_at integer
  ) without rowid;
  create index if not exists calls_caller on calls (caller, created);
  create index if not exists calls_callee on calls (callee, created);
  create index if not exists calls_running on calls (status) where finished is null;
  -- Devices in a call whose windows tell each other of it. Pages of earlier releases don't.
  create table if not exists held_calls (
    call text not null references calls (id) on delete cascade,
    session text not null,
    primary key (call, session)
  ) without rowid;`;

export interface Call {
  id: string;
  caller: string;
  callee: string;
  status: CallStatus;
  mode: CallMode;
  section: string;
  chat: string | null;
  offer: string;
  answer: string | null;
  caller_session: string;
  callee_session: string | null;
  created: number;
  seen: number;
  finished: number | null;
}

/**
 * How long a call rings when the caller's device no longer asks for it. A page without the service gives up a little
 * earlier, as its last request can take 10 s.
 */
const orphanMs = outageMs + 20_000;
/** A page asks for its call right after starting it. If it doesn't, it has never received the reply. */
const unknownMs = 15_000;
const ringsUntil = `min(created + ${longestRingMs}, seen + iif(seen = created, ${unknownMs}, ${orphanMs}))`;
/** The precision of `seen`, because devices ask twice a second. */
const seenMs = 5000;

/** Ends calls whose devices are gone. Call it before every look at the calls. */
export function endForgotten({ run, now }: Service): void {
  run(
    `update calls set status = 'missed', finished = ${ringsUntil}
     where status = 'ringing' and finished is null and ${ringsUntil} <= ?`,
    now(),
  );
  run(
    `update calls set status = 'ended', finished = seen + ${forgottenMs}
     where status = 'active' and finished is null and seen + ${forgottenMs} <= ?`,
    now(),
  );
  // a device that was signed out has left the call and can't say so itself
  run(
    `update calls set status = iif(status = 'ringing', 'missed', 'ended'), finished = ?
     where finished is null and status in ('ringing', 'active') and (caller_session not in (select id from sessions)
       or status = 'active' and callee_session not in (select id from sessions))`,
    now(),
  );
}

/** Notes that a device in the call is still there. */
export function touchCall({ run, now }: Service, id: string, account: string): void {
  run(
    `update calls set seen = max(@now, created + 1) where id = @id and (seen = created or seen + ${seenMs} <= @now)
       and (caller = @account and status = 'ringing' or @account in (caller, callee) and status = 'active')`,
    { id, account, now: now() },
  );
}

/** Finds the call for one of its two people. */
export function findCall(service: Service, id: unknown, account: string): Call {
  endForgotten(service);
  const call = service.one<Call>("select * from calls where id = ? and ? in (caller, callee)", id, account);
  if (!call) throw new Refusal(404, "Звонок не найден.");
  return call;
}

/** Whether this very device takes part in the call, not just another one of the same person. */
export const isInCall = (call: Call, { id }: Session): boolean =>
  [call.caller_session, call.callee_session].includes(id);

export const isRunning = ({ status }: Call): boolean => status === "ringing" || status === "active";

export const otherOf = ({ caller, callee }: Call, account: string): string => (account === caller ? callee : caller);

export const described = (type: CallDescription["type"], sdp: string): CallDescription => ({ type, sdp });

export const callOver = () => new Refusal(409, "Звонок уже завершён.");

/** Checks a session description of this type and returns its text. */
export function sdpOf(value: unknown, type: CallDescription["type"]): string {
  const isWhole = isRecord(value) && value.type === type && typeof value.sdp === "string" && value.sdp !== "";
  if (!isWhole || String(value.sdp).length > 65_536) throw new Refusal(400, "Неверные данные звонка.");
  return String(value.sdp);
}
