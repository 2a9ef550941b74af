/*
 * Turns the browser's storage estimate into a yes or no for one more automatic download, counting
 * the next file at its largest possible size.
 */
import { unheard } from "../kit/faults";
import { largestUpload } from "../model/largest-files";

const mebibyte = 1_048_576;

export type MediaSpace =
  { allowed: true } | { allowed: false; reason: "unknown" | "automatic-limit" | "low-space" | "owner" };

export interface MediaSpaceOptions {
  estimate?: () => Promise<StorageEstimate | undefined>;
  maxUsage?: number;
  reserve?: number;
  largestFile?: number;
}

const refused = (reason: "unknown" | "automatic-limit" | "low-space"): MediaSpace => ({ allowed: false, reason });

/** Whether there is space to save one more attachment that the user hasn't asked for. */
export async function automaticMediaSpace({
  estimate = async () => navigator.storage?.estimate(),
  maxUsage = 128 * mebibyte,
  reserve = 20 * mebibyte,
  largestFile = largestUpload,
}: MediaSpaceOptions = {}): Promise<MediaSpace> {
  // Missing figures become NaN and so end as "unknown": without an estimate, nothing is
  // downloaded.
  const { usage = Number.NaN, quota = Number.NaN } = (await estimate().catch(unheard)) ?? {};
  if (!Number.isFinite(usage) || !Number.isFinite(quota) || usage < 0 || quota <= 0) return refused("unknown");
  if (usage + largestFile > maxUsage) return refused("automatic-limit");
  // The fifth outweighs the default reserve above a quota of 100 MiB. With 1000 MiB, 700 used and
  // a largest file of 100, exactly 200 stay free, which is enough.
  if (quota - usage - largestFile < Math.max(reserve, quota / 5)) return refused("low-space");
  return { allowed: true };
}
