/*
 * Keeps each owner's dating draft in the device store as a list of records: at most one is live,
 * the others are archived copies. Reads and writes go through the shared draft access, and every
 * save gives the live record a new revision, which callers hand back as the expected token. A
 * change of protection runs in steps: mark the draft as pending, wait for the server's yes, then
 * save the same text under the new PIN, which removes the mark. The server calls come in as
 * callbacks, so the order of marking, asking and writing is decided here.
 */
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { needIdentity } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { changedElsewhere, createDatingDraftAccess, datingDraftList, pinNeeded } from "./dating-draft-access";
import type { DatingDraftRead, DatingDraftStore, DatingReadOptions, DatingSaveOptions } from "./dating-draft-records";
import { checkFields, isDatingPin, sealFields } from "./dating-draft-seal";
import { archivedOf, type ClosedDraft, currentOf, type LiveDraft, liveOf } from "./dating-stored-drafts";

/**
 * The draft of the dating profile on this device, closed by the PIN of its owner where the section has one. Before the
 * server changes the PIN the draft is marked: from then on nobody edits it until an opening with the network has closed it
 * anew, or has set it aside under the PIN that still opens it.
 */

const mostArchived = 50;

const unsettled = () => new Error("Завершите смену защиты при подключении к интернету");

/** Runs a request to the server; fails with this sentence unless it says yes. */
async function needConfirmation<Result>(confirmation: () => Promise<Result>, refusal: string): Promise<Result> {
  const result = await confirmation();
  // Only a record whose `ok` is exactly `true` counts as a yes. A rejected request passes through
  // with its own error, not with `refusal`.
  if (!isRecord(result) || result.ok !== true) throw new Error(refusal);
  return result;
}

/** Puts a draft beside the archived ones. Its own PIN goes on closing it. */
function archive(archived: readonly ClosedDraft[], old: LiveDraft | null, now: number): ClosedDraft[] {
  if (old?.kind !== "closed") throw new Error("Копия не защищена");
  // With 49 copies one more fits; with 50 the save fails, because no older copy is dropped to make
  // room.
  if (archived.length >= mostArchived)
    throw new Error("Сохранено 50 прежних копий. Новая копия не заменяет существующую");
  return [...archived, { ...old, archived: now }];
}

export interface DatingDraftOptions {
  store?: offlineStore.RecordStore;
  clock?: () => number;
}

export function createDatingDurableDrafts({
  store = offlineStore,
  clock = Date.now,
}: DatingDraftOptions = {}): DatingDraftStore {
  const { loadDrafts, changeDrafts, changeDraft, open, remove } = createDatingDraftAccess(store, clock);
  /** The profile that the server has named last. */
  let known = { owner: "", profile: "" };

  // A draft that is already marked comes back as the same object, so a repeated attempt is
  // harmless. The revision stays, and tokens that callers hold go on matching.
  const markPending = (identity: offlineStore.OfflineIdentity, draft: LiveDraft, refusal: string) =>
    changeDraft(identity, draft, (now) => (now.protectionPending ? now : { ...now, protectionPending: true }), {
      refusal,
    });

  async function read(
    owner: string,
    pin: string | null,
    { allowPending = false, ignoresLock }: DatingReadOptions = {},
  ): Promise<DatingDraftRead> {
    // Without a live draft the answer still carries the revision of the current record, if there
    // is one. `save` compares with that same value, so the token of an empty read is good for the
    // next save.
    const { identity, drafts } = await loadDrafts(owner);
    const draft = liveOf(drafts);
    if (!draft)
      return {
        epoch: identity.epoch,
        token: currentOf(drafts)?.revision ?? null,
        value: null,
        shown: null,
        confirmed: false,
      };
    if (draft.protectionPending && !allowPending) throw unsettled();
    return open(identity, draft, pin, { ignoresLock });
  }

  async function save(
    owner: string,
    value: unknown,
    pin: string | null,
    expectedToken: string | null,
    epoch: number,
    { completePending = false, archivePrevious = false, confirmed = false, shown = null }: DatingSaveOptions = {},
  ): Promise<DatingDraftRead> {
    const identity = { owner, epoch };
    await needIdentity(store, identity);
    const fields = checkFields(value);
    if (pin !== null && !isDatingPin(pin)) throw pinNeeded();
    // Sealing is asynchronous and the change below is a synchronous callback, so the content has
    // to be ready before it. A new seal starts with no failed tries and no lock.
    const content =
      pin === null
        ? { kind: "open" as const, fields, shown }
        : {
            kind: "closed" as const,
            attempts: 0,
            lockedUntil: 0,
            archived: null,
            ...(await sealFields(owner, fields, pin, shown)),
          };
    const token = uuid();
    await changeDrafts(identity, (drafts) => {
      // Two windows read token A; the first saves and makes it B; the second still expects A and
      // fails here instead of overwriting. Null is expected when there is no current record at
      // all.
      if ((currentOf(drafts)?.revision ?? null) !== expectedToken) throw changedElsewhere();
      const old = liveOf(drafts);
      if (old?.protectionPending && !completePending) throw unsettled();
      // A draft keeps the profile it was first tied to. The one last named by the server fills in
      // only when it was named for this same owner.
      const profile = old?.profile || (known.owner === owner ? known.profile : "");
      // Every successful save ends a pending change, which is why a pending draft needs
      // `completePending` to get this far.
      const kept = { revision: token, profile, confirmed, protectionPending: false };
      const archived = archivedOf(drafts);
      return [{ ...kept, ...content }, ...(archivePrevious ? archive(archived, old, clock()) : archived)];
    });
    return { epoch, token, value: fields, shown, confirmed };
  }

  /** Saves the same text under another protection. */
  const saveAgain = (
    owner: string,
    { value, token, epoch, confirmed, shown }: DatingDraftRead,
    pin: string | null,
    completePending: boolean,
  ) => save(owner, value, pin, token, epoch, { completePending, confirmed, shown });

  return {
    read,
    save,

    async inspect(owner) {
      const { identity, drafts } = await loadDrafts(owner);
      const draft = liveOf(drafts);
      return {
        epoch: identity.epoch,
        exists: draft !== null,
        token: currentOf(drafts)?.revision ?? null,
        protected: draft?.kind === "closed",
        lockedUntil: draft?.kind === "closed" ? draft.lockedUntil : 0,
        protectionPending: draft?.protectionPending ?? false,
        confirmed: draft?.confirmed ?? false,
        retained: archivedOf(drafts).map(({ revision, archived }) => ({ id: revision, saved: archived ?? 0 })),
      };
    },

    // Remembers the profile even when nothing is removed, since a later `save` may need it.
    async followProfile(owner, seen, { enabled, profile = "" }) {
      known = { owner, profile };
      const { identity, drafts } = await loadDrafts(owner);
      const draft = liveOf(drafts);
      if (!draft || draft.revision !== seen?.token) return false;
      // An empty name on either side is unknown, not different: stored "a" against "b" removes the
      // draft, stored "" against "b" keeps it.
      const isAnother = profile !== "" && draft.profile !== "" && draft.profile !== profile;
      if (enabled && !isAnother) return false;
      // The revision is compared once more at the removal, so a draft saved since the load above
      // stays.
      await remove(identity, (token) => token === draft.revision);
      return true;
    },

    async confirm(owner, token, epoch) {
      await changeDrafts({ owner, epoch }, (drafts) => {
        const draft = liveOf(drafts);
        if (draft?.revision !== token || draft.confirmed) return drafts;
        // Confirming changes the flag but not the revision, so an open form can still save with
        // its token.
        return drafts.map((one) => (one === draft ? { ...draft, confirmed: true } : one));
      });
    },

    async archiveAndReplace(owner, value, pin, verify, options) {
      const { identity, drafts } = await loadDrafts(owner);
      const draft = liveOf(drafts);
      if (draft?.kind !== "closed") throw new Error("Нет защищённой локальной копии");
      await needConfirmation(verify, "Доступ на сервере не подтверждён");
      // The two flags stand after `options` so that a caller can't switch them off. The old draft
      // is archived still sealed, without its PIN being asked.
      const replacing = { ...options, completePending: true, archivePrevious: true };
      // The revision was taken before the wait for the server. If another window saves meanwhile,
      // this save fails.
      return save(owner, value, pin, draft.revision, identity.epoch, replacing);
    },

    async readRetained(owner, id, pin) {
      const { identity, drafts } = await loadDrafts(owner);
      const copy = archivedOf(drafts).find(({ revision }) => revision === id);
      if (!copy) throw new Error("Копия не найдена");
      return open(identity, copy, pin, { gone: () => new Error("Копия удалена") });
    },

    async commitProtectionWithoutRead(owner, commit) {
      const { identity, drafts } = await loadDrafts(owner);
      const draft = liveOf(drafts);
      // The mark comes before the request: if the answer is lost after the server has changed the
      // PIN, the draft is already closed to ordinary reads and saves. A refusal leaves the mark in
      // place.
      if (draft) await markPending(identity, draft, "Не удалось закрыть локальный доступ");
      return needConfirmation(commit, "Смена защиты не подтверждена сервером");
    },

    async deleteWithServer(owner, commit) {
      const { identity, drafts } = await loadDrafts(owner);
      const draft = liveOf(drafts);
      if (draft) await markPending(identity, draft, "Локальный доступ не закрыт");
      await needConfirmation(commit, "Удаление не подтверждено сервером");
      // the profile is gone, and with it whatever another window has written meanwhile
      if (draft) await remove(identity, () => true);
      return true;
    },

    async clear(owner, token, epoch) {
      await remove({ owner, epoch }, (current) => current === token);
      return true;
    },

    async reprotect(owner, oldPin, newPin) {
      const draft = await read(owner, oldPin);
      // No server takes part here, so a pending draft is refused, first by `read` and again by
      // `save`.
      return draft.value ? saveAgain(owner, draft, newPin, false) : draft;
    },

    async changeProtection(owner, oldPin, newPin, commit) {
      const draft = await read(owner, oldPin);
      if (!draft.value) throw new Error("Локальный черновик не создан");
      // The text is read before the mark is set, because a plain `read` refuses a marked draft.
      // That text is then saved again at the end without a second opening.
      await changeDrafts(
        { owner, epoch: draft.epoch },
        (drafts) => {
          const now = liveOf(drafts);
          // two windows must not change it at once
          if (now?.revision !== draft.token || now.protectionPending) throw changedElsewhere();
          return drafts.map((one) => (one === now ? { ...now, protectionPending: true } : one));
        },
        "Не удалось закрыть локальный доступ",
      );
      await needConfirmation(commit, "Смена защиты не подтверждена сервером");
      // Marking kept the revision, so the token from the first read still fits unless another
      // window has saved since.
      return saveAgain(owner, draft, newPin, true);
    },

    async finishProtectionChange(owner, oldPin, newPin, verify, options) {
      await needConfirmation(verify, "Сначала подтвердите защиту на сервере");
      // the server has accepted the present PIN: for an older one the device still counts the tries
      const draft = await read(owner, oldPin, { allowPending: true, ignoresLock: oldPin === newPin });
      // `options` override what was read, and the pending draft is replaced by one under the new
      // PIN. Without a draft there is nothing to save.
      return draft.value ? saveAgain(owner, { ...draft, ...options }, newPin, true) : draft;
    },
  };
}

/** For the question before an exit: texts that only this device has. */
export const createUnsentDating = (store: Omit<offlineStore.RecordStore, "offlineIdentity"> = offlineStore) => ({
  // Needs no PIN, as the flags are stored outside the sealed text. Archived copies in the list
  // count by the flag they kept: an unconfirmed draft with one confirmed and one unconfirmed copy
  // gives 2.
  count: async (owner: string): Promise<number> =>
    (await datingDraftList(store).load(owner)).filter((draft) => draft.kind !== "deleted" && !draft.confirmed).length,
});
