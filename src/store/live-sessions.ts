import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";

/**
 * What this account shares of its place from this device, and what it has asked to stop: one record, which every window
 * writes and the service worker reads.
 */

export const liveSessionsPath = "/local/live-location-sessions-v1";

export interface LiveLocationSession extends ChatAddress {
  /** That of the announcing message. */
  id: string;
  owner: string;
  hours: number;
  endsAt: number;
  /** The highest that the server has told. */
  sequence: number;
  status: "creating" | "tracking" | "stop-pending" | "stopped";
  /** Written before the server knew of it: the end time is a guess. */
  provisional?: true;
}

const statuses: unknown[] = ["creating", "tracking", "stop-pending", "stopped"];
const hoursToChoose: unknown[] = [1, 2, 5, 8, 24];

export const isLiveSession = (value: unknown): value is LiveLocationSession =>
  isRecord(value) &&
  isId(value.id) &&
  isId(value.target) &&
  (value.scope === "chat" || value.scope === "group") &&
  hoursToChoose.includes(value.hours) &&
  Number.isSafeInteger(value.endsAt) &&
  Number.isSafeInteger(value.sequence) &&
  Number(value.sequence) >= 0 &&
  statuses.includes(value.status);

export function readLiveSessions(record: unknown): LiveLocationSession[] {
  const items = isRecord(record) && Array.isArray(record.items) ? record.items : [];
  return items.filter(isLiveSession);
}

/** A stop that was asked for here holds here, whatever the server knows of it. */
export const isStopAsked = ({ status }: LiveLocationSession): boolean =>
  status === "stop-pending" || status === "stopped";

/** There is still something to do: a place to follow, or a stop to tell. */
export const isUnfinished = ({ status, endsAt }: LiveLocationSession, now: number): boolean =>
  status !== "stopped" && endsAt > now;

interface SharedPlace {
  id: string;
  active: boolean;
  stopped: boolean;
  endsAt: number;
  lat: number | null;
  lng: number | null;
  accuracy: number | null;
}

/** A sharing as this device may show it: a stop that was asked for here comes first, and what is over has no point. */
export function showSharing<Sharing extends SharedPlace>(
  sharing: Sharing,
  session: LiveLocationSession | undefined,
  now: number,
): Sharing & { pendingStop: boolean } {
  const pendingStop = session?.status === "stop-pending" && !sharing.stopped;
  const stopped = Boolean(sharing.stopped) || (session !== undefined && isStopAsked(session));
  const active = Boolean(sharing.active) && !stopped && sharing.endsAt > now;
  return { ...sharing, active, stopped, pendingStop, ...(!active && { lat: null, lng: null, accuracy: null }) };
}
