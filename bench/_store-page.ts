/*
 * Compares an encrypted device store with the same steps done directly on IndexedDB and Web
 * Crypto. Two keepers offer the same save and open, so one loop can drive both. The platform's
 * prototypes are patched before `bench` becomes global, and the patched methods count into one
 * shared object, which `measure` clears before a run and adds to the totals after it. For this
 * reason two measurements must not overlap. In a round, both keepers save everything before either
 * opens it, because the reads use the paths just written.
 */
import { deleteDB } from "idb";
import { createOfflineStore } from "../src/store/offline-store";

/** Runs in the page of `store.ts`: the device store, and the bare platform doing the same work. */

export interface Job {
  count: number;
  bytes: number;
  rounds: number;
}

export interface Work {
  transactions: number;
  ciphers: number;
}

export interface Measured extends Work {
  ms: number;
}

export type Measurement = Record<"save" | "open", Record<"raw" | "store", Measured>>;

type Item = Blob | object;

interface Keeper {
  save(path: string, item: Item): Promise<void>;
  open(path: string): Promise<unknown>;
}

const owner = "bench";
const encoder = new TextEncoder();
const decoder = new TextDecoder();

function openRaw(name: string): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(name, 1);
    request.onupgradeneeded = () => request.result.createObjectStore("records");
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Uses one transaction for a write and two for a read, like the store, which checks the account a second time. */
async function createRawKeeper(name: string): Promise<Keeper> {
  const database = await openRaw(name);
  const key = await crypto.subtle.generateKey({ name: "AES-GCM", length: 256 }, false, ["encrypt", "decrypt"]);
  const run = (mode: IDBTransactionMode, work: (records: IDBObjectStore) => IDBRequest): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const transaction = database.transaction("records", mode);
      const request = work(transaction.objectStore("records"));
      // Waits for the commit, not only for the request, so a write is measured to its end. A
      // failed request aborts the transaction and arrives at `onabort`.
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error);
    });
  return {
    async save(path, item) {
      // AES-GCM needs a new nonce for each encryption with the same key; it is stored beside the
      // data because decryption needs it again.
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const bytes = item instanceof Blob ? await item.arrayBuffer() : encoder.encode(JSON.stringify(item));
      const data = await crypto.subtle.encrypt({ name: "AES-GCM", iv }, key, bytes);
      // The bytes are encrypted before the transaction opens: an IndexedDB transaction without
      // pending requests commits by itself, so waiting for the cipher inside it would end it too
      // early.
      await run("readwrite", (records) =>
        records.put({ iv, data, mime: item instanceof Blob ? item.type : null }, path),
      );
    },
    async open(path) {
      const record = (await run("readonly", (records) => records.get(path))) as {
        iv: Uint8Array<ArrayBuffer>;
        data: ArrayBuffer;
        mime: string | null;
      };
      const bytes = await crypto.subtle.decrypt({ name: "AES-GCM", iv: record.iv }, key, record.data);
      await run("readonly", (records) => records.getKey("epoch"));
      return record.mime === null ? JSON.parse(decoder.decode(bytes)) : new Blob([bytes], { type: record.mime });
    },
  };
}

async function createStoreKeeper(name: string): Promise<Keeper> {
  const store = createOfflineStore({ name, ownerStorageKey: name });
  const epoch = (await store.activateOfflineOwner(owner)) ?? 0;
  return {
    async save(path, item) {
      // Both methods are called without their object, so they must not depend on `this`.
      const done = item instanceof Blob ? store.saveBlobSnapshot : store.saveSnapshot;
      if (!(await done(owner, path, item as Blob, epoch))) throw new Error("refused");
    },
    async open(path) {
      const record = await store.loadSnapshot(owner, path);
      if (!record) throw new Error("lost");
      return record.value;
    },
  };
}

const work: Work = { transactions: 0, ciphers: 0 };

/**
 * Must run only once: a second call would wrap the wrappers and count each transaction and cipher
 * twice.
 */
function countWork(): void {
  const { transaction } = IDBDatabase.prototype;
  IDBDatabase.prototype.transaction = function (...args) {
    work.transactions += 1;
    return transaction.apply(this, args);
  };
  for (const name of ["encrypt", "decrypt"] as const) {
    const cipher = SubtleCrypto.prototype[name];
    SubtleCrypto.prototype[name] = function (...args) {
      work.ciphers += 1;
      return cipher.apply(this, args);
    };
  }
}

/**
 * Adds to `total` instead of replacing it, so the result is a sum over all rounds, not an average.
 * If `run` fails, nothing is added.
 */
async function measure(total: Measured, run: () => Promise<void>): Promise<void> {
  Object.assign(work, { transactions: 0, ciphers: 0 });
  const started = performance.now();
  await run();
  total.ms += performance.now() - started;
  total.transactions += work.transactions;
  total.ciphers += work.ciphers;
}

/**
 * Below 1000 bytes the item is an object. The letter takes two bytes in UTF-8, so 200 bytes give
 * 100 letters, and the other fields come on top.
 */
function makeItem(bytes: number, index: number): Item {
  if (bytes < 1000) return { id: index, text: "я".repeat(bytes / 2), at: Date.now() };
  const noise = new Uint8Array(bytes);
  // `getRandomValues` refuses more than 65,536 bytes at once. For 100,000 bytes the pieces have
  // 65,536 and 34,464, since `subarray` stops at the end.
  for (let at = 0; at < bytes; at += 65_536) crypto.getRandomValues(noise.subarray(at, at + 65_536));
  return new Blob([noise], { type: "video/mp4" });
}

async function bench({ count, bytes, rounds }: Job): Promise<Measurement> {
  const zero = (): Measured => ({ ms: 0, transactions: 0, ciphers: 0 });
  const result: Measurement = {
    save: { raw: zero(), store: zero() },
    open: { raw: zero(), store: zero() },
  };
  const items = Array.from({ length: count }, (_, index) => makeItem(bytes, index));
  const names = { raw: `raw-${bytes}`, store: `store-${bytes}` };
  const keepers = { raw: await createRawKeeper(names.raw), store: await createStoreKeeper(names.store) };
  // keys and connections are made once, so they aren't measured
  for (const keeper of Object.values(keepers)) {
    await keeper.save("warm", items[0] ?? {});
    await keeper.open("warm");
  }
  for (let round = 0; round < rounds; round += 1) {
    // the order changes, so that neither has the advantage of a warm machine
    const order = round % 2 === 0 ? (["raw", "store"] as const) : (["store", "raw"] as const);
    for (const who of order)
      await measure(result.save[who], async () => {
        for (const [index, item] of items.entries()) await keepers[who].save(`${round}/${index}`, item);
      });
    for (const who of order)
      await measure(result.open[who], async () => {
        for (const index of items.keys()) await keepers[who].open(`${round}/${index}`);
      });
  }
  // The raw keeper leaves its connection open, and a deletion waits for open connections, so
  // awaiting it here could hold back the result.
  for (const name of Object.values(names)) void deleteDB(name);
  return result;
}

countWork();
Object.assign(globalThis, { bench });
