import { isRecord } from "../kit/records";
import { serverTime, type TimeMark } from "../kit/server-time";
import type { OfflineIdentity, RecordStore } from "../store/offline-store";

/**
 * Keeps the server's time over the many ends of the worker. Without a network a clock that was set back brings nothing
 * back: time goes on from the latest moment that the device has seen.
 */
const path = "access/server-time";

/** A difference of the clocks that is worth a write. */
const preciseMs = 2000;
/** How far the record may stay behind, while copies are shown and while the server answers. */
export const seenMs = { copies: 60_000, answers: 600_000 };

function readMark(value: unknown): TimeMark | null {
  const { ahead, seen } = isRecord(value) ? value : {};
  return Number.isFinite(ahead) && Number.isFinite(seen) ? { ahead: Number(ahead), seen: Number(seen) } : null;
}

export function createKeptTime(store: Pick<RecordStore, "loadSnapshot" | "updateSnapshot">, time = serverTime) {
  let kept: { owner: string; mark: TimeMark | null } | null = null;

  /** To be called before a saved copy is shown, and after an answer of the server. */
  return async function keepTime({ owner, epoch }: OfflineIdentity<string | null>, restMs: number): Promise<void> {
    if (!owner) return;
    if (kept?.owner !== owner) kept = { owner, mark: readMark((await store.loadSnapshot(owner, path))?.value) };
    const { mark } = kept;
    const next = time.goOn(mark);
    const isNear = (name: "ahead" | "seen", ms: number) => mark !== null && Math.abs(next[name] - mark[name]) < ms;
    if (isNear("ahead", preciseMs) && isNear("seen", restMs)) return;
    kept = { owner, mark: next };
    await store.updateSnapshot(owner, path, () => next, epoch);
  };
}
