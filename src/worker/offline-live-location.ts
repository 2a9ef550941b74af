import { isRecord } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { isCurrentIdentity } from "../store/device-record";
import { liveSessionsPath, readLiveSessions, showSharing } from "../store/live-sessions";
import type { OfflineIdentity, RecordStore } from "../store/offline-store";
import { isPast } from "./kept-reads";
import { applyOfflineMessageMarks } from "./offline-message-marks";

interface SavedSharings extends OfflineIdentity {
  /** The saved answer: one sharing or a list of them. */
  value: unknown;
  now?: number;
}

/**
 * Saved live places as they may be shown without a network. Those whose message is gone are left out; a sharing that is
 * over or was stopped on this device loses its point. Answers null when the account has changed.
 */
export async function offlineLiveLocations(
  store: RecordStore,
  { owner, epoch, value, now = serverNow() }: SavedSharings,
): Promise<{ value: unknown } | null> {
  const record = await store.loadSnapshot(owner, liveSessionsPath);
  const sessions = new Map(readLiveSessions(record?.value).map((session) => [session.id, session]));
  const left: unknown[] = [];
  for (const saved of Array.isArray(value) ? value : [value]) {
    if (!isRecord(saved) || isPast(saved.expires, now)) continue;
    const { scope, target } = saved;
    if ((scope !== "chat" && scope !== "group") || typeof target !== "string") continue;
    const place = { owner, epoch, scope, target };
    const marked = await applyOfflineMessageMarks(store, { ...place, messages: [saved] });
    if (!marked) return null;
    const [sharing] = marked;
    if (!sharing || sharing.deleted) continue;
    left.push(showSharing(sharing as never, saved.owner === owner ? sessions.get(String(saved.id)) : undefined, now));
  }
  if (!(await isCurrentIdentity(store, { owner, epoch }))) return null;
  return { value: Array.isArray(value) ? left : (left[0] ?? null) };
}
