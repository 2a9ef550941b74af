import { orElse, unheard } from "../kit/faults";
import type { EncryptedUploadRepository, FileSlot, ResumableUploader } from "./large-files";

/**
 * Deletes large files that nothing needs any more. A page that was killed between two steps leaves a reference that is
 * never released, or a file without any. Only the holder of a reference decides whether it is still needed.
 */

/**
 * The holders of references, by the beginning of the reference. Each lists those that it still needs, or fails if it is
 * unsure.
 */
export type LargeFileHolders = Record<"queue:" | "draft:" | "history:", () => Promise<Iterable<string>>>;

export interface SweepPlan {
  released: { id: string; reference: string }[];
  /** The files without any reference. */
  removed: string[];
}

/** The lock that a page holds while it stores a file. If it is free, the page has ended. */
export const storingLock = (id: string): string => `quilba-large-storing-${id}`;

/** References younger than this stay: another window may be between two steps. */
const youngMs = 3_600_000;

const holderOf = (reference: string): string => reference.slice(0, reference.indexOf(":") + 1);

/**
 * Decides what to delete. `needed` has the references by holder. A holder that failed is missing there, and keeps all
 * of its own.
 */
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

/** Deletes the files that nothing needs. After a failure, such as a missing connection, the next sweep tries again. */
export async function sweepLargeFiles(options: SweepOptions): Promise<void> {
  const { owner, repository, uploader, holders, now = Date.now, locks = navigator.locks } = options;
  const confirm = true;

  async function remove(id: string): Promise<void> {
    const job = await repository.load(owner, id);
    const end = job?.state === "discard_requested" ? uploader.discard : uploader.cancel;
    // a published file stays on the server, since a message may show it
    if ("cancelled" in (await end(id, { confirm }))) await repository.cleanupCancelled(id, { confirm });
    else await repository.cleanupPublishedCache(id, { confirm });
  }

  // the files are listed before the references: a reference that is made meanwhile can't be judged by an older list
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
