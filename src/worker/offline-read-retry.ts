import { RecentMap } from "../kit/recent-map";

interface Failure<Reason> {
  count: number;
  failedAt: number;
  until: number;
  reason: Reason;
}

export interface ReadRetryOptions {
  clock?: () => number;
  random?: () => number;
  maxEntries?: number;
}

/**
 * Remembers which reads failed lately, so that a struggling server isn't asked again for what the device can answer.
 */
export function createOfflineReadRetry<Reason extends string = string>({
  clock = Date.now,
  random = Math.random,
  maxEntries = 256,
}: ReadRetryOptions = {}) {
  if (!Number.isSafeInteger(maxEntries) || maxEntries < 1 || maxEntries > 1000)
    throw new Error("Invalid retry memory limit");
  /** The failed reads in the order of their last failure, the oldest first. */
  const failures = new RecentMap<Failure<Reason>>(maxEntries);

  /** The last failure of this read, unless the clock has gone back behind it. */
  function lastFailure(key: string, now: number): Failure<Reason> | undefined {
    const last = failures.get(key);
    if (last && now < last.failedAt) failures.delete(key);
    else return last;
  }

  return {
    /** Why and how long the network is left alone; null when it may be asked. */
    cooling(key: string): { reason: Reason; retryAfterMs: number } | null {
      const now = clock();
      const last = lastFailure(key, now);
      return last && now < last.until ? { reason: last.reason, retryAfterMs: last.until - now } : null;
    },
    failed(key: string, reason: Reason): void {
      const now = clock();
      const count = Math.min(5, (lastFailure(key, now)?.count ?? 0) + 1);
      const chance = random();
      const jitter = Number.isFinite(chance) ? 0.8 + 0.4 * Math.min(1, Math.max(0, chance)) : 1;
      const delay = Math.round(Math.min(30_000, 2000 * 2 ** (count - 1) * jitter));
      failures.set(key, { count, failedAt: now, until: now + delay, reason });
    },
    clear(key: string): void {
      failures.delete(key);
    },
    clearAll(): void {
      failures.clear();
    },
  };
}
