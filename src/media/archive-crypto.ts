import { reportFault } from "../kit/faults";
/**
 * A file sealed with a password. The archive begins with a header of 36 bytes: "QUILBA01", salt and IV. The
 * encrypted bytes and their tag follow. The tag also covers the header, so a changed archive can't be opened.
 */

/** The largest file that an archive can hold. */
export const MAX_BYTES = 25 * 1024 * 1024;

const magic = new TextEncoder().encode("QUILBA01");
const saltBytes = 16;
const ivBytes = 12;
const headerBytes = magic.length + saltBytes + ivBytes;

/** How many bytes an archive is longer than its file. */
export const extraBytes = headerBytes + 16;

type Bytes = Uint8Array<ArrayBuffer>;

async function openSeal(header: Bytes, password: string): Promise<[AesGcmParams, CryptoKey]> {
  if (password.length < 12 || password.length > 1024) throw new Error("Пароль: от 12 до 1024 символов");
  const salt = header.subarray(magic.length, magic.length + saltBytes);
  const secret = await crypto.subtle.importKey("raw", new TextEncoder().encode(password), "PBKDF2", false, [
    "deriveKey",
  ]);
  const derivation = { name: "PBKDF2", hash: "SHA-256", salt, iterations: 600_000 };
  const kind = { name: "AES-GCM", length: 256 };
  const key = await crypto.subtle.deriveKey(derivation, secret, kind, false, ["encrypt", "decrypt"]);
  return [{ name: kind.name, iv: header.subarray(magic.length + saltBytes), additionalData: header }, key];
}

export async function encryptArchive(bytes: Bytes, password: string): Promise<Bytes> {
  if (bytes.length > MAX_BYTES) throw new Error("Лимит локального архива — 25 МиБ");
  const header = crypto.getRandomValues(new Uint8Array(headerBytes));
  header.set(magic);
  const sealed = await crypto.subtle.encrypt(...(await openSeal(header, password)), bytes);
  const archive = new Uint8Array(headerBytes + sealed.byteLength);
  archive.set(header);
  archive.set(new Uint8Array(sealed), headerBytes);
  return archive;
}

export async function decryptArchive(archive: Bytes, password: string): Promise<Bytes> {
  const isArchive = magic.every((sign, at) => archive[at] === sign);
  if (!isArchive || archive.length < extraBytes || archive.length > MAX_BYTES + extraBytes)
    throw new Error("Неверный формат или размер архива");
  try {
    const seal = await openSeal(archive.subarray(0, headerBytes), password);
    return new Uint8Array(await crypto.subtle.decrypt(...seal, archive.subarray(headerBytes)));
  } catch (error) {
    reportFault(error);
    throw new Error("Не удалось восстановить: неверный пароль или повреждённый архив");
  }
}
