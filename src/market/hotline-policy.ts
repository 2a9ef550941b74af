import { recordsOf } from "../kit/records";

/**
 * The hot line is an advertisement for a day: each has ten seconds of every five minutes to itself. The service decides
 * who has paid for which; here stands what follows from that at a given moment.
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
  /** Of `capacity`, from 0: the same for everybody, by the clock. */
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

/** What is on air. Two at once are a mistake that must favour none of them. */
export function hotlinePlacementAt(placements: unknown, now = Date.now()): HotlinePlacement | null {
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

/** The first slot that is free for the whole day from `startsAt`; null: all are taken. */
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
