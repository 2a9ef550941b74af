import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { accountChanged, captureIdentity, needIdentity } from "../store/device-record";
import { createDraftList } from "../store/draft-list";
import * as offlineStore from "../store/offline-store";
import type {
  Confirmation,
  DatingDraftRead,
  DatingDraftStore,
  DatingReadOptions,
  DatingSaveOptions,
} from "./dating-draft-records";
import { checkFields, isDatingPin, openFields, sealFields } from "./dating-draft-seal";
import {
  archivedOf,
  type ClosedDraft,
  currentOf,
  deletion,
  type LiveDraft,
  liveOf,
  readStoredDraft,
  type StoredDraft,
} from "./dating-stored-drafts";

/**
 * The draft of the dating profile on this device, closed by the PIN of its owner where the section has one. Before the
 * server changes the PIN the draft is marked: from then on nobody edits it until an opening with the network has closed it
 * anew, or has set it aside under the PIN that still opens it.
 */

export type DatingDraftCode = "PIN_REQUIRED" | "LOCAL_LOCKED" | "PIN_MISMATCH";

export class DatingDraftError extends Error {
  constructor(
    readonly code: DatingDraftCode,
    message: string,
  ) {
    super(message);
  }
}

const mostTries = 5;
const lockMs = 900_000;
const mostArchived = 50;

const changedElsewhere = () => new Error("Черновик изменён в другом окне");
const unsettled = () => new Error("Завершите смену защиты при подключении к интернету");
const pinNeeded = () => new DatingDraftError("PIN_REQUIRED", "Введите PIN");

/** Runs a request to the server; fails with this sentence unless it says yes. */
async function need<Result>(confirmation: () => Promise<Result>, refusal: string): Promise<Result> {
  const result = await confirmation();
  if (!isRecord(result) || result.ok !== true) throw new Error(refusal);
  return result;
}

export interface DatingDraftOptions {
  store?: Pick<offlineStore.OfflineStore, "offlineIdentity" | "loadSnapshot" | "updateSnapshot">;
  clock?: () => number;
}

type ListDevice = Pick<offlineStore.OfflineStore, "loadSnapshot" | "updateSnapshot">;

const listIn = (store: ListDevice) =>
  createDraftList({ store, path: "draft/dating-private-v1", read: readStoredDraft });

export function createDatingDurableDrafts({
  store = offlineStore,
  clock = Date.now,
}: DatingDraftOptions = {}): DatingDraftStore {
  type Identity = offlineStore.OfflineIdentity;
  const list = listIn(store);
  /** The one that the server has told of last. */
  let profile = "";

  async function begin(owner: string) {
    const identity = await captureIdentity(store, owner);
    if (!identity) throw accountChanged();
    const drafts = await list.load(owner);
    await needIdentity(store, identity);
    return { identity, drafts };
  }

  async function write(
    identity: Identity,
    step: (drafts: readonly StoredDraft[]) => readonly StoredDraft[],
    refusal = "Черновик не сохранён",
  ): Promise<void> {
    const written = await list.change(identity.owner, identity.epoch, step);
    await needIdentity(store, identity);
    if (!written) throw new Error(refusal);
  }

  /** Keeps the token: the text is the same one. */
  const changeDraft = <Draft extends LiveDraft>(
    identity: Identity,
    { revision }: Draft,
    step: (draft: Draft) => Draft,
    { gone = changedElsewhere, refusal }: { gone?: () => Error; refusal?: string } = {},
  ) =>
    write(
      identity,
      (drafts) => {
        const before = drafts.find((draft) => draft.revision === revision);
        if (!before) throw gone();
        const after = step(before as Draft);
        return after === before ? drafts : drafts.map((draft) => (draft === before ? after : draft));
      },
      refusal,
    );

  const mark = (identity: Identity, draft: LiveDraft, refusal: string) =>
    changeDraft(identity, draft, (now) => (now.protectionPending ? now : { ...now, protectionPending: true }), {
      refusal,
    });

  /** Every try counts before it is made: a page that is killed in between gives no free ones. */
  const countTry = (draft: ClosedDraft): ClosedDraft => {
    const now = clock();
    if (draft.lockedUntil > now)
      throw new DatingDraftError("LOCAL_LOCKED", "Слишком много попыток. Повторите через 15 минут");
    const attempts = (draft.lockedUntil ? 0 : draft.attempts) + 1;
    return { ...draft, attempts, lockedUntil: attempts >= mostTries ? now + lockMs : 0 };
  };
  const forgetTries = (draft: ClosedDraft): ClosedDraft =>
    draft.attempts || draft.lockedUntil ? { ...draft, attempts: 0, lockedUntil: 0 } : draft;

  async function open(
    identity: Identity,
    draft: LiveDraft,
    pin: string | null,
    { ignoresLock = false, gone }: { ignoresLock?: boolean; gone?: () => Error } = {},
  ): Promise<DatingDraftRead> {
    const { revision: token, confirmed } = draft;
    const read = { epoch: identity.epoch, token, confirmed };
    if (draft.kind === "open") return { ...read, value: draft.fields };
    if (!isDatingPin(pin)) throw pinNeeded();
    if (!ignoresLock) await changeDraft(identity, draft, countTry, { gone });
    const value = await openFields(identity.owner, draft, pin).catch(() => {
      throw new DatingDraftError("PIN_MISMATCH", "Не удалось открыть локальный черновик с этим PIN");
    });
    await changeDraft(identity, draft, forgetTries, { gone });
    return { ...read, value };
  }

  async function read(
    owner: string,
    pin: string | null,
    { allowPending = false, ignoresLock }: DatingReadOptions = {},
  ): Promise<DatingDraftRead> {
    const { identity, drafts } = await begin(owner);
    const draft = liveOf(drafts);
    if (!draft)
      return { epoch: identity.epoch, token: currentOf(drafts)?.revision ?? null, value: null, confirmed: false };
    if (draft.protectionPending && !allowPending) throw unsettled();
    return open(identity, draft, pin, { ignoresLock });
  }

  async function save(
    owner: string,
    value: unknown,
    pin: string | null,
    expectedToken: string | null,
    epoch: number,
    { completePending = false, archivePrevious = false, confirmed = false }: DatingSaveOptions = {},
  ): Promise<DatingDraftRead> {
    const identity = { owner, epoch };
    await needIdentity(store, identity);
    const fields = checkFields(value);
    if (pin !== null && !isDatingPin(pin)) throw pinNeeded();
    const content =
      pin === null
        ? { kind: "open" as const, fields }
        : {
            ...{ kind: "closed" as const, attempts: 0, lockedUntil: 0, archived: null },
            ...(await sealFields(owner, fields, pin)),
          };
    const token = uuid();

    function archive(archived: readonly ClosedDraft[], old: LiveDraft | null): ClosedDraft[] {
      if (old?.kind !== "closed") throw new Error("Копия не защищена");
      if (archived.length >= mostArchived)
        throw new Error("Сохранено 50 прежних копий. Новая копия не заменяет существующую");
      return [...archived, { ...old, archived: clock() }];
    }

    await write(identity, (drafts) => {
      if ((currentOf(drafts)?.revision ?? null) !== expectedToken) throw changedElsewhere();
      const old = liveOf(drafts);
      if (old?.protectionPending && !completePending) throw unsettled();
      const archived = archivedOf(drafts);
      const draft: LiveDraft = {
        ...{ revision: token, confirmed, protectionPending: false },
        profile: old?.profile || profile,
        ...content,
      };
      return [draft, ...(archivePrevious ? archive(archived, old) : archived)];
    });
    return { epoch, token, value: fields, confirmed };
  }

  /** The same text under another protection. */
  const saveAgain = (
    owner: string,
    { value, token, epoch, confirmed }: DatingDraftRead,
    pin: string | null,
    completePending: boolean,
  ) => save(owner, value, pin, token, epoch, { completePending, confirmed });

  /** Nothing is left, copies included. */
  const remove = (identity: Identity, isMeant: (token: string | null) => boolean) =>
    write(
      identity,
      (drafts) => {
        if (!isMeant(currentOf(drafts)?.revision ?? null)) throw changedElsewhere();
        return [deletion(uuid())];
      },
      "Локальная копия не удалена",
    );

  return {
    read,
    save,

    async inspect(owner) {
      const { identity, drafts } = await begin(owner);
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

    async followProfile(owner, seen, state) {
      profile = state.profile ?? "";
      const { identity, drafts } = await begin(owner);
      const draft = liveOf(drafts);
      if (!draft || draft.revision !== seen?.token) return false;
      const isAnother = profile !== "" && draft.profile !== "" && draft.profile !== profile;
      if (state.enabled && !isAnother) return false;
      await remove(identity, (token) => token === draft.revision);
      return true;
    },

    async confirm(owner, token, epoch) {
      await write({ owner, epoch }, (drafts) => {
        const draft = liveOf(drafts);
        if (draft?.revision !== token || draft.confirmed) return drafts;
        return drafts.map((one) => (one === draft ? { ...draft, confirmed: true } : one));
      });
    },

    async archiveAndReplace(owner, value, pin, verify, options) {
      const { identity, drafts } = await begin(owner);
      const draft = liveOf(drafts);
      if (draft?.kind !== "closed") throw new Error("Нет защищённой локальной копии");
      await need(verify, "Доступ на сервере не подтверждён");
      return save(owner, value, pin, draft.revision, identity.epoch, {
        ...options,
        completePending: true,
        archivePrevious: true,
      });
    },

    async readRetained(owner, id, pin) {
      const { identity, drafts } = await begin(owner);
      const copy = archivedOf(drafts).find(({ revision }) => revision === id);
      if (!copy) throw new Error("Копия не найдена");
      return open(identity, copy, pin, { gone: () => new Error("Копия удалена") });
    },

    async commitProtectionWithoutRead(owner, commit) {
      const { identity, drafts } = await begin(owner);
      const draft = liveOf(drafts);
      if (draft) await mark(identity, draft, "Не удалось закрыть локальный доступ");
      return need(commit, "Смена защиты не подтверждена сервером");
    },

    async deleteWithServer(owner, commit) {
      const { identity, drafts } = await begin(owner);
      const draft = liveOf(drafts);
      if (draft) await mark(identity, draft, "Локальный доступ не закрыт");
      await need(commit, "Удаление не подтверждено сервером");
      // whatever another window has made of it: the profile is gone
      if (draft) await remove(identity, () => true);
      return true;
    },

    async clear(owner, token, epoch) {
      await remove({ owner, epoch }, (current) => current === token);
      return true;
    },

    async reprotect(owner, oldPin, newPin) {
      const draft = await read(owner, oldPin);
      return draft.value ? saveAgain(owner, draft, newPin, false) : draft;
    },

    async changeProtection(owner, oldPin, newPin, commit: Confirmation) {
      const draft = await read(owner, oldPin);
      if (!draft.value) throw new Error("Локальный черновик не создан");
      await write(
        { owner, epoch: draft.epoch },
        (drafts) => {
          const now = liveOf(drafts);
          if (now?.revision !== draft.token || now.protectionPending) throw changedElsewhere();
          return drafts.map((one) => (one === now ? { ...now, protectionPending: true } : one));
        },
        "Не удалось закрыть локальный доступ",
      );
      await need(commit, "Смена защиты не подтверждена сервером");
      return saveAgain(owner, draft, newPin, true);
    },

    async finishProtectionChange(owner, oldPin, newPin, verify) {
      await need(verify, "Сначала подтвердите защиту на сервере");
      // the server has accepted the PIN of today, and no other one
      const draft = await read(owner, oldPin, { allowPending: true, ignoresLock: oldPin === newPin });
      return draft.value ? saveAgain(owner, draft, newPin, true) : draft;
    },
  };
}

/** For the question before an exit: texts that only this device has. */
export const createUnsentDating = (store: ListDevice = offlineStore) => ({
  count: async (owner: string): Promise<number> =>
    (await listIn(store).load(owner)).filter((draft) => draft.kind !== "deleted" && !draft.confirmed).length,
});
