/*
 * Tests sealing and opening archives with the real Web Crypto functions: the round trip, the fixed
 * layout, and what is refused with which message. The positions used here follow from that layout:
 * 8 bytes of magic, 16 of salt, 12 of IV, the encrypted file, then a tag of 16.
 */
import { expect, test } from "vitest";
import { decryptArchive, encryptArchive, MAX_BYTES } from "./archive-crypto";

const password = "брусника-и-сметана";
const file = Uint8Array.from({ length: 100 }, (_, at) => at);
const lost = "Не удалось восстановить: неверный пароль или повреждённый архив";
const broken = "Неверный формат или размер архива";

test.each([
  ["nothing", 0],
  ["as much as it takes", MAX_BYTES],
])("a file of %s comes back", async (_, size) => {
  const bytes = new Uint8Array(size);
  const archive = await encryptArchive(bytes, password);
  // AES-GCM adds no padding, so the archive grows by exactly 36 bytes of header and 16 of tag.
  expect(archive).toHaveLength(size + 52);
  expect((await decryptArchive(archive, password)).length).toBe(size);
});

test("the same file gives another archive each time", async () => {
  const [first, second] = await Promise.all([encryptArchive(file, password), encryptArchive(file, password)]);
  // Only the magic is fixed. Salt and IV are random, so everything from byte 8 on differs although
  // file and password are equal.
  expect(first.subarray(0, 8)).toEqual(second.subarray(0, 8));
  expect(first.subarray(8)).not.toEqual(second.subarray(8));
  expect(await decryptArchive(second, password)).toEqual(file);
});

// A round trip would still pass if both directions changed together. This fixed archive fails
// then, as existing archives would.
test("an archive that another program has made opens", async () => {
  // made with Node's crypto; every byte of the salt is 7, and of the IV 9
  const archive =
    "UVVJTEJBMDEHBwcHBwcHBwcHBwcHBwcHCQkJCQkJCQkJCQkJmdtM5I+UOMFayjatu/VSBMDc0yEXdLoZdeutRrEdJdYn9hruCsZ23lTG1TdXFt4I";
  const bytes = Uint8Array.from(atob(archive), (sign) => sign.charCodeAt(0));
  expect(new TextDecoder().decode(await decryptArchive(bytes, password))).toBe("Пирог с брусникой");
});

// With 100 bytes of file the archive has 152: salt 8–23, IV 24–35, file 36–135, tag 136–151. A
// wrong magic is noticed before the password is used, hence its different message.
test.each([
  ["the magic", 0, broken],
  ["the salt", 8, lost],
  ["the IV", 35, lost],
  ["the file", 36, lost],
  ["the tag", 151, lost],
])("an archive with a changed byte in %s is refused", async (_, at, expected) => {
  const archive = await encryptArchive(file, password);
  archive[at] = (archive[at] ?? 0) ^ 1;
  await expect(decryptArchive(archive, password)).rejects.toThrow(expected);
});

test("what can't be an archive is refused, and a password that nobody could have chosen", async () => {
  const archive = await encryptArchive(new Uint8Array(), password);
  // The smallest archive, of an empty file, has 52 bytes; 51 is one too few.
  await expect(decryptArchive(archive.subarray(0, 51), password)).rejects.toThrow(broken);
  // The same password rule applies in both directions, but opening hides its message behind the
  // general one.
  await expect(decryptArchive(archive, "11 символов")).rejects.toThrow(lost);
  await expect(encryptArchive(file, "11 символов")).rejects.toThrow("Пароль: от 12 до 1024 символов");
  await expect(encryptArchive(new Uint8Array(MAX_BYTES + 1), password)).rejects.toThrow(
    "Лимит локального архива — 25 МиБ",
  );
});
