import { isRecord } from "../kit/records";
import { codeLifeMs } from "../model/code-life";

/**
 * How long the current code remains valid. This only affects what is shown and enabled, since the server decides
 * about the code.
 */
export interface OtpWindowState {
  active: boolean;
  expired: boolean;
  /** The whole seconds left. */
  seconds: number;
  codeLength: number;
}

export interface OtpWindowOptions {
  now?: () => number;
  monotonicNow?: () => number;
  onState?: (state: OtpWindowState) => void;
}

interface OpenWindow {
  challenge: string;
  codeLength: number;
  expires: number;
  /** Both clocks at the beginning. Without an anchor, `expires` is a time of the wall clock. */
  anchor: { wall: number; monotonic: number } | null;
}

const toleranceMs = 2_000;

const badLifetime = () => new Error("Не удалось проверить срок кода. Запросите новый.");
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

export function createOtpWindow({
  now = Date.now,
  monotonicNow = () => performance.now(),
  onState = () => {},
}: OtpWindowOptions = {}) {
  let open: OpenWindow | null = null;

  function compute(): OtpWindowState {
    if (!open) return { active: false, expired: false, seconds: 0, codeLength: 8 };
    let time = now();
    const { anchor } = open;
    if (anchor) {
      const elapsed = time - anchor.wall;
      time = monotonicNow();
      const missed = elapsed - (time - anchor.monotonic);
      if (missed > toleranceMs) {
        // the monotonic clock stops while a phone sleeps, but the code keeps ageing
        anchor.monotonic -= missed;
        open.expires -= missed;
      } else if (!(missed >= -toleranceMs)) {
        // setting the clock back must not prolong the code
        open.expires = Math.min(open.expires, time);
      }
    }
    const left = open.expires - time;
    const seconds = left > 0 ? Math.ceil(left / 1000) : 0;
    return { active: true, expired: seconds === 0, seconds, codeLength: open.codeLength };
  }

  function refresh(): OtpWindowState {
    const state = compute();
    onState(state);
    return state;
  }

  /** When the code expires: counted from the arrival of the reply, minus the duration of the whole request. */
  function readExpiry(
    reply: Record<string, unknown>,
    previous: OpenWindow | null,
  ): Pick<OpenWindow, "expires" | "anchor"> {
    const { issuedAt, expires, requestElapsedMs, receivedAtMonotonic } = reply;
    const wall = now();
    if (issuedAt === undefined) {
      const end = expires ?? wall + codeLifeMs;
      if (!isWhole(end) || end > wall + codeLifeMs) throw badLifetime();
      return { expires: end, anchor: null };
    }
    if (!isWhole(issuedAt) || !isWhole(expires) || expires < issuedAt || expires - issuedAt > codeLifeMs)
      throw badLifetime();
    if (typeof requestElapsedMs !== "number" || !(requestElapsedMs >= 0 && requestElapsedMs < Infinity))
      throw badLifetime();
    if (typeof receivedAtMonotonic !== "number" || !Number.isFinite(receivedAtMonotonic)) throw badLifetime();
    const monotonic = monotonicNow();
    if (!(monotonic >= receivedAtMonotonic && monotonic < Infinity))
      throw new Error("Не удалось проверить время запроса.");
    const end = receivedAtMonotonic + Math.max(0, expires - issuedAt - requestElapsedMs);
    // beginning again with the same challenge never prolongs it
    const isSame = previous?.anchor && previous.challenge === reply.challenge;
    return { expires: isSame ? Math.min(end, previous.expires) : end, anchor: { wall, monotonic } };
  }

  return {
    /** The challenge to which the current code belongs. */
    get challenge(): string | null {
      return open?.challenge ?? null;
    },
    /** Begins with the reply to a request for a code. The old code ends even if this fails. */
    begin(reply: unknown): OtpWindowState {
      compute(); // applies a change of the clocks to the old code before it is compared
      const previous = open;
      open = null;
      if (!isRecord(reply) || typeof reply.challenge !== "string" || !reply.challenge)
        throw new Error("Сервер не подтвердил запрос кода.");
      const codeLength = reply.codeLength ?? 8;
      if (codeLength !== 4 && codeLength !== 8) throw new Error("Неизвестный формат кода. Запросите новый код.");
      open = { challenge: reply.challenge, codeLength, ...readExpiry(reply, previous) };
      return refresh();
    },
    refresh,
    /** Whether this code can be sent for this challenge now. */
    accepts(challenge: string | null, code: string): boolean {
      const { active, expired, codeLength } = refresh();
      return active && !expired && open?.challenge === challenge && /^\d+$/.test(code) && code.length === codeLength;
    },
    reset(): OtpWindowState {
      open = null;
      return refresh();
    },
  };
}
