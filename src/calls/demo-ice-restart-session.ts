import { isRecord } from "../kit/records";
import type { CallDescription, RestartState } from "../model/call-records";

/**
 * The service's side of renegotiating a broken call. Only the caller makes offers, so that two never cross, and each
 * offer has the next higher number. The service stores `state` with the call.
 */

/** One device of one account. */
export interface RestartParticipant {
  account: string;
  session: string;
}

type Role = "caller" | "callee";

export interface RestartNegotiation {
  /** The sides that support a renegotiation. */
  advertised: Role[];
  /** The callee has lost the connection, and no offer has been made since. */
  requested: boolean;
  /** The number of the last accepted offer. */
  revision: number;
  pending: { revision: number; expiresAt: number; offer: CallDescription; answer: CallDescription | null } | null;
  /** When the last offers were accepted. */
  offeredAt: number[];
}

export interface RestartSessionOptions {
  caller: RestartParticipant;
  callee: RestartParticipant;
  state?: RestartNegotiation;
  /** How long an offer stays valid. */
  timeoutMs?: number;
  clock?: () => number;
}

const rateMs = 60_000;
const mostOffers = 3;
const mostText = 24_000;

/** A refusal with the HTTP status that the client expects. */
export class RestartRefusal extends Error {
  constructor(
    readonly status: 400 | 403 | 409 | 429,
    message: string,
  ) {
    super(message);
  }
}

function readDescription(value: unknown, type: CallDescription["type"]): CallDescription {
  const sdp = isRecord(value) && value.type === type ? value.sdp : null;
  if (typeof sdp !== "string" || !sdp.startsWith("v=0") || sdp.length > mostText) {
    throw new RestartRefusal(400, "Invalid restart description");
  }
  return { type, sdp };
}

export function createIceRestartSession({
  caller,
  callee,
  state = { advertised: [], requested: false, revision: 0, pending: null, offeredAt: [] },
  timeoutMs = 20_000,
  clock = Date.now,
}: RestartSessionOptions) {
  const isBound = [caller, callee].every(({ account, session }) => account && session);
  if (!isBound || caller.account === callee.account) throw new Error("Bound participants required");
  if (!(timeoutMs >= 1000 && timeoutMs <= 30_000)) throw new Error("Invalid restart timeout");

  function roleOf({ account, session }: RestartParticipant): Role {
    if (account === caller.account && session === caller.session) return "caller";
    if (account === callee.account && session === callee.session) return "callee";
    throw new RestartRefusal(403, "Wrong call participant or session");
  }

  let isEnded = false;
  const isSupported = () => state.advertised.length === 2;

  function needSupport(): void {
    if (!isSupported()) throw new RestartRefusal(409, "Both peers must support restart");
  }

  function offer(role: Role, revision: unknown, value: unknown): object {
    if (role !== "caller") throw new RestartRefusal(403, "Only caller offers: glare avoided");
    needSupport();
    const description = readDescription(value, "offer");
    const { pending } = state;
    // the client repeats an offer whose reply was lost
    if (pending?.revision === revision && pending?.offer.sdp === description.sdp) return { revision };
    if ((pending && !pending.answer) || revision !== state.revision + 1) {
      throw new RestartRefusal(409, "Restart revision conflict");
    }
    if (state.offeredAt.length >= mostOffers) throw new RestartRefusal(429, "Restart rate limit");
    const now = clock();
    state.revision += 1;
    state.requested = false;
    state.offeredAt.push(now);
    state.pending = { revision: state.revision, expiresAt: now + timeoutMs, offer: description, answer: null };
    return { revision };
  }

  function answer(role: Role, revision: unknown, value: unknown): object {
    if (role !== "callee") throw new RestartRefusal(403, "Only callee answers");
    const { pending } = state;
    if (!pending || pending.revision !== revision) throw new RestartRefusal(409, "Stale restart answer");
    const description = readDescription(value, "answer");
    if (pending.answer && pending.answer.sdp !== description.sdp) {
      throw new RestartRefusal(409, "Conflicting restart answer");
    }
    pending.answer = description;
    return { ok: true };
  }

  function readState(role: Role): RestartState {
    const { requested, revision, pending } = state;
    const part = role === "callee" ? { offer: pending?.offer } : { answer: pending?.answer };
    const restart = pending && { revision: pending.revision, expiresAt: pending.expiresAt, ...part };
    return { supported: isSupported(), requested, revision, restart };
  }

  return {
    state,

    /** Handles a request of one device, and returns the reply. */
    act(who: RestartParticipant, { action, revision, description }: Record<string, unknown>): object {
      const role = roleOf(who);
      if (isEnded) throw new RestartRefusal(409, "Call ended");
      const now = clock();
      if (state.pending && state.pending.expiresAt <= now) state.pending = null;
      state.offeredAt = state.offeredAt.filter((at) => at + rateMs > now);
      switch (action) {
        case "advertise":
          if (!state.advertised.includes(role)) state.advertised.push(role);
          return { supported: isSupported() };
        case "read":
          return readState(role);
        case "request":
          needSupport();
          state.requested = true;
          return { ok: true };
        case "offer":
          return offer(role, revision, description);
        case "answer":
          return answer(role, revision, description);
        case "settled":
          // only the caller confirms, and repeats that until the connection is back
          if (role !== "caller" || revision !== state.revision) throw new RestartRefusal(409, "Stale restart revision");
          return { ok: true, revision };
        default:
          throw new RestartRefusal(400, "Invalid restart action");
      }
    },

    end(): void {
      isEnded = true;
      state.requested = false;
      state.pending = null;
    },
  };
}
