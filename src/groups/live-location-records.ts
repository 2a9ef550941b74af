import { orElse } from "../kit/faults";
import { isRecord } from "../kit/records";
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
  /** The end of its message. */
  expires?: number | null;
  lat: number | null;
  lng: number | null;
  accuracy: number | null;
}

/** As it is shown: this device may know that it was stopped before the server does. */
export interface ShownSharing extends LiveLocationSharing {
  pendingStop?: boolean;
}

export const isSharing = (value: unknown): value is LiveLocationSharing =>
  isRecord(value) &&
  typeof value.id === "string" &&
  Number.isSafeInteger(value.endsAt) &&
  Number.isSafeInteger(value.updated);

/** A stop that was pressed on this device holds here, whatever the server still answers. */
export async function withOwnStops(sharings: LiveLocationSharing[]): Promise<ShownSharing[]> {
  const owner = await offlineOwner().catch(orElse(null));
  if (!owner || !sharings.some((sharing) => sharing.owner === owner && sharing.active)) return sharings;
  const record = await loadSnapshot(owner, liveSessionsPath);
  const sessions = new Map(readLiveSessions(record?.value).map((session) => [session.id, session]));
  return sharings.map((sharing) =>
    sharing.owner === owner ? showSharing(sharing, sessions.get(sharing.id), Date.now()) : sharing,
  );
}
