import { isRecord } from "../kit/records";
import { type DatingFields, datingFieldLengths } from "../model/dating-fields";
import { readShownFields, type ShownFields } from "./dating-draft-records";

/** The text of a draft behind the PIN of its owner. The record around it is sealed once more, like all of the device. */

/** Bytes are kept as lists of numbers. */
export interface SealedText {
  iv: number[];
  cipher: number[];
}

export interface SealedFields extends SealedText {
  salt: number[];
  /** What the server had when somebody began to change it. */
  shown: SealedText | null;
}

export const isDatingPin = (pin: string | null): pin is string => pin !== null && /^[0-9]{4}$/.test(pin);

/** Checks the four texts. A missing one becomes empty. */
export function checkFields(value: unknown): DatingFields {
  const names = Object.keys(datingFieldLengths) as (keyof DatingFields)[];
  if (!isRecord(value) || Object.keys(value).some((key) => !Object.hasOwn(datingFieldLengths, key)))
    throw new Error("Некорректный черновик");
  const texts = names.map((name) => {
    const text = value[name] ?? "";
    if (typeof text !== "string" || text.length > datingFieldLengths[name]) throw new Error("Некорректное поле анкеты");
    return [name, text];
  });
  return Object.fromEntries(texts) as DatingFields;
}

async function keyOf(pin: string, salt: Uint8Array<ArrayBuffer>): Promise<CryptoKey> {
  const secret = await crypto.subtle.importKey("raw", new TextEncoder().encode(pin), "PBKDF2", false, ["deriveKey"]);
  return crypto.subtle.deriveKey(
    { name: "PBKDF2", hash: "SHA-256", salt, iterations: 100_000 },
    secret,
    { name: "AES-GCM", length: 256 },
    false,
    ["encrypt", "decrypt"],
  );
}

// a record that was moved to another account doesn't open there
const cipherOf = (owner: string, iv: Uint8Array<ArrayBuffer>): AesGcmParams => ({
  name: "AES-GCM",
  iv,
  additionalData: new TextEncoder().encode(owner),
});

export async function sealFields(
  owner: string,
  fields: DatingFields,
  pin: string,
  shown: ShownFields | null,
): Promise<SealedFields> {
  const salt = crypto.getRandomValues(new Uint8Array(16));
  const key = await keyOf(pin, salt);
  async function seal(content: ShownFields): Promise<SealedText> {
    const iv = crypto.getRandomValues(new Uint8Array(12));
    const text = new TextEncoder().encode(JSON.stringify(content));
    const cipher = await crypto.subtle.encrypt(cipherOf(owner, iv), key, text);
    return { iv: [...iv], cipher: [...new Uint8Array(cipher)] };
  }
  return { salt: [...salt], ...(await seal(fields)), shown: shown && (await seal(shown)) };
}

/** Fails with another PIN. */
export async function openFields(owner: string, sealed: SealedFields, pin: string) {
  const key = await keyOf(pin, Uint8Array.from(sealed.salt));
  async function open({ iv, cipher }: SealedText): Promise<unknown> {
    const text = await crypto.subtle.decrypt(cipherOf(owner, Uint8Array.from(iv)), key, Uint8Array.from(cipher));
    return JSON.parse(new TextDecoder().decode(text));
  }
  return {
    value: checkFields(await open(sealed)),
    shown: sealed.shown && readShownFields(await open(sealed.shown)),
  };
}
