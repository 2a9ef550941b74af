import { orElse, unheard } from "../kit/faults";
import type { EncryptedUploadRepository, FileSlot, ResumableUploader } from "./large-files";

/**
 * Frees the room of large files that nothing needs any more: a page that was killed between two steps leaves a reference
 * that nobody will take back, or a file without any. Each reference is judged by its own holder only.
 */

/** Who holds a file, by the beginning of the reference. Answers the references that are still needed; fails if unsure. */
export type LargeFileHolders = Record<"queue:" | "draft:" | "history:", () => Promise<Iterable<string>>>;

export interface SweepPlan {
  released: { id: string; reference: string }[];
  /** Files without any holder. */
  removed: string[];
}

/** Whoever stores a file that nothing names yet holds this: without it, his page is gone. */
export const storingLock = (id: string): string => `quilba-large-storing-${id}`;

/** A reference that is younger may be between two steps in another window. */
const youngMs = 3_600_000;

const holderOf = (reference: string): string => reference.slice(0, reference.indexOf(":") + 1);

/** `needed`: by holder; one that is missing could not tell, and keeps all that it has. */
export function planSweep(
  slots: Record<string, FileSlot>,
  needed: ReadonlyMap<string, ReadonlySet<string>>,
  now: number,
): SweepPlan {
  const plan: SweepPlan = { released: [], removed: [] };
  for (const [id, { references, changed }] of Object.entries(slots)) {
    // a clock that was set back must not keep a file for years
    if (references.length > 0 && Math.abs(now - changed) < youngMs) continue;
    const dead = references.filter((reference) => needed.get(holderOf(reference))?.has(reference) === false);
    plan.released.push(...dead.map((reference) => ({ id, reference })));
    if (dead.length === references.length) plan.removed.push(id);
  }
  return plan;
}

export interface SweepOptions {
  owner: string;
  repository: EncryptedUploadRepository;
  uploader: ResumableUploader;
  holders: LargeFileHolders;
  now?: () => number;
  locks?: Pick<LockManager, "request">;
}

/** What can't be removed now, for want of a connection perhaps, is found again the next time. */
export async function sweepLargeFiles(options: SweepOptions): Promise<void> {
  const { owner, repository, uploader, holders, now = Date.now, locks = navigator.locks } = options;
  const confirm = true;

  async function remove(id: string): Promise<void> {
    const job = await repository.load(owner, id);
    const end = job?.state === "discard_requested" ? uploader.discard : uploader.cancel;
    // what the server has stays there: a message may show it
    if ("cancelled" in (await end(id, { confirm }))) await repository.cleanupCancelled(id, { confirm });
    else await repository.cleanupPublishedCache(id, { confirm });
  }

  // the files first: whatever is taken after this moment is not in question
  const slots = await repository.slots();
  if (Object.keys(slots).length === 0) return;
  const needed = new Map<string, ReadonlySet<string>>();
  for (const [holder, ask] of Object.entries(holders)) {
    const references = await ask().catch(orElse(null));
    if (references) needed.set(holder, new Set(references));
  }
  const { released, removed } = planSweep(slots, needed, now());
  for (const { id, reference } of released) await repository.releaseFile(id, reference).catch(unheard);
  for (const id of removed)
    await locks.request(storingLock(id), { ifAvailable: true }, async (isFree) => isFree && remove(id)).catch(unheard);
}
