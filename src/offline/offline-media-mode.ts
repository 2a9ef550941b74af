import { isRecord } from "../kit/records";
import { accountChanged, isCurrentIdentity, needIdentity } from "../store/device-record";
import type { OfflineIdentity, OfflineStore } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";

const mebibyte = 1_048_576;

/** How many bytes the app may use before it stops saving attachments by itself. */
export const mediaLimits = { small: 32 * mebibyte, standard: 128 * mebibyte, all: Number.POSITIVE_INFINITY };

export type MediaMode = keyof typeof mediaLimits;

export interface MediaModeOf extends OfflineIdentity<string | null> {
  mode: MediaMode;
}

type ModeStore = Pick<OfflineStore, "offlineIdentity" | "loadSnapshot" | "saveSnapshot">;

/**
 * The record with the mode and, under `cleared`, the copies that the user has deleted. The preparation doesn't download
 * these again until the user chooses a mode, which writes the record anew.
 */
const path = "offline-settings/media";

const isMode = (value: unknown): value is MediaMode => typeof value === "string" && Object.hasOwn(mediaLimits, value);

/** The mode that the account in use has chosen. */
export async function offlineMediaMode(
  store: Pick<ModeStore, "offlineIdentity" | "loadSnapshot"> = offlineStore,
): Promise<MediaModeOf> {
  const { owner, epoch } = await store.offlineIdentity();
  if (!owner) return { owner, epoch, mode: "standard" };
  const stored = (await store.loadSnapshot(owner, path))?.value;
  await needIdentity(store, { owner, epoch });
  return { owner, epoch, mode: isRecord(stored) && isMode(stored.mode) ? stored.mode : "standard" };
}

export async function saveOfflineMediaMode(
  mode: unknown,
  { owner, epoch }: OfflineIdentity<string | null>,
  store: ModeStore = offlineStore,
): Promise<void> {
  if (!isMode(mode)) throw new Error("Выберите режим сохранения");
  if (!owner || !(await isCurrentIdentity(store, { owner, epoch }))) throw accountChanged();
  if (!(await store.saveSnapshot(owner, path, { mode }, epoch))) throw new Error("Не удалось сохранить настройку");
  await needIdentity(store, { owner, epoch });
}

const readCleared = (stored: unknown): string[] =>
  isRecord(stored) && Array.isArray(stored.cleared) ? stored.cleared.filter((file) => typeof file === "string") : [];

/** The deleted copies that the preparation must not download again. */
export async function clearedFiles(store: Pick<ModeStore, "loadSnapshot">, owner: string): Promise<Set<string>> {
  return new Set(readCleared((await store.loadSnapshot(owner, path))?.value));
}

/** Notes deleted copies. Answers false when the account has changed. */
export async function rememberClearedFiles(
  store: Pick<OfflineStore, "updateSnapshot">,
  { owner, epoch }: OfflineIdentity,
  files: readonly string[],
): Promise<boolean> {
  const add = (stored: unknown) => ({
    ...(isRecord(stored) && stored),
    cleared: [...new Set([...readCleared(stored), ...files])],
  });
  return (await store.updateSnapshot(owner, path, add, epoch)) !== null;
}
