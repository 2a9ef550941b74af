/*
 * Loads, changes, opens and removes the stored drafts of one account. A change runs as a step over
 * the list that the store hands in, so it works on the stored state, and a draft is found there by
 * its token. Opening a closed draft surrounds the decryption with two such changes: one counts the
 * try, the other clears the count after success. The identity taken at the start is checked again
 * after the list has been read or written.
 */
import { uuid } from "../kit/ids";
import { holdIdentity, needIdentity } from "../store/device-record";
import { createDraftList } from "../store/draft-list";
import type { OfflineIdentity, RecordStore } from "../store/offline-store";
import type { DatingDraftRead } from "./dating-draft-records";
import { isDatingPin, openFields } from "./dating-draft-seal";
import {
  type ClosedDraft,
  currentOf,
  deletion,
  type LiveDraft,
  readOlderDrafts,
  readStoredDraft,
  type StoredDraft,
} from "./dating-stored-drafts";

/** Access to the drafts of the dating profile: for one account, by their token, and with the PIN where one closes them. */

class DatingDraftError extends Error {
  constructor(
    readonly code: "PIN_REQUIRED" | "LOCAL_LOCKED" | "PIN_MISMATCH",
    message: string,
  ) {
    super(message);
  }
}

export const changedElsewhere = () => new Error("Черновик изменён в другом окне");
export const pinNeeded = () => new DatingDraftError("PIN_REQUIRED", "Введите PIN");

export const datingDraftList = (store: Omit<RecordStore, "offlineIdentity">) =>
  createDraftList({ store, path: "draft/dating-private-v1", read: readStoredDraft, takeOver: readOlderDrafts });

const mostTries = 5;
const lockMs = 900_000;

/** Counts a try before it is made: killing the page in between gives no free ones. */
function countTry(draft: ClosedDraft, now: number): ClosedDraft {
  // A lock ends at the very moment of `lockedUntil`: with equal times the try goes ahead.
  if (draft.lockedUntil > now)
    throw new DatingDraftError("LOCAL_LOCKED", "Слишком много попыток. Повторите через 15 минут");
  // A `lockedUntil` that isn't zero has run out here, so counting begins again at 1. Without a
  // lock, 4 earlier tries make this the fifth: it stores the lock, yet is still made itself, and
  // the sixth is refused.
  const attempts = (draft.lockedUntil ? 0 : draft.attempts) + 1;
  return { ...draft, attempts, lockedUntil: attempts >= mostTries ? now + lockMs : 0 };
}

/**
 * Gives back the same object when there is nothing to clear, by which `changeDraft` sees that the
 * list stays as it is.
 */
const forgetTries = (draft: ClosedDraft): ClosedDraft =>
  draft.attempts || draft.lockedUntil ? { ...draft, attempts: 0, lockedUntil: 0 } : draft;

export interface OpeningOptions {
  ignoresLock?: boolean;
  /** Makes the error for a draft that isn't there any more. */
  gone?: () => Error;
}

export function createDatingDraftAccess(store: RecordStore, clock: () => number) {
  const list = datingDraftList(store);

  async function loadDrafts(owner: string) {
    const identity = await holdIdentity(store, owner);
    const drafts = await list.load(owner);
    await needIdentity(store, identity);
    return { identity, drafts };
  }

  async function changeDrafts(
    identity: OfflineIdentity,
    step: (drafts: readonly StoredDraft[]) => readonly StoredDraft[],
    refusal = "Черновик не сохранён",
  ): Promise<void> {
    const written = await list.change(identity.owner, identity.epoch, step);
    // Comes before the look at `written`, so a failed identity check is reported rather than the
    // general refusal.
    await needIdentity(store, identity);
    if (!written) throw new Error(refusal);
  }

  /** Changes a draft but keeps its token, because the text is the same. */
  const changeDraft = <Draft extends LiveDraft>(
    identity: OfflineIdentity,
    { revision }: Draft,
    step: (draft: Draft) => Draft,
    { gone = changedElsewhere, refusal }: { gone?: () => Error; refusal?: string } = {},
  ) =>
    changeDrafts(
      identity,
      (drafts) => {
        // The token is looked up in the list of this moment: a draft that was replaced since it
        // was loaded isn't found.
        const before = drafts.find((draft) => draft.revision === revision);
        if (!before) throw gone();
        const after = step(before as Draft);
        return after === before ? drafts : drafts.map((draft) => (draft === before ? after : draft));
      },
      refusal,
    );

  return {
    loadDrafts,
    changeDrafts,
    changeDraft,

    async open(
      identity: OfflineIdentity,
      draft: LiveDraft,
      pin: string | null,
      { ignoresLock = false, gone }: OpeningOptions = {},
    ): Promise<DatingDraftRead> {
      const read = { epoch: identity.epoch, token: draft.revision, confirmed: draft.confirmed };
      if (draft.kind === "open") return { ...read, value: draft.fields, shown: draft.shown };
      // A malformed PIN, such as three digits, is turned down before a try is counted.
      if (!isDatingPin(pin)) throw pinNeeded();
      // Must be stored before the decryption. The step gets the stored draft, so tries from other
      // windows are in its count.
      if (!ignoresLock) await changeDraft(identity, draft, (now) => countTry(now, clock()), { gone });
      const text = await openFields(identity.owner, draft, pin).catch(() => {
        throw new DatingDraftError("PIN_MISMATCH", "Не удалось открыть локальный черновик с этим PIN");
      });
      // Also clears a lock that `ignoresLock` has passed over.
      await changeDraft(identity, draft, forgetTries, { gone });
      return { ...read, ...text };
    },

    /** Removes all drafts, copies included. `isMeant` checks the token of the current one. */
    remove: (identity: OfflineIdentity, isMeant: (token: string | null) => boolean) =>
      changeDrafts(
        identity,
        (drafts) => {
          if (!isMeant(currentOf(drafts)?.revision ?? null)) throw changedElsewhere();
          // The deletion has a token of its own, so a save that still holds an earlier one doesn't
          // match.
          return [deletion(uuid())];
        },
        "Локальная копия не удалена",
      ),
  };
}
