/*
 * Stores one sound per notification kind and protects it against writes from a window with an
 * outdated view. Saving checks the file, packs its details and audio into one buffer, encrypts
 * that and passes the record to a conditional write; reading undoes these steps in reverse. The
 * revision ties the parts together: it is part of what the encryption authenticates, and a writer
 * must name the stored one, or null if nothing is stored. A mismatch aborts the transaction and
 * leaves the old record in place.
 */
import type { DBSchema } from "idb";
import { keepConnection } from "../kit/database-connection";
import { orElse } from "../kit/faults";
import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { makeOfflineKey } from "../store/offline-crypto";
import { isMelodyKind, type MelodyKind } from "./notification-melodies";
import {
  cancelled,
  isToneDuration,
  largestTone,
  type ToneCandidate,
  tooLarge,
  tooLong,
} from "./notification-tone-file";

/**
 * The user's own audio files for one engine. They never leave the device. They lie encrypted in a database of their
 * own, together with a key that scripts can't export, so deleting the database removes both.
 */

type SealedTone = { version: 1; revision: string; iv: Uint8Array<ArrayBuffer>; cipher: Uint8Array<ArrayBuffer> };
/**
 * Left behind by a removal instead of an empty place. Its revision lets a later write from a
 * window that still knows the removed tone, or none, be refused.
 */
type ClearedTone = { version: 1; revision: string; cleared: true };
type NotificationToneRecord = SealedTone | ClearedTone;

interface ToneSchema extends DBSchema {
  config: { key: string; value: CryptoKey };
  tones: { key: string; value: NotificationToneRecord };
}

export interface StoredTone {
  /** Changes with every write. A writer names the revision that it has seen. */
  revision: string;
  name: string;
  /** In seconds. */
  duration: number;
  /** Null after the tone was removed. */
  blob: Blob | null;
}

export interface ToneSaving {
  signal?: AbortSignal;
}

export interface NotificationToneStore {
  /** Null when there never was a tone. */
  read(kind: MelodyKind): Promise<StoredTone | null>;
  save(
    kind: MelodyKind,
    tone: ToneCandidate,
    expected: string | null,
    options?: ToneSaving,
  ): Promise<Omit<StoredTone, "blob">>;
  clear(kind: MelodyKind, expected: string | null): Promise<StoredTone>;
}

const deviceToneDatabase = "quilba-device-tones-v1";

/**
 * In bytes. A name of 200 characters takes at most 1200 even if JSON escapes each as six, and the
 * type adds at most 100, so details that pass checkTone fit.
 */
const mostDetails = 2048;
const damaged = "Сохранённая мелодия повреждена";

/**
 * Encryption and decryption must build the same additional data. A record moved to another kind,
 * or given another revision, therefore fails to decrypt.
 */
const cipherFor = (kind: MelodyKind, revision: string, iv: BufferSource): AesGcmParams => ({
  name: "AES-GCM",
  iv,
  additionalData: new TextEncoder().encode(`quilba-notification-tone-v1/${kind}/${revision}`),
});

/** Four bytes with the length of the details, the details as JSON, and then the sound. */
async function pack({ blob, name, duration }: ToneCandidate): Promise<ArrayBuffer> {
  const details = new TextEncoder().encode(JSON.stringify({ name, type: blob.type, duration }));
  const length = new DataView(new ArrayBuffer(4));
  // Counts bytes, not characters, in big-endian order, as getUint32 in unpack expects. Details of
  // 60 bytes put the sound at offset 64.
  length.setUint32(0, details.length);
  return new Blob([length, details, blob]).arrayBuffer();
}

function unpack(bytes: ArrayBuffer): Omit<StoredTone, "revision"> {
  // Without four bytes there is no length to read, so the infinite start makes the next check fail
  // with the usual message instead of a RangeError.
  const start = bytes.byteLength < 4 ? Number.POSITIVE_INFINITY : 4 + new DataView(bytes).getUint32(0);
  if (start > 4 + mostDetails || start >= bytes.byteLength) throw new Error(damaged);
  const details: unknown = JSON.parse(new TextDecoder().decode(new Uint8Array(bytes, 4, start - 4)));
  if (!isRecord(details)) throw new Error(damaged);
  const { name, type, duration } = details;
  const blob = new Blob([new Uint8Array(bytes, start)], { type: String(type) });
  return { name: String(name), duration: Number(duration), blob };
}

function checkKind(kind: MelodyKind): void {
  if (!isMelodyKind(kind)) throw new Error("Неизвестный тип уведомления");
}

function checkTone({ blob, name, duration }: ToneCandidate): void {
  if (!(blob instanceof Blob) || blob.size === 0 || blob.size > largestTone) throw new Error(tooLarge);
  const isNamed = name.trim().length > 0 && name.length <= 200;
  // Parameters aren't accepted: "audio/ogg" passes, "audio/ogg; codecs=opus" doesn't.
  const isSound = /^audio\/[a-z0-9.+-]+$/i.test(blob.type) && blob.type.length <= 100;
  if (!isNamed || !isSound || !isToneDuration(duration)) throw new Error(tooLong);
}

const cleared = (revision: string): StoredTone => ({ revision, name: "", duration: 0, blob: null });

export function createNotificationToneStore({ databaseName = deviceToneDatabase } = {}): NotificationToneStore {
  const connect = keepConnection<ToneSchema>(databaseName, {
    version: 1,
    upgrade(database) {
      for (const store of ["config", "tones"] as const) database.createObjectStore(store);
    },
    blocked: "Закройте другое окно настроек и повторите",
  });

  /** Two windows may create a key at the same time: the one that is stored first counts for both. */
  async function getKey(): Promise<CryptoKey> {
    const known = await (await connect()).get("config", "key");
    if (known) return known;
    // Made before the transaction opens, because IndexedDB commits a transaction that has no
    // pending request, and it wouldn't outlast the wait for a new key.
    const fresh = await makeOfflineKey();
    const transaction = (await connect()).transaction("config", "readwrite");
    const faster = await transaction.store.get("key");
    if (!faster) await transaction.store.put(fresh, "key");
    await transaction.done;
    return faster ?? fresh;
  }

  /** Writes only if the stored tone is still the one that the caller has seen. */
  async function commit(
    kind: MelodyKind,
    record: NotificationToneRecord,
    expected: string | null,
    signal?: AbortSignal,
  ): Promise<void> {
    const connection = await connect();
    // A signal that is already aborted fires no event, so the listener below would miss it.
    if (signal?.aborted) throw new Error(cancelled);
    const transaction = connection.transaction("tones", "readwrite");
    const done = transaction.done.then(() => true, orElse(false));
    const cancel = () => transaction.abort();
    signal?.addEventListener("abort", cancel);
    let isOther = false;
    try {
      const stored = await transaction.store.get(kind);
      // A missing record counts as null: a first save passes with null, while null against a
      // stored "a" is refused.
      isOther = (stored?.revision ?? null) !== expected;
      if (isOther) transaction.abort();
      else await transaction.store.put(record, kind);
      await transaction.done;
    } catch (error) {
      // An abort of the transaction doesn't tell its cause, so the cause is looked up here, with
      // the caller's cancellation first.
      if (signal?.aborted) throw new Error(cancelled);
      if (isOther) throw new Error("Мелодия изменена в другом окне. Откройте настройки заново.");
      throw error;
    } finally {
      signal?.removeEventListener("abort", cancel);
      await done;
    }
  }

  return {
    async read(kind) {
      checkKind(kind);
      const record = await (await connect()).get("tones", kind);
      if (!record) return null;
      const { version, revision } = record;
      if (version !== 1 || typeof revision !== "string") throw new Error(damaged);
      if ("cleared" in record) return cleared(revision);
      const { iv, cipher } = record;
      // Written as a negation so that a missing cipher fails too, since comparing undefined gives
      // false. The margin of 4096 covers the length, the details and the 16-byte tag: 4 + 2048 +
      // 16.
      if (!(cipher?.byteLength <= largestTone + 4096)) throw new Error(damaged);
      const opened = getKey().then((key) => crypto.subtle.decrypt(cipherFor(kind, revision, iv), key, cipher));
      const bytes = await opened.catch(() => {
        throw new Error("Не удалось открыть сохранённую мелодию");
      });
      return { revision, ...unpack(bytes) };
    },

    async save(kind, tone, expected, { signal } = {}) {
      checkKind(kind);
      checkTone(tone);
      const revision = uuid();
      // AES-GCM must not use an initialization vector twice with the same key, and one key serves
      // the whole database, so each save draws a new one.
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const packed = await pack(tone);
      const cipher = new Uint8Array(await crypto.subtle.encrypt(cipherFor(kind, revision, iv), await getKey(), packed));
      await commit(kind, { version: 1, revision, iv, cipher }, expected, signal);
      return { revision, name: tone.name, duration: tone.duration };
    },

    async clear(kind, expected) {
      checkKind(kind);
      const revision = uuid();
      // Also writes the marker when nothing was stored and null is expected; read then gives a
      // tone without a blob instead of null.
      await commit(kind, { version: 1, revision, cleared: true }, expected);
      return cleared(revision);
    },
  };
}
