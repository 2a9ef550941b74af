import { orElse } from "../kit/faults";
import { isRecord } from "../kit/records";
import { serverNow } from "../kit/server-time";
import type { ChatAddress } from "../model/chat-address";
import { liveSessionsPath, readLiveSessions, showSharing } from "../store/live-sessions";
import { loadSnapshot, offlineOwner } from "../store/offline-store";

export interface LiveLocationIntent extends ChatAddress {
  id: string;
  hours: number;
}

/** A sharing as the server has it. */
export interface LiveLocationSharing extends LiveLocationIntent {
  owner: string;
  endsAt: number;
  /** The number of the last point. */
  sequence?: number;
  active: boolean;
  stopped: boolean;
  /** When the last point came. */
  updated: number;
  /** When the message of the sharing expires. */
  expires?: number | null;
  lat: number | null;
  lng: number | null;
  accuracy: number | null;
}

/** A sharing as it is shown. `pendingStop`: stopped on this device, but the server doesn't know yet. */
export interface ShownSharing extends LiveLocationSharing {
  pendingStop?: boolean;
}

export const isSharing = (value: unknown): value is LiveLocationSharing =>
  isRecord(value) &&
  typeof value.id === "string" &&
  Number.isSafeInteger(value.endsAt) &&
  Number.isSafeInteger(value.updated);

/** Adds the stops that were made on this device, whatever the server still answers. */
export async function withOwnStops(sharings: LiveLocationSharing[]): Promise<ShownSharing[]> {
  const owner = await offlineOwner().catch(orElse(null));
  if (!owner || !sharings.some((sharing) => sharing.owner === owner && sharing.active)) return sharings;
  const record = await loadSnapshot(owner, liveSessionsPath);
  const sessions = new Map(readLiveSessions(record?.value).map((session) => [session.id, session]));
  return sharings.map((sharing) =>
    sharing.owner === owner ? showSharing(sharing, sessions.get(sharing.id), serverNow()) : sharing,
  );
}
