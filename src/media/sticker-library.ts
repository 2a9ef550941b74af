/*
 * Keeps an account's stickers as one record in the offline store, with the pictures in Base64.
 * Saving checks the file, derives an id from its bytes and changes the record through a step that
 * removing uses too. Reading loads the whole record and picks or converts what is asked for.
 * Callers pass the owner and an epoch, and are refused once these no longer match the device's
 * identity.
 */
import { base64, fromBase64 } from "../kit/base64";
import { cutText } from "../kit/cut-text";
import { isRecord } from "../kit/records";
import { bytesDigest } from "../kit/text-digest";
import { accountChanged, changeRecord, needIdentity, type RecordDevice } from "../store/device-record";
import * as offlineStore from "../store/offline-store";

/** The stickers that a user has made. They stay on this device. */

interface StickerItem {
  /** A digest of the picture, so that the same picture is stored only once. */
  id: string;
  name: string;
  /** PNG in Base64. */
  data: string;
  size: number;
  created: number;
}

export type StickerDevice = RecordDevice & Pick<offlineStore.OfflineStore, "loadSnapshot">;

const path = "/local/stickers-v1";
const mostItems = 30;
const mostBytes = 6 * 1024 * 1024;
const mostStickerBytes = 1024 * 1024;
const side = 512;
const longestName = 100;
const signature = [137, 80, 78, 71, 13, 10, 26, 10];

/**
 * Answers a list of one or none, so that flatMap drops a damaged entry and keeps the others. An
 * unreadable size or date becomes 0.
 */
function readItem(value: unknown): StickerItem[] {
  if (!isRecord(value)) return [];
  const { id, name, data, size, created } = value;
  const isSticker = typeof id === "string" && typeof name === "string" && typeof data === "string";
  return isSticker ? [{ id, name, data, size: Number(size) || 0, created: Number(created) || 0 }] : [];
}

interface Collection {
  /** Newest first. */
  items: readonly StickerItem[];
}

const readCollection = (stored: unknown): Collection => ({
  items: isRecord(stored) && Array.isArray(stored.items) ? stored.items.flatMap(readItem) : [],
});

function withSticker({ items }: Collection, item: StickerItem): Collection | undefined {
  // This comes before the limits, so a full collection still accepts a picture that it already
  // has. Undefined means no change: the stored sticker keeps its place and its first name.
  if (items.some(({ id }) => id === item.id)) return undefined;
  // Sizes count PNG bytes, not the longer Base64. Six stickers of exactly 1 MiB fit, and one more
  // is refused.
  const total = items.reduce((sum, { size }) => sum + size, item.size);
  if (items.length >= mostItems || total > mostBytes)
    throw new Error("Коллекция заполнена: до 30 стикеров и 6 МиБ. Удалите ненужные.");
  return { items: [item, ...items] };
}

function isSticker(bytes: Uint8Array): boolean {
  // PNG stores the width at byte 16 and the height at byte 20, high byte first, as getUint32 reads
  // them. The length is tested before that, since reading past the end would throw.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return (
    bytes.length >= 24 &&
    signature.every((byte, index) => bytes[index] === byte) &&
    view.getUint32(16) === side &&
    view.getUint32(20) === side
  );
}

const fileOf = ({ data, name }: StickerItem): File => new File([fromBase64(data)], name, { type: "image/png" });

export function createStickerLibrary(store: StickerDevice = offlineStore) {
  async function requireAccount(owner: string, epoch: number): Promise<void> {
    await needIdentity(store, { owner, epoch });
  }

  async function loadStickers(owner: string, epoch: number): Promise<readonly StickerItem[]> {
    await requireAccount(owner, epoch);
    const stored = await store.loadSnapshot(owner, path);
    // The account may change while the record loads, so it is checked again before the contents
    // are given out.
    await requireAccount(owner, epoch);
    return readCollection(stored?.value).items;
  }

  /** Answers false when the account has changed. */
  async function changeStickers(
    identity: offlineStore.OfflineIdentity,
    step: (collection: Collection) => Collection | undefined,
  ): Promise<boolean> {
    // An account without a record starts from an empty collection.
    const stepOrNew = (old: Collection | null) => step(old ?? { items: [] });
    return (await changeRecord(store, identity, path, readCollection, stepOrNew, "strict")) !== null;
  }

  return {
    /** Returns the sticker's id. */
    async save(owner: string, file: File, epoch: number): Promise<string> {
      await requireAccount(owner, epoch);
      if (file.type !== "image/png" || file.size > mostStickerBytes) throw new Error("Стикер должен быть PNG до 1 МиБ");
      const bytes = new Uint8Array(await file.arrayBuffer());
      if (!isSticker(bytes)) throw new Error("Создайте стикер размером 512×512");
      // The name isn't part of the digest: the same picture under another name gets the same id.
      const id = await bytesDigest(bytes);
      const name = cutText(file.name, longestName) || "Стикер";
      const item = { id, name, data: base64(bytes), size: bytes.length, created: Date.now() };
      if (!(await changeStickers({ owner, epoch }, (collection) => withSticker(collection, item))))
        throw new Error("Не удалось сохранить стикер в этом аккаунте");
      return id;
    },

    async list(owner: string, epoch: number): Promise<Omit<StickerItem, "data">[]> {
      // The Base64 is left out, so a caller gets the details without the pictures.
      return (await loadStickers(owner, epoch)).map(({ data, ...item }) => item);
    },

    async entries(owner: string, epoch: number): Promise<{ id: string; name: string; file: File }[]> {
      return (await loadStickers(owner, epoch)).map((item) => ({ id: item.id, name: item.name, file: fileOf(item) }));
    },

    async read(owner: string, id: string, epoch: number): Promise<File | null> {
      const item = (await loadStickers(owner, epoch)).find((other) => other.id === id);
      return item ? fileOf(item) : null;
    },

    async remove(owner: string, id: string, epoch: number): Promise<void> {
      // An unknown id leaves the list as it was and isn't an error.
      const without = ({ items }: Collection) => ({ items: items.filter((item) => item.id !== id) });
      if (!(await changeStickers({ owner, epoch }, without))) throw accountChanged();
    },
  };
}
