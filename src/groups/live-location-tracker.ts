/*
 * Takes each position from the device through one path: it becomes the sharing's `place` and
 * `pending` point, `queue` sets a timer for it, and `send` passes it to the server. Points that
 * come during a request replace each other in `pending`, and the newest is queued when the request
 * is over. Each sharing has its own state in one map, and every way to its end goes through
 * `finish`, which ends its `life` and with it the timers and the watching.
 */
import { followPosition } from "../kit/device-position";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { isRecord, statusOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { LiveLocationSharing } from "./live-location-records";

/**
 * Watches the position for each sharing, and sends the newest point to the server: one request at a time, never two
 * within the interval, each with a higher number. Devices are silent about somebody who stands still, so his point is
 * sent again before the others take it for an old one.
 */

export type TrackingStatus =
  | "watching"
  | "updating"
  | "waiting"
  | "permission-or-signal"
  | "ended"
  | "access-revoked"
  | "stopping"
  | "stopped"
  | "stop-pending";

export interface LiveLocationChange {
  id: string;
  owner: string;
  status: TrackingStatus;
  /** A sentence for the user; "" when nothing is wrong. */
  error: string;
}

interface Point {
  lat: number;
  lng: number;
  accuracy: number | null;
}

interface TrackedSharing {
  id: string;
  owner: string;
  endsAt: number;
  /** The number of the last point that was sent. */
  sequence: number;
  /**
   * Begins with the time of tracking, so the first point waits for the interval as well.
   */
  lastSent: number;
  /** The newest point that still has to be sent. */
  pending: Point | null;
  /** Where the device is; null while it can't tell. */
  place: Point | null;
  /**
   * While a request runs `queue` does nothing; `send` queues again when it is done.
   */
  isBusy: boolean;
  /**
   * Undefined when no sending is planned; otherwise new points share the planned one.
   */
  timer?: number;
  repeat?: number;
  /**
   * Owns the timers and the position watch. Once ended it isn't used again: tracking anew makes a
   * new one.
   */
  life: Lifetime;
}

export const locationsPath = "chat-live-locations";

/** A request for one account: without a body it reads. */
export type AccountRequest = (
  path: string,
  body: Record<string, unknown> | undefined,
  owner: string,
) => Promise<unknown>;

export interface LiveLocationTrackerOptions {
  api: AccountRequest;
  /** Whether the account may still act here. */
  isOwner: (owner: string) => boolean;
  geolocation?: Pick<Geolocation, "watchPosition" | "clearWatch">;
  now?: () => number;
  schedule?: (work: () => void, ms: number) => number;
  unschedule?: (timer: number | undefined) => void;
  onChange?: (change: LiveLocationChange) => void;
  intervalMs?: number;
  /** Readers call a point old after 30 s. */
  repeatMs?: number;
}

/**
 * These answers end the tracking; after other failures the next point or the repeat tries again.
 */
const closed = new Set([403, 404, 409, 410]);
const unavailable = "Геолокация недоступна";

/**
 * A latitude of 91 or a longitude of NaN gives null, but a point whose accuracy isn't a number is
 * kept, with null for the accuracy.
 */
function pointOf({ coords: { latitude: lat, longitude: lng, accuracy } }: GeolocationPosition): Point | null {
  const isPlace = Number.isFinite(lat) && Number.isFinite(lng) && Math.abs(lat) <= 90 && Math.abs(lng) <= 180;
  return isPlace ? { lat, lng, accuracy: Number.isFinite(accuracy) ? accuracy : null } : null;
}

export function createLiveLocationTracker({
  api,
  isOwner,
  geolocation = navigator.geolocation,
  now = serverNow,
  schedule = (work, ms) => window.setTimeout(work, ms),
  unschedule = (timer) => clearTimeout(timer),
  onChange = () => undefined,
  intervalMs = 5000,
  repeatMs = 20_000,
}: LiveLocationTrackerOptions) {
  const sharings = new Map<string, TrackedSharing>();

  // Asked anew after each wait, since the account, the time or a stop may have ended the sharing
  // meanwhile.
  const isValid = ({ life, owner, endsAt }: TrackedSharing) => !life.ended && isOwner(owner) && endsAt > now();
  const report = ({ id, owner }: TrackedSharing, status: TrackingStatus, error = "") =>
    onChange({ id, owner, status, error });

  function finish(tracked: TrackedSharing, status?: TrackingStatus, error?: string): void {
    // Several ends may meet, such as a stop and the expiry; only the first one counts and is
    // reported.
    if (tracked.life.ended) return;
    tracked.life.end();
    // The id may belong to a newer tracking by now, which must stay.
    if (sharings.get(tracked.id) === tracked) sharings.delete(tracked.id);
    // Without a status the end is silent, as when the account has changed or the tracker is
    // disposed of.
    if (status) report(tracked, status, error);
  }

  function queue(tracked: TrackedSharing): void {
    if (tracked.life.ended || tracked.isBusy || tracked.timer !== undefined) return;
    // the clock may have been set back meanwhile
    const wait = Math.min(intervalMs, Math.max(0, intervalMs - (now() - tracked.lastSent)));
    tracked.timer = schedule(() => {
      // Cleared before sending, or no later point could be queued.
      tracked.timer = undefined;
      void send(tracked);
    }, wait);
  }

  function planRepeat(tracked: TrackedSharing): void {
    const { sequence } = tracked;
    unschedule(tracked.repeat);
    tracked.repeat = schedule(() => {
      // A higher number means that another point went out since, and that one has planned its own
      // repeat.
      if (tracked.life.ended || !tracked.place || tracked.sequence > sequence) return;
      // A newer point that already waits isn't replaced by the known place.
      tracked.pending ??= tracked.place;
      queue(tracked);
    }, repeatMs);
  }

  async function send(tracked: TrackedSharing): Promise<void> {
    const { id, owner, pending } = tracked;
    if (!isValid(tracked)) return finish(tracked);
    if (!pending) return;
    // All of this is set before the request. A point that comes meanwhile finds `pending` empty
    // and isn't lost, and the number is used up even if the request fails, so it never goes out
    // twice.
    Object.assign(tracked, { pending: null, isBusy: true, sequence: tracked.sequence + 1, lastSent: now() });
    // Planned before the answer is known, so a point that got lost is followed by another even if
    // the device stays silent.
    planRepeat(tracked);
    report(tracked, "updating");
    try {
      const reply = await api(locationsPath, { action: "update", id, sequence: tracked.sequence, ...pending }, owner);
      if (!isValid(tracked)) return;
      if (isRecord(reply) && reply.active === false) finish(tracked, "ended");
      else report(tracked, "watching");
    } catch (error) {
      if (!isValid(tracked)) return;
      if (closed.has(statusOf(error)))
        finish(tracked, "access-revoked", "Доступ к трансляции закрыт. Передача на устройстве остановлена.");
      else report(tracked, "waiting", "Не удалось обновить точку. У собеседника остаётся время последнего обновления.");
    } finally {
      // Must come before `queue`, which turns back while the sharing is busy.
      tracked.isBusy = false;
      if (tracked.pending) queue(tracked);
    }
  }

  function watch(tracked: TrackedSharing): void {
    const { life, endsAt } = tracked;
    // Ends the sharing on time even if the device reports no more positions.
    const expiry = schedule(() => finish(tracked, "ended"), Math.max(0, endsAt - now()));
    life.own(() => unschedule(expiry));
    // Reads the timer when the life ends, not now, because `queue` replaces it again and again.
    life.own(() => unschedule(tracked.timer));
    life.own(() => unschedule(tracked.repeat));
    const stop = followPosition(
      {
        enableHighAccuracy: true,
        maximumAge: 10_000,
        timeout: 15_000,
        missing: unavailable,
        failed: "Не удаётся определить точку. Проверьте разрешение и сигнал геолокации.",
      },
      (position) => {
        if (!isValid(tracked)) return finish(tracked);
        const point = pointOf(position);
        if (!point) return;
        tracked.place = point;
        tracked.pending = point;
        queue(tracked);
      },
      (error) => {
        // The repeat must not pass off an old place as fresh. A point that already waits is still
        // sent.
        tracked.place = null;
        if (isValid(tracked)) report(tracked, "permission-or-signal", error);
      },
      geolocation,
    );
    life.own(stop);
  }

  return {
    track({ id, owner, endsAt, sequence = 0, active }: LiveLocationSharing, account: string): void {
      if (!active || owner !== account || !isOwner(owner) || endsAt <= now())
        throw new Error("Трансляция завершена или аккаунт изменился");
      if (!geolocation?.watchPosition) throw new Error(unavailable);
      const old = sharings.get(id);
      // Tracking the same sharing twice keeps the running one, with its number and its timers.
      if (old && isValid(old)) return;
      // The old one has expired or lost its account but wasn't cleaned up yet; its watch must end
      // before another begins.
      if (old) finish(old);
      const life = createLifetime();
      const tracked = { id, owner, endsAt, sequence, lastSent: now(), pending: null, place: null, isBusy: false, life };
      sharings.set(id, tracked);
      watch(tracked);
      report(tracked, "watching");
    },

    isTracking: (id: string): boolean => sharings.has(id),

    /** Stops sending points at once. True when the sharing was tracked here. */
    pause(id: string): boolean {
      // Reports `stopping` only if it was tracked; the manager uses the answer to decide whether
      // to report a stop that the server missed.
      const tracked = sharings.get(id);
      if (tracked) finish(tracked, "stopping");
      return tracked !== undefined;
    },

    dispose(): void {
      // Goes through a copy, because `finish` removes entries from the map.
      for (const tracked of [...sharings.values()]) finish(tracked);
    },
  };
}
