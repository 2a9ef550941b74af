import { recordsOf } from "../kit/records";
import { serverNow } from "../kit/server-time";

/**
 * The hot line shows an advertisement for a day: ten seconds in every five minutes are its own. The server knows who has
 * paid for which slot; this file tells what follows from that at a given moment.
 */
export const hotlinePolicy = Object.freeze({
  name: "Горящая строка",
  priceKopeks: 8000,
  durationMs: 24 * 3_600_000,
  cycleMs: 300_000,
  slotMs: 10_000,
  capacity: 30,
  automaticRenewal: false,
});

export interface HotlinePlacement {
  listingId: string;
  /** The place in the cycle, from 0. The clock decides when its turn comes, so everybody sees the same advertisement. */
  slot: number;
  startsAt: number;
  endsAt: number;
  status: "active" | "reserved";
  paymentStatus: "paid" | "reserved";
  title?: string;
  city?: string;
  advertisingLabel?: string;
}

const { durationMs, cycleMs, slotMs, capacity } = hotlinePolicy;
export const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/** The advertisement of this moment. Two for the same slot are a mistake: neither is shown. */
export function hotlinePlacementAt(placements: unknown, now = serverNow()): HotlinePlacement | null {
  if (!isTime(now)) return null;
  const slot = Math.floor((now % cycleMs) / slotMs);
  const found = recordsOf(placements).filter(
    ({ listingId, startsAt, endsAt, ...row }) =>
      row.slot === slot &&
      row.paymentStatus === "paid" &&
      row.status === "active" &&
      isTime(startsAt) &&
      isTime(endsAt) &&
      endsAt - startsAt === durationMs &&
      startsAt <= now &&
      now < endsAt &&
      typeof listingId === "string" &&
      listingId !== "",
  );
  return found.length === 1 ? (found[0] as unknown as HotlinePlacement) : null;
}

/** The first slot that is free for the whole day from `startsAt`; null when all are taken. */
export function availableHotlineSlot(reservations: unknown, startsAt: number): number | null {
  if (!isTime(startsAt)) throw new Error("Проверьте начало размещения");
  const end = startsAt + durationMs;
  if (!isTime(end)) throw new Error("Проверьте срок размещения");
  const busy = new Set(
    recordsOf(reservations)
      .filter(({ paymentStatus }) => paymentStatus === "reserved" || paymentStatus === "paid")
      .filter(({ status }) => status === "active" || status === "reserved")
      .filter((row) => Number(row.startsAt) < end && startsAt < Number(row.endsAt))
      .map(({ slot }) => slot),
  );
  const free = Array.from({ length: capacity }, (_, slot) => slot).find((slot) => !busy.has(slot));
  return free ?? null;
}
