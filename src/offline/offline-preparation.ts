import * as offlineStore from "../store/offline-store";
import { removeEndedFiles } from "../worker/expiring-files";
import { mediaLimits, offlineMediaMode } from "./offline-media-mode";
import { automaticMediaSpace } from "./offline-space";
import { type PreparationResult, type PreparationStep, warmOfflineData } from "./offline-sync";

/** What the window event "quilba-offline-progress" tells. `owner` is missing when the device could not name one. */
export type PreparationProgress = { owner?: string | null } & (
  | { running: true }
  | ({ running: true } & PreparationStep)
  | PreparationResult
  | { error: true }
  | { running: boolean; complete: false; paused: boolean }
);

export interface PreparationRunOptions {
  canContinue: () => boolean;
  report: (progress: PreparationProgress) => void;
}

export const preparationOwner = async (): Promise<string | null> => (await offlineMediaMode()).owner;

/** One preparation for the account whose data the device holds. True when everything is there. */
export async function prepareOfflineData({ canContinue, report }: PreparationRunOptions): Promise<boolean> {
  let owner: string | null | undefined;
  try {
    const started = await offlineMediaMode();
    owner = started.owner;
    if (owner) await removeEndedFiles(offlineStore, { owner, epoch: started.epoch });
    report({ owner, running: true });
    const result = await warmOfflineData({
      canContinue,
      async space() {
        const now = await offlineMediaMode();
        if (now.owner !== started.owner || now.epoch !== started.epoch) return { allowed: false, reason: "owner" };
        return automaticMediaSpace({ maxUsage: mediaLimits[now.mode] });
      },
      onProgress: (step) => report({ owner, running: true, ...step }),
    });
    report({ owner, ...result });
    return result.complete;
  } catch {
    report({ owner, error: true });
    return false;
  }
}
