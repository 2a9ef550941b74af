/** The days by which the service counts, and people their age. Moscow has no summer time. */

export const moscowAheadMs = 3 * 3_600_000;

/** "2026-01-31" */
export const moscowDay = (ms: number): string => new Date(ms + moscowAheadMs).toISOString().slice(0, 10);
