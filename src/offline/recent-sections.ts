import type { OfflineIdentity } from "../store/offline-store";

/**
 * When the preparation last read all sections for an account. Somebody who opens the app again after a few minutes gets
 * new messages prepared, but not twenty lists that were read just now.
 */

const recentMs = 300_000;
const keyOf = (owner: string) => `quilba-sections-kept:${owner}`;

export function areSectionsRecent({ owner, epoch }: OfflineIdentity): boolean {
  // a sign-in begins a new epoch, and the copies may have left the device before it
  const [keptIn, at = 0] = (localStorage.getItem(keyOf(owner)) ?? "").split(":").map(Number);
  return keptIn === epoch && Math.abs(Date.now() - at) < recentMs;
}

export const noteSections = ({ owner, epoch }: OfflineIdentity): void =>
  localStorage.setItem(keyOf(owner), `${epoch}:${Date.now()}`);
