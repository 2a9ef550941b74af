import { unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { createTermClock, type Term } from "../worker/term-clock";

/**
 * Until when the server lets somebody read a group's topics, or one of them, counted on the device's own clock. The server
 * decides; this record only closes a view in time, also without a network.
 */

/** How the server tells it, in ms of its own clock. Only the time that is left crosses over to the device. */
export interface TimedAccess {
  checkedAt: number;
  /** Null is without an end. */
  expiresAt: number | null;
}

/** Taken before a request leaves. */
export interface CapturedLease {
  startedAt: number;
  path: string;
  token: string | null;
}

export type LeaseState = "open" | "ended" | "clock changed";

export interface TopicLeaseOptions {
  store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">;
  clock?: () => number;
  /** Refuses access without an end. */
  requiresExpiry?: boolean;
}

const isTime = (value: unknown): value is number => Number.isSafeInteger(value);

/** A deadline of 0 is withdrawn. */
function readLease(value: unknown): Term | null {
  if (!isRecord(value) || typeof value.token !== "string") return null;
  const { token, deadline, lastSeen, clockChanged } = value;
  if (!isTime(lastSeen) || (deadline !== null && !isTime(deadline))) return null;
  return { token, deadline, lastSeen, clockChanged: clockChanged !== false };
}

function readAccess(value: unknown): TimedAccess | null {
  const { checkedAt, expiresAt } = isRecord(value) ? value : {};
  if (!isTime(checkedAt) || checkedAt < 0) return null;
  return expiresAt === null || (isTime(expiresAt) && expiresAt >= checkedAt) ? { checkedAt, expiresAt } : null;
}

function pathOf(id: string): string {
  if (typeof id !== "string" || id === "" || id.length > 100) throw new Error("Invalid group");
  return `access/topic-lease/${JSON.stringify(id)}`;
}

export function createTopicLease({ store, clock = Date.now, requiresExpiry = false }: TopicLeaseOptions) {
  const view = createTermClock(clock);

  /** False: somebody has decided since, or the account has changed. */
  async function decide(owner: string, { path, token }: CapturedLease, deadline: number | null, epoch: number) {
    const lease: Term = { token: uuid(), deadline, lastSeen: clock(), clockChanged: false };
    const change = (old: unknown) => ((readLease(old)?.token ?? null) === token ? lease : undefined);
    return readLease(await store.updateSnapshot(owner, path, change, epoch))?.token === lease.token;
  }

  async function look(owner: string, id: string, epoch: number): Promise<LeaseState> {
    const path = pathOf(id);
    const stored = await store.loadSnapshot(owner, path);
    const lease = stored?.epoch === epoch ? readLease(stored.value) : null;
    if (!lease) return "ended";
    const { isOver, clockChanged, news } = view(lease);
    if (news) {
      const change = (newest: unknown) =>
        readLease(newest)?.token === lease.token ? { ...lease, ...news } : undefined;
      // a full disk closes nothing
      await store.updateSnapshot(owner, path, change, epoch).catch(unheard);
    }
    if (isOver) return "ended";
    return clockChanged ? "clock changed" : "open";
  }

  return {
    async capture(owner: string, id: string): Promise<CapturedLease> {
      const path = pathOf(id);
      const startedAt = clock();
      const stored = await store.loadSnapshot(owner, path);
      return { startedAt, path, token: readLease(stored?.value)?.token ?? null };
    },

    /** What an answer of the server says. Counted from the moment of asking, the time ends no later than the server's. */
    async save(owner: string, captured: CapturedLease, stamp: unknown, epoch: number): Promise<boolean> {
      const now = clock();
      const access = readAccess(stamp);
      if (!isTime(now) || !access || (requiresExpiry && access.expiresAt === null))
        throw new Error("Не удалось проверить срок доступа");
      const { startedAt } = captured;
      if (!isTime(startedAt) || now < startedAt) throw new Error("Часы устройства изменились");
      const deadline = access.expiresAt === null ? null : startedAt + (access.expiresAt - access.checkedAt);
      if (deadline !== null && !isTime(deadline)) throw new Error("Неверный срок доступа");
      return decide(owner, captured, deadline, epoch);
    },

    /** The server has refused. */
    revoke: (owner: string, captured: CapturedLease, epoch: number): Promise<boolean> =>
      decide(owner, captured, 0, epoch),

    /** Apart from the end it names the clock that went back: then one answer of the server opens it again. */
    look,

    allowed: async (owner: string, id: string, epoch: number): Promise<boolean> =>
      (await look(owner, id, epoch)) === "open",
  };
}

export type TopicLeases = ReturnType<typeof createTopicLease>;
