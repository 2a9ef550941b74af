import type { Context, MiddlewareHandler } from "hono";
import { moscowDay } from "../../src/kit/moscow-day";
import { isRecord, textOf } from "../../src/kit/records";
import { writeLightly } from "../database";
import type { Service } from "../service";

/**
 * Counts events for each day, without any information about people. Modules call `countEvent` in the transaction of
 * the event. Refusals and crashes are counted from the replies.
 */
export const tables = `
  create table if not exists event_counts (
    -- the date in Moscow
    day text not null,
    kind text not null,
    channel text not null,
    section text not null,
    reason text not null,
    count integer not null,
    primary key (day, kind, channel, section, reason)
  ) without rowid;`;

export interface CountedEvent {
  kind: string;
  /** The way in which a code is sent. */
  channel?: string;
  /** For a call: audio or video. */
  section?: string;
  reason?: string;
}

const channels = new Map<unknown, string>([
  ["email", "email"],
  ...["phone", "call", "callcheck"].map((way) => [way, "phone"] as const),
]);
export const channelOf = (way: unknown): string => channels.get(way) ?? "unknown";

/** The number of crashes since the start of the service. */
const failures = new WeakMap<Service, number>();
export const countFailures = (service: Service): number => failures.get(service) ?? 0;

/** Counts an event. If that fails, the event itself still succeeds. */
export function countEvent(service: Service, { kind, channel = "", section = "", reason = "" }: CountedEvent): void {
  try {
    service.run(
      `insert into event_counts (day, kind, channel, section, reason, count) values (?, ?, ?, ?, ?, 1)
       on conflict do update set count = count + 1`,
      moscowDay(service.now()),
      kind,
      channel,
      section,
      reason,
    );
  } catch (error) {
    console.error(error);
    failures.set(service, countFailures(service) + 1);
  }
}

/** The steps of the sign-in that prove an identity. */
const proofs = ["/auth/verify", "/auth/call-status", "/auth/pin-verify", "/auth/phone-account-choice"];

function requestRefusal(status: number, channel: string): string {
  if (status === 429) return "rate_limit";
  if (channel === "unknown") return "delivery_unavailable";
  return status === 400 ? "invalid_input_or_consent" : "request_rejected";
}

function proofRefusal(path: string, status: number): string {
  if (status === 429) return "rate_limit";
  const isWrong = status === 400 || (status === 403 && path === "/auth/pin-verify");
  return isWrong ? "invalid_or_expired_code_or_pin" : "verification_rejected";
}

async function eventOf({ one }: Service, { req, res }: Context): Promise<CountedEvent | null> {
  const { method, path } = req;
  const { status } = res;
  if (status >= 500) return { kind: "server_error" };
  if (path.endsWith(".apk") && res.ok) return { kind: "apk_response" };
  if (method !== "POST" || status < 400) return null;
  // a missing session or a broken connection doesn't count as a refusal
  if (path.startsWith("/api/")) return status === 401 || status === 408 ? null : { kind: "api_rejected" };
  if (path !== "/auth/request" && !proofs.includes(path)) return null;

  // a body that was too large or never came whole isn't read here either
  const body: unknown = status === 413 || status === 408 ? null : await req.json().catch(() => null);
  const form = isRecord(body) ? body : {};
  if (path === "/auth/request") {
    const channel = channelOf(form.channel);
    return { kind: "auth_request", channel, reason: requestRefusal(status, channel) };
  }
  const ticket = textOf(form.challenge ?? form.pinTicket ?? form.choiceTicket);
  const channel = channelOf(one<{ channel: string }>("select channel from sign_ins where id = ?", ticket)?.channel);
  return { kind: "auth_failure", channel, reason: proofRefusal(path, status) };
}

/** Counts refusals and crashes. Somebody may cause thousands, and each wait for the disk would hold up the others. */
export const countReplies =
  (service: Service): MiddlewareHandler =>
  async (context, next) => {
    await next();
    const event = await eventOf(service, context);
    if (event) writeLightly(service.db, () => countEvent(service, event));
  };
