import { createChain } from "../kit/chain";
import { isRecord } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { ThreadReadingPosition } from "./reading-position";
import type { ThreadTarget, ThreadViewState, ThreadViewStore } from "./thread-view-store";

export interface ReadingPlaceOptions {
  owner: string;
  target: ThreadTarget;
  bookmarks: ThreadViewStore;
  isAlive: () => boolean;
  onError: (error: unknown) => void;
}

/** Whether the error says that another window has stored a newer place. */
export const isConflict = (error: unknown) => isRecord(error) && error.code === "THREAD_VIEW_CONFLICT";

/**
 * The stored reading place of one open conversation. Writes run one after another; a place captured before another
 * window wrote a newer one is dropped, never tried again over it.
 */
export function createReadingPlace({ owner, target, bookmarks, isAlive, onError }: ReadingPlaceOptions) {
  let record: ThreadViewState | null = null;
  let conflicts = 0;
  const inTurn = createChain();

  async function readAgain(epoch: number): Promise<void> {
    conflicts += 1;
    try {
      const newer = await bookmarks.read(owner, target);
      if (newer.epoch === epoch) record = newer;
    } catch (error) {
      record = null;
      throw error;
    }
  }

  async function writePlace(position: ThreadReadingPosition, epoch: number): Promise<boolean> {
    try {
      record = await bookmarks.save(owner, target, position, record?.token ?? null, epoch);
      return isAlive();
    } catch (error) {
      if (!isAlive()) return false;
      let failure = error;
      if (isConflict(error)) await readAgain(epoch).catch((reading: unknown) => (failure = reading));
      if (isAlive()) onError(failure);
      return false;
    }
  }

  return {
    /** Whether the stored place could be read. Until then it must not be overwritten. */
    get isKnown() {
      return record !== null;
    },
    async read(): Promise<ThreadReadingPosition | null> {
      record = null;
      record = await bookmarks.read(owner, target);
      return record.value;
    },
    async save(position: ThreadReadingPosition): Promise<boolean> {
      // the place is often saved already, when the user stopped scrolling
      if (sameData(position, record?.value)) return isAlive();
      const epoch = record?.epoch;
      const before = conflicts;
      return inTurn(async () => {
        if (epoch === undefined || record?.epoch !== epoch || conflicts !== before || !isAlive()) return false;
        return writePlace(position, epoch);
      });
    },
  };
}
