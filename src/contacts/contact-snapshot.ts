import { cutText } from "../kit/cut-text";
import { orElse, unheard } from "../kit/faults";
import { isRecord, statusOf } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";

/** What a member shows to the people who talk with them, and the copy of it on this device. */

const lengths = { name: 500, nickname: 500, phone: 500, city: 500, country: 500, bio: 5000 };

type Texts = Partial<Record<keyof typeof lengths, string>>;

export interface PeerContactProfile extends Texts {
  id: string;
  allow_calls?: boolean | 0 | 1;
  allow_messages?: boolean | 0 | 1;
}

export interface ContactCardSnapshot {
  version: 1;
  /** When the request for these data began. */
  updated: number;
  profile: PeerContactProfile;
}

const isSwitch = (value: unknown): value is boolean | 0 | 1 => [true, false, 0, 1].includes(value as boolean);

/** Null when the reply contains no profile, or that of another person. */
export function publicContactSnapshot(reply: unknown, peer: string): PeerContactProfile | null {
  if (!isRecord(reply) || reply.id !== peer) return null;
  const profile: PeerContactProfile = { id: peer };
  for (const [name, most] of Object.entries(lengths) as [keyof Texts, number][]) {
    const text = reply[name];
    if (typeof text === "string") profile[name] = cutText(text, most);
  }
  for (const name of ["allow_calls", "allow_messages"] as const) {
    const value = reply[name];
    if (isSwitch(value)) profile[name] = value;
  }
  return profile;
}

export type ContactDetail =
  /** A copy from the device, shown while the server is being asked. */
  | { kind: "cached"; saved: number | null }
  | { kind: "fresh" }
  /** The server no longer shows this person to the account. */
  | { kind: "denied" };

export interface ContactLoad {
  owner: string;
  peer: string;
  store: Pick<OfflineStore, "offlineEpoch" | "loadSnapshot" | "updateSnapshot" | "removeSnapshot">;
  request: () => Promise<unknown>;
  isCurrent: () => boolean;
  onValue: (profile: PeerContactProfile | null, detail: ContactDetail) => void;
  clock?: () => number;
}

const denials = new Set([401, 403, 404]);
const updatedOf = (record: unknown): number | null =>
  isRecord(record) && typeof record.updated === "number" ? record.updated : null;

/** The newest load for each card. Older ones neither show nor store anything. */
const newest = new WeakMap<object, Map<string, symbol>>();

function takeTurn(store: object, card: string): () => boolean {
  const turns = newest.get(store) ?? new Map<string, symbol>();
  newest.set(store, turns);
  const turn = Symbol(card);
  turns.set(card, turn);
  return () => turns.get(card) === turn;
}

/**
 * Shows the device's copy first and then the server's answer. Only a refusal by the server removes the copy: a
 * failed connection says nothing about the person.
 */
export async function loadContactSnapshot({
  owner,
  peer,
  store,
  request,
  isCurrent,
  onValue,
  clock = Date.now,
}: ContactLoad): Promise<"stale" | "fresh" | "denied" | "cached" | "unavailable"> {
  if (!owner || !peer || !isCurrent()) return "stale";
  const path = `contacts/card-v1/${encodeURIComponent(peer)}`;
  const isNewest = takeTurn(store, JSON.stringify([owner, peer]));
  const epoch = await store.offlineEpoch();
  const holds = async () =>
    isNewest() && isCurrent() && (await store.offlineEpoch()) === epoch && isNewest() && isCurrent();

  if (!(await holds())) return "stale";
  const record = (await store.loadSnapshot(owner, path).catch(orElse(null)))?.value;
  if (!(await holds())) return "stale";
  const saved = isRecord(record) ? publicContactSnapshot(record.profile, peer) : null;
  if (saved) onValue(saved, { kind: "cached", saved: updatedOf(record) });

  const updated = clock();
  let profile: PeerContactProfile | null = null;
  let status = 0;
  try {
    profile = publicContactSnapshot(await request(), peer);
  } catch (error) {
    status = statusOf(error);
  }
  if (!(await holds())) return "stale";

  if (profile) {
    const fresh: ContactCardSnapshot = { version: 1, updated, profile };
    onValue(profile, { kind: "fresh" });
    // a full device must not keep the card from being shown
    await store
      .updateSnapshot(owner, path, (old) => ((updatedOf(old) ?? 0) > updated ? undefined : fresh), epoch)
      .catch(orElse(null));
    return "fresh";
  }
  if (!denials.has(status)) return saved ? "cached" : "unavailable";
  await store.removeSnapshot(owner, path, epoch).catch(unheard);
  if (await holds()) onValue(null, { kind: "denied" });
  return "denied";
}
