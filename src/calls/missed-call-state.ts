import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import { createTickets } from "../kit/ticket";
import type { CallMode } from "../model/call-records";

/** A call that nobody has answered on any device of the user. */
export interface MissedCall {
  id: string;
  peer: string;
  name?: string;
  mode: CallMode;
  /** When it ended, in ms. */
  finished: number;
  /** Missing until the user has seen it. */
  read_at?: number | null;
}

export interface MissedCallSnapshot {
  owner: string | null;
  /** The calls of the open conversation come first. */
  items: readonly MissedCall[];
  /** The number of unread ones in the whole account. */
  unread: number;
}

export interface MissedCallStateOptions {
  load: (owner: string, peer: string | null) => Promise<unknown>;
  acknowledge: (owner: string, seen: { peer: string; ids: string[] }) => Promise<unknown>;
  onChange: (snapshot: MissedCallSnapshot) => void;
  now?: () => number;
}

const most = 100;

/** How often the missed calls are read. */
export const refreshMs = 15_000;

function readReply(reply: unknown, failure: string): { items: MissedCall[]; unread: number } {
  const { items, unread } = isRecord(reply) ? reply : {};
  if (!Array.isArray(items) || !items.every(isRecord) || !Number.isSafeInteger(unread) || Number(unread) < 0)
    throw new Error(failure);
  return { items: items.slice(0, most) as unknown as MissedCall[], unread: Number(unread) };
}

/**
 * The missed calls of the signed-in account, and all missed calls from the person whose conversation is open. Only
 * the server decides what counts as read, because another call may have been missed meanwhile.
 */
export function createMissedCallState({ load, acknowledge, onChange, now = Date.now }: MissedCallStateOptions) {
  let owner: string | null = null;
  let peer: string | null = null;
  let ofPeer: MissedCall[] = [];
  let ofAccount: MissedCall[] = [];
  let snapshot: MissedCallSnapshot = { owner, items: [], unread: 0 };
  /**
   * What was reported as read, and when. The server may still answer from an old copy, and that must not cause the
   * same report again and again.
   */
  let acknowledged = new Map<string, number>();
  const owners = createTickets(() => owner);
  const reads = createTickets(() => owner);
  const peerReads = createTickets(() => peer);

  function joined(): MissedCall[] {
    const byId = new Map<string, MissedCall>();
    for (const item of [...ofPeer, ...ofAccount]) if (!byId.has(item.id)) byId.set(item.id, item);
    return [...byId.values()];
  }

  function publish(unread: number): void {
    const next = { owner, items: joined(), unread };
    if (sameData(next, snapshot)) return;
    snapshot = next;
    onChange(snapshot);
  }

  async function refreshPeer(): Promise<boolean> {
    if (!owner || !peer) return false;
    const asked = peer;
    const ticket = peerReads.take();
    const reply = await load(owner, asked);
    if (!ticket.isCurrent()) return false;
    const failure = "Некорректный список звонков контакта";
    const { items } = readReply(reply, failure);
    if (items.some((item) => item.peer !== asked)) throw new Error(failure);
    ofPeer = items;
    publish(snapshot.unread);
    return true;
  }

  async function refresh(): Promise<boolean> {
    if (!owner) return false;
    const ticket = reads.take();
    const reply = await load(owner, null);
    if (!ticket.isCurrent()) return false;
    const { items, unread } = readReply(reply, "Некорректный список звонков");
    ofAccount = items;
    publish(unread);
    if (peer) await refreshPeer();
    return true;
  }

  return {
    get: () => snapshot,

    setOwner(account: string | null): void {
      if (account === owner) return;
      owner = account;
      peer = null;
      ofPeer = [];
      ofAccount = [];
      acknowledged = new Map();
      for (const tickets of [owners, reads, peerReads]) tickets.expire();
      publish(0);
    },

    /**
     * Sets the person whose conversation is open. Answers true when it has changed, so that the calls of the new one
     * have to be read.
     */
    setPeer(person: string | null): boolean {
      if (person === peer) return false;
      peer = person;
      peerReads.expire();
      ofPeer = [];
      snapshot = { ...snapshot, items: joined() };
      return true;
    },

    refreshPeer,
    refresh,

    /** Reports to the server which calls of this person have been on the screen. */
    async markVisibleRead(person: string | null, visible: readonly string[]): Promise<boolean> {
      if (!owner || !person) return false;
      const isKnown = (id: string) => now() - (acknowledged.get(id) ?? Number.NEGATIVE_INFINITY) < refreshMs;
      const unread = new Set(
        snapshot.items.filter((item) => item.peer === person && !item.read_at).map((item) => item.id),
      );
      const ids = [...new Set(visible)].filter((id) => unread.has(id) && !isKnown(id)).slice(0, most);
      if (ids.length === 0) return false;
      const ticket = owners.take();
      await acknowledge(owner, { peer: person, ids });
      if (!ticket.isCurrent()) return false;
      for (const id of ids) acknowledged.set(id, now());
      return refresh();
    },
  };
}
