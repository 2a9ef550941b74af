/**
 * The server's time. Whatever the server has set an end to (a message that disappears, a shared place, an event) is
 * compared with it, because the clock of a device may be wrong. Page and worker each learn it from the `Date` of the
 * answers that they get; those that the worker makes from saved copies have one, too.
 */

/** What is known of the time, to be kept when a page or a worker ends. */
export interface TimeMark {
  /** How much the server's clock is ahead of the device's, in ms. */
  ahead: number;
  /** The latest time that was seen, by the server's clock. */
  seen: number;
}

/** `Date` has whole seconds, and a busy server writes it a moment late. A clock that is right within this stays as it is. */
const preciseMs = 2000;

export function createServerTime(clock: () => number = () => Date.now()) {
  let ahead = 0;
  let seen = Number.NEGATIVE_INFINITY;

  const now = () => clock() + ahead;

  return {
    now,

    /** A time of the device's clock, by the server's. */
    of: (deviceTime: number): number => deviceTime + ahead,

    /** Takes the time from an answer to a request that was sent at `askedAt`, by the device's clock. */
    follow({ headers }: Pick<Response, "headers">, askedAt: number): void {
      const sent = Date.parse(headers.get("date") ?? "");
      const arrived = clock();
      // the device's clock was set back in between
      if (Number.isNaN(sent) || arrived < askedAt) return;
      ahead = Math.min(Math.max(ahead, sent - arrived), sent + preciseMs - askedAt);
      seen = now();
    },

    /**
     * Goes on from the latest time that was seen, when the device's clock has been set back since. `earlier` is what a
     * page or worker before this one knew; the server's own word counts more.
     */
    goOn(earlier: TimeMark | null = null): TimeMark {
      if (earlier && seen === Number.NEGATIVE_INFINITY) ({ ahead, seen } = earlier);
      ahead += Math.max(0, seen - now());
      seen = now();
      return { ahead, seen };
    },
  };
}

export type ServerTime = ReturnType<typeof createServerTime>;

/** The one of this page or worker. */
export const serverTime = createServerTime();

export const serverNow = serverTime.now;
