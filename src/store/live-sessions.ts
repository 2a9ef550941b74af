import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { ChatAddress } from "../model/chat-address";
import { sharingHours } from "../model/conversation-cards";

/**
 * The places that this account shares from this device, and the sharings that it has asked to stop. All windows write
 * this one record, and the service worker reads it.
 */

export const liveSessionsPath = "/local/live-location-sessions-v1";

export interface LiveLocationSession extends ChatAddress {
  /** The id of the message that announces the sharing. */
  id: string;
  owner: string;
  hours: number;
  endsAt: number;
  /** The highest sequence number that the server has answered. */
  sequence: number;
  status: "creating" | "tracking" | "stop-pending" | "stopped";
  /** Set while the server hasn't confirmed the sharing: until then the end time is a guess. */
  provisional?: true;
}

const statuses: unknown[] = ["creating", "tracking", "stop-pending", "stopped"];

export const isLiveSession = (value: unknown): value is LiveLocationSession =>
  isRecord(value) &&
  isId(value.id) &&
  isId(value.target) &&
  (value.scope === "chat" || value.scope === "group") &&
  sharingHours.some((hours) => hours === value.hours) &&
  Number.isSafeInteger(value.endsAt) &&
  Number.isSafeInteger(value.sequence) &&
  Number(value.sequence) >= 0 &&
  statuses.includes(value.status);

export function readLiveSessions(record: unknown): LiveLocationSession[] {
  const items = isRecord(record) && Array.isArray(record.items) ? record.items : [];
  return items.filter(isLiveSession);
}

/**
 * Whether the user has asked to stop the sharing. This device then shows it as stopped, even if the server doesn't know
 * yet.
 */
export const isStopAsked = ({ status }: LiveLocationSession): boolean =>
  status === "stop-pending" || status === "stopped";

/** Whether this device still has to send something: new places, or the wish to stop. */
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

/** A sharing as this device may show it: one that is over, or that the user has asked to stop, has no point. */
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
