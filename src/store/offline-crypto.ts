import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import { largestUpload } from "../model/largest-files";
import { safeFileName } from "./attachment-file-name";

/**
 * Seals what the device keeps. A record opens only under the key, the owner and the path that it was sealed for.
 * Installed releases read and write the same form: add to it, never change it.
 */

interface Sealed {
  iv: Uint8Array<ArrayBuffer>;
  data: Uint8Array<ArrayBuffer>;
  /** When the record was sealed, in ms. */
  saved: number;
  /** New at every sealing, so that a writer sees whether another one was faster. */
  etag?: string;
}

export interface JsonRecord extends Sealed {
  version: 1;
  /** Set when additions may lie beside the record (`grown-copies`). */
  grows?: true;
}

export interface BlobRecord extends Sealed {
  version: 2;
  mime: string;
  /** The sealed file name. */
  file?: JsonRecord;
}

export type SnapshotRecord = JsonRecord | BlobRecord;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

const mebibyte = 1024 * 1024;
const storyMediaPath = /^demo-stories\/media\/[A-Za-z0-9_-]{1,100}\/[0-9a-f]{64}$/;

export const makeOfflineKey = (): Promise<CryptoKey> =>
  crypto.subtle.generateKey({ name: "AES-GCM", length: 256 }, false, ["encrypt", "decrypt"]);

const cipher = (iv: BufferSource, place: string[]): AesGcmParams => ({
  name: "AES-GCM",
  iv,
  additionalData: encoder.encode(JSON.stringify(place)),
});

async function seal(key: CryptoKey, place: string[], bytes: BufferSource): Promise<Sealed & { etag: string }> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const data = new Uint8Array(await crypto.subtle.encrypt(cipher(iv, place), key, bytes));
  return { iv, data, saved: Date.now(), etag: uuid() };
}

const unseal = (key: CryptoKey, place: string[], { iv, data }: Sealed): Promise<ArrayBuffer> =>
  crypto.subtle.decrypt(cipher(iv, place), key, data);

/** A file name opens only together with the very bytes that it was sealed with. */
const namePath = (path: string, iv: Uint8Array): string =>
  `${path}/filename/${Array.from(iv, (byte) => byte.toString(16).padStart(2, "0")).join("")}`;

export async function sealOffline(key: CryptoKey, owner: string, path: string, value: unknown): Promise<JsonRecord> {
  if (!owner || !path) throw new Error("Account and resource required");
  const text: string | undefined = JSON.stringify(value);
  // such a record could never be opened again
  if (text === undefined) throw new Error("Not a JSON value");
  return { version: 1, ...(await seal(key, [owner, path], encoder.encode(text))) };
}

export async function openOffline(
  key: CryptoKey,
  owner: string,
  path: string,
  record: SnapshotRecord,
): Promise<unknown> {
  if (record.version !== 1) throw new Error("Unsupported snapshot");
  return JSON.parse(decoder.decode(await unseal(key, [owner, path], record)));
}

function checkSize(size: number, path: string): void {
  if (storyMediaPath.test(path)) {
    if (size > 100 * mebibyte) throw new Error("Для черновика Stories выберите файл до 100 МиБ");
  } else if (size > largestUpload) throw new Error("Вложение для офлайн-хранения должно быть не больше 15 МиБ");
}

/** Bytes with a type, and with a name if they are a `File`. */
export type Sealable = Pick<Blob, "size" | "type" | "arrayBuffer">;

export async function sealOfflineBlob(
  key: CryptoKey,
  owner: string,
  path: string,
  blob: Sealable,
): Promise<BlobRecord> {
  checkSize(blob.size, path);
  const mime = blob.type || "application/octet-stream";
  const sealed = await seal(key, [owner, path, mime], await blob.arrayBuffer());
  const record: BlobRecord = { version: 2, mime, ...sealed };
  const name = safeFileName(Reflect.get(blob, "name"));
  if (name !== null) record.file = await sealOffline(key, owner, namePath(path, record.iv), { name });
  return record;
}

/** Opens sealed bytes; gives a `File` when they were sealed with a name. */
export async function openOfflineBlob(
  key: CryptoKey,
  owner: string,
  path: string,
  record: SnapshotRecord,
): Promise<Blob> {
  if (record.version !== 2) throw new Error("Unsupported attachment");
  const { mime, iv, file } = record;
  const bytes = await unseal(key, [owner, path, mime], record);
  if (!file) return new Blob([bytes], { type: mime });
  const named = await openOffline(key, owner, namePath(path, iv), file);
  const name = isRecord(named) ? safeFileName(named.name) : null;
  if (name === null) throw new Error("Invalid attachment name");
  return new File([bytes], name, { type: mime });
}
