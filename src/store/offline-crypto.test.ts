/*
 * Tests the sealing of JSON values and files: what a sealed record is bound to, which form it has
 * on the device, and how large a file may be. One key and one owner serve nearly all cases, so a
 * refusal comes from the single thing that a case changes.
 */
import { expect, test } from "vitest";
import { makeOfflineKey, openOffline, openOfflineBlob, sealOffline, sealOfflineBlob } from "./offline-crypto";

const key = await makeOfflineKey();
const owner = "anna";
const utf8 = new TextEncoder();

test("two sealings share nothing", async () => {
  const [one, other] = [await sealOffline(key, owner, "a", 1), await sealOffline(key, owner, "a", 1)];
  expect(one.etag).not.toBe(other.etag);
  expect(one.iv).not.toEqual(other.iv);
  expect(one.data).not.toEqual(other.data);
});

/** The records are made here with the platform alone, in the form that installed releases have stored. */
test("records of other releases open here, and those from here open there", async () => {
  // The place is the JSON array of its parts, passed as additional data: it isn't stored in the
  // ciphertext, but decryption fails if it differs.
  const place = (...parts: string[]) => utf8.encode(JSON.stringify(parts));
  // The small bytes check the zero padding in the name's path, and 255 checks a two-digit value:
  // 0, 1 … 10, 255 becomes `000102…090aff`.
  const iv = new Uint8Array([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 255]);
  const cipher = (additionalData: Uint8Array<ArrayBuffer>, from = iv) => ({
    name: "AES-GCM",
    iv: from,
    additionalData,
  });
  const encrypt = async (where: Uint8Array<ArrayBuffer>, bytes: Uint8Array<ArrayBuffer>) =>
    new Uint8Array(await crypto.subtle.encrypt(cipher(where), key, bytes));

  const value = { body: "Привет" };
  const data = await encrypt(place(owner, "draft/a"), utf8.encode(JSON.stringify(value)));
  expect(await openOffline(key, owner, "draft/a", { version: 1, iv, data, saved: 1 })).toEqual(value);

  const name = await encrypt(place(owner, "f/filename/000102030405060708090aff"), utf8.encode('{"name":"a/b.png"}'));
  const file = { version: 1, iv, data: name, saved: 1 } as const;
  const image = { version: 2, iv, data: await encrypt(place(owner, "f", "image/png"), utf8.encode("bytes")) } as const;
  const opened = (await openOfflineBlob(key, owner, "f", { ...image, saved: 1, mime: "image/png", file })) as File;
  // The stored name `a/b.png` is cleaned on opening too, so the slash comes out as an underscore.
  expect([opened.name, opened.type, await opened.text()]).toEqual(["a_b.png", "image/png", "bytes"]);

  // A plain Blob has no name, so the record has no `file` field. Its empty type becomes
  // `application/octet-stream`, which is also part of the place.
  const sealed = await sealOfflineBlob(key, owner, "f", new Blob(["bytes"]));
  expect(Object.keys(sealed).sort()).toEqual(["data", "etag", "iv", "mime", "saved", "version"]);
  const where = cipher(place(owner, "f", "application/octet-stream"), sealed.iv);
  expect(new TextDecoder().decode(await crypto.subtle.decrypt(where, key, sealed.data))).toBe("bytes");
});

test("a record opens only where it was sealed, and only as what it is", async () => {
  const json = await sealOffline(key, owner, "a", 1);
  const blob = await sealOfflineBlob(key, owner, "a", new File(["1"], "n.txt", { type: "text/plain" }));
  const other = await sealOfflineBlob(key, owner, "a", new File(["2"], "m.txt", { type: "text/plain" }));
  // Owner, path and type are all authenticated, so changing one makes decryption reject. A name's
  // path contains the iv of its bytes, hence the name from `other` fails although owner and path
  // agree.
  for (const attempt of [
    () => openOffline(key, owner, "b", json),
    () => openOffline(key, "boris", "a", json),
    () => openOfflineBlob(key, owner, "a", { ...blob, mime: "text/html" }),
    // a name doesn't open with other bytes
    () => openOfflineBlob(key, owner, "a", { ...blob, file: other.file }),
    async () => openOffline(await makeOfflineKey(), owner, "a", json),
  ])
    await expect(attempt()).rejects.toThrow();
  // The version is checked before anything is decrypted, so a record of the wrong kind gets a
  // clear message.
  await expect(openOffline(key, owner, "a", blob)).rejects.toThrow("Unsupported snapshot");
  await expect(openOfflineBlob(key, owner, "a", json)).rejects.toThrow("Unsupported attachment");
  await expect(sealOffline(key, owner, "", 1)).rejects.toThrow("Account and resource required");
});

/**
 * Gives 64 lowercase hex digits, the only form that earns the larger limit. The last two rows miss
 * it by one digit and by letter case, and fall back to 15 MiB.
 */
const digest = "0a".repeat(32);
const storyText = "Для черновика Stories выберите файл до 100 МиБ";
const plainText = "Вложение для офлайн-хранения должно быть не больше 15 МиБ";
for (const [path, mebibytes, text] of [
  [`demo-stories/media/s_1/${digest}`, 100, storyText],
  ["file", 15, plainText],
  [`demo-stories/media/s_1/${digest.slice(1)}`, 15, plainText],
  [`demo-stories/media/s_1/${digest.toUpperCase()}`, 15, plainText],
] as const) {
  test(`${path.slice(0, 30)} takes ${mebibytes} MiB`, async () => {
    // The limit itself is still allowed; one byte more is refused.
    const limit = new Blob([new Uint8Array(mebibytes * 1024 * 1024)]);
    expect((await sealOfflineBlob(key, owner, path, limit)).version).toBe(2);
    await expect(sealOfflineBlob(key, owner, path, new Blob([limit, "1"]))).rejects.toThrow(text);
  });
}
