import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import { toThousandths } from "../kit/thousandths";
import { accountChanged } from "../store/device-record";
import * as offlineStore from "../store/offline-store";

/**
 * Manual receipts and write-offs of a stock. Each is on the device before it is sent, under an id that stays the same until
 * the server has answered for it: however often it is repeated, it is applied once. One organisation has one movement on its
 * way at a time, and one draft of the next.
 */

export interface StockMovement {
  item: string;
  action: "receipt" | "writeoff";
  /** Whole units and their fractions. */
  quantity: number;
  reason: string;
}

interface WaitingEntry {
  id: string;
  body: StockMovement;
  /** "rejected": there isn't enough; it will never be applied. */
  status: "pending" | "rejected";
  /** ms */
  created: number;
}

export type StockOutboxEntry = WaitingEntry | { id: string; status: "acknowledged"; created: number };

/** The fields of the form, as text. */
export type StockDraftBody = Record<keyof StockMovement, string>;

export type StockMovementDraft = { body: StockDraftBody; revision: string } | { revision: string; cleared: true };

type Device = Pick<offlineStore.OfflineStore, "offlineEpoch" | "offlineOwner" | "loadSnapshot" | "updateSnapshot">;

const longest: Record<keyof StockMovement, number> = { item: 200, action: 20, quantity: 40, reason: 500 };

const isShort = (value: unknown, most: number): value is string =>
  typeof value === "string" && value !== "" && value.length <= most;

function needBusiness(business: unknown): void {
  if (!isShort(business, 200)) throw new Error("Выберите организацию");
}

/** Null when it breaks a rule. Equal movements give equal JSON. */
export function readMovement(value: unknown): StockMovement | null {
  if (!isRecord(value)) return null;
  const { item, action } = value;
  const quantity = Number(value.quantity);
  const reason = textOf(value.reason).trim();
  if (!isShort(item, longest.item) || !isShort(reason, longest.reason)) return null;
  if ((action !== "receipt" && action !== "writeoff") || toThousandths(quantity) === null) return null;
  return { item, action, quantity, reason };
}

function readEntry(value: unknown): StockOutboxEntry | null {
  if (!isRecord(value) || typeof value.id !== "string") return null;
  const { id, status } = value;
  const created = Number(value.created) || 0;
  if (status === "acknowledged") return { id, status, created };
  const body = readMovement(value.body);
  return body && (status === "pending" || status === "rejected") ? { id, body, status, created } : null;
}

function readDraft(value: unknown): StockMovementDraft | null {
  if (!isRecord(value) || typeof value.revision !== "string") return null;
  const { revision, body } = value;
  if (value.cleared === true) return { revision, cleared: true };
  if (!isRecord(body)) return null;
  const { item, action, quantity, reason } = body;
  return {
    revision,
    body: { item: textOf(item), action: textOf(action), quantity: textOf(quantity), reason: textOf(reason) },
  };
}

const slotFolder = "pending-send/stock/";
const draftFolder = "draft/stock/";

/** A movement that is safe on the device. Its answer is noted under the same `epoch`. */
export type ReadyMovement = WaitingEntry & { epoch: number };

export function createStockOutbox({
  store = offlineStore,
  makeId = uuid,
}: {
  store?: Device;
  makeId?: () => string;
} = {}) {
  const slotOf = (business: string) => `${slotFolder}${business}`;
  const draftOf = (business: string) => `${draftFolder}${business}`;

  /** Changes the slot, unless `change` gives undefined, and gives what it holds then; null when the device refuses. */
  const changeSlot = async (
    owner: string,
    business: string,
    epoch: number,
    change: (entry: StockOutboxEntry | null) => StockOutboxEntry | undefined,
  ) =>
    readEntry(
      await store.updateSnapshot(owner, slotOf(business), (value) => change(readEntry(value)), epoch, "strict"),
    );

  return {
    /** Later writes of the draft name its `epoch`. */
    async draft(owner: string, business: string): Promise<{ value: StockMovementDraft | null; epoch: number }> {
      needBusiness(business);
      const epoch = await store.offlineEpoch();
      const isOwn = async () => (await store.offlineOwner()) === owner;
      if (!(await isOwn())) throw accountChanged();
      const stored = await store.loadSnapshot(owner, draftOf(business));
      if ((await store.offlineEpoch()) !== epoch || !(await isOwn())) throw accountChanged();
      return { value: readDraft(stored?.value), epoch };
    },

    /** False when the device didn't take it. */
    async saveDraft(
      owner: string,
      business: string,
      body: StockDraftBody,
      revision: string,
      epoch: number,
    ): Promise<boolean> {
      needBusiness(business);
      if (!isShort(revision, 100)) throw new Error("Неверный черновик");
      const { item, action, quantity, reason } = body;
      const fields = { item, action, quantity, reason };
      for (const [name, most] of Object.entries(longest)) {
        const text: unknown = fields[name as keyof StockMovement];
        if (typeof text !== "string" || text.length > most) throw new Error("Черновик слишком длинный");
      }
      const next = { body: fields, revision };
      const stored = await store.updateSnapshot(owner, draftOf(business), () => next, epoch);
      return readDraft(stored)?.revision === revision;
    },

    /** False when the draft on the device was typed later: it stays. */
    async clearDraft(owner: string, business: string, revision: string | undefined, epoch: number): Promise<boolean> {
      needBusiness(business);
      if (!revision) return false;
      const clear = (value: unknown) => {
        const draft = readDraft(value);
        return draft?.revision === revision && !("cleared" in draft) ? { revision, cleared: true } : undefined;
      };
      const draft = readDraft(await store.updateSnapshot(owner, draftOf(business), clear, epoch));
      return draft !== null && "cleared" in draft && draft.revision === revision;
    },

    /** The movement that waits for the server's answer, or was refused. */
    async read(owner: string, business: string): Promise<WaitingEntry | null> {
      needBusiness(business);
      const entry = readEntry((await store.loadSnapshot(owner, slotOf(business)))?.value);
      return entry && entry.status !== "acknowledged" ? entry : null;
    },

    /** The movement is safe and may be sent. One that already waits keeps its id, and lets no other one past. */
    async prepare(owner: string, business: string, body: unknown): Promise<ReadyMovement> {
      const movement = readMovement(body);
      if (!movement) throw new Error("Проверьте позицию, количество и причину движения");
      const epoch = await store.offlineEpoch();
      if ((await store.offlineOwner()) !== owner) throw accountChanged();
      needBusiness(business);
      const text = JSON.stringify(movement);
      const entry = await changeSlot(owner, business, epoch, (old) => {
        if (old?.status !== "pending") return { id: makeId(), body: movement, status: "pending", created: Date.now() };
        if (JSON.stringify(old.body) === text) return undefined;
        throw new Error("Сначала повторите неподтверждённое движение с прежними данными");
      });
      if (entry?.status !== "pending")
        throw new Error("Не удалось сохранить движение на устройстве. Отправка отменена");
      return { ...entry, epoch };
    },

    /**
     * The movement that waits under this id, to be sent once more. Null when another window has had the answer: `prepare`
     * would take the same movement for a new one then.
     */
    async repeat(owner: string, business: string, id: string): Promise<ReadyMovement | null> {
      const epoch = await store.offlineEpoch();
      const entry = await this.read(owner, business);
      return entry?.status === "pending" && entry.id === id ? { ...entry, epoch } : null;
    },

    /** The server has applied it. */
    async acknowledge(owner: string, business: string, id: string, epoch: number): Promise<boolean> {
      needBusiness(business);
      const entry = await changeSlot(owner, business, epoch, (old) =>
        old?.status === "pending" && old.id === id ? { id, status: "acknowledged", created: old.created } : undefined,
      );
      return entry?.status === "acknowledged" && entry.id === id;
    },

    /** Only a shortage is final: after any other failure the movement may have been applied. */
    async rejected(owner: string, business: string, id: string, epoch: number, code?: string): Promise<boolean> {
      if (code !== "stock_insufficient") return false;
      needBusiness(business);
      const entry = await changeSlot(owner, business, epoch, (old) =>
        old?.status === "pending" && old.id === id ? { ...old, status: "rejected" } : undefined,
      );
      return entry?.status === "rejected" && entry.id === id;
    },
  };
}

export type StockOutbox = ReturnType<typeof createStockOutbox>;

export const stockOutbox = createStockOutbox();

/** For the question before an exit: an organisation has one movement at a time, which waits or is still being written. */
export const createUnconfirmedMovements = (
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
) => ({
  async count(owner: string): Promise<number> {
    const unsent = new Set<string>();
    for (const folder of [slotFolder, draftFolder])
      for (const path of await store.listSnapshots(owner, folder)) {
        const value = (await store.loadSnapshot(owner, path))?.value;
        const draft = folder === draftFolder && readDraft(value);
        const isWritten = draft && "body" in draft && `${draft.body.quantity}${draft.body.reason}` !== "";
        if (isWritten || readEntry(value)?.status === "pending") unsent.add(path.slice(folder.length));
      }
    return unsent.size;
  },
});
