import { reportFault } from "../kit/faults";
import { RecentMap } from "../kit/recent-map";
import { withLargeCopies } from "../large-files/large-copies";
import * as offlineStore from "../store/offline-store";
import { removeEndedFiles } from "../worker/expiring-files";
import { removeEndedStatuses } from "../worker/status-files";
import { removeClosedChats } from "./closed-chats";
import { mediaLimits, offlineMediaMode } from "./offline-media-mode";
import { automaticMediaSpace } from "./offline-space";
import { type PreparationResult, type PreparationStep, warmOfflineData } from "./offline-sync";
import { areSectionsRecent, noteSections } from "./recent-sections";

/** The detail of "quilba-offline-progress". `owner` is missing when the device couldn't name one. */
export type PreparationProgress = { owner?: string | null } & (
  | { running: true }
  | ({ running: true } & PreparationStep)
  | PreparationResult
  | { error: true }
  | { running: boolean; complete: false; paused: boolean }
);

export interface PreparationRunOptions {
  /** Whether the user has asked for it: then everything is read, however fresh its copy is. */
  isAsked: boolean;
  canContinue: () => boolean;
  report: (progress: PreparationProgress) => void;
}

export const preparationOwner = async (): Promise<string | null> => (await offlineMediaMode()).owner;

/** How a run has ended. "cut short" means that more than attachments may be missing. */
export type PreparationOutcome = "whole" | "without some files" | "cut short";

/** The files that no further run of this page tries to download. */
const leftOut = new RecentMap<"too large" | "too slow">(100);

/** Runs one preparation for the account in use. */
export async function prepareOfflineData({
  isAsked,
  canContinue,
  report,
}: PreparationRunOptions): Promise<PreparationOutcome> {
  let owner: string | null | undefined;
  try {
    const started = await offlineMediaMode();
    owner = started.owner;
    const identity = owner ? { owner, epoch: started.epoch } : null;
    if (identity) {
      await removeEndedFiles(withLargeCopies(offlineStore), identity);
      await removeEndedStatuses(offlineStore, identity);
    }
    const withSections = isAsked || !identity || !areSectionsRecent(identity);
    report({ owner, running: true });
    const result = await warmOfflineData({
      leftOut,
      withSections,
      canContinue,
      async space() {
        const now = await offlineMediaMode();
        if (now.owner !== started.owner || now.epoch !== started.epoch) return { allowed: false, reason: "owner" };
        return automaticMediaSpace({ maxUsage: mediaLimits[now.mode] });
      },
      onListed: (...list) => removeClosedChats(offlineStore, ...list),
      onProgress: (step) => report({ owner, running: true, ...step }),
    });
    report({ owner, ...result });
    if (!result.complete && (result.missingAttachments === undefined || result.paused)) return "cut short";
    if (withSections && identity) noteSections(identity);
    return result.complete ? "whole" : "without some files";
  } catch (error) {
    reportFault(error);
    report({ owner, error: true });
    return "cut short";
  }
}
