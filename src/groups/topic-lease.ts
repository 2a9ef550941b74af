import { unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { createTermClock, type Term } from "../worker/term-clock";

/**
 * Remembers until when the topics of a group, or a single one, may be read, by the clock of the device. The server
 * decides; this record lets a view close in time even without a network.
 */

/** The server's answer, in ms of its own clock. The device only uses the time that is left. */
export interface TimedAccess {
  checkedAt: number;
  /** Null: access has no end. */
  expiresAt: number | null;
}

/** What was stored before a request is sent. */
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

/** A deadline of 0 means that access was withdrawn. */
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

  /** False when another decision was stored since `capture`, or the account has changed. */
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
      // a full disk must not close the view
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

    /** Stores the server's answer. Counted from the start of the request, access never ends later than there. */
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

    /** Stores that the server has denied access. */
    revoke: (owner: string, captured: CapturedLease, epoch: number): Promise<boolean> =>
      decide(owner, captured, 0, epoch),

    /** "clock changed": the device's clock was set back, and the next answer of the server opens the place again. */
    look,

    allowed: async (owner: string, id: string, epoch: number): Promise<boolean> =>
      (await look(owner, id, epoch)) === "open",
  };
}

export type TopicLeases = ReturnType<typeof createTopicLease>;
