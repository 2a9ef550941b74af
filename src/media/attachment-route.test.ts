/*
 * Checks which files are sent in parts, by size or by length of video, and that a changed file or
 * a left conversation is refused.
 */
import { expect, test } from "vitest";
import { requiresStagedAttachment } from "./attachment-route";
import { mp4 } from "./media-testing";

const limit = 15 * 1024 * 1024;
const film = (seconds: number, kind = "vide") => mp4({ seconds, kind });
const plain = (size: number) => new Uint8Array(size);

// The limits themselves still pass in one piece: 15 MiB and 300 seconds. Without a type the
// extension decides, in either case of letters. A long film with sound alone isn't a video, and
// fifty zero bytes can't be read as one.
for (const [name, type, content, isStaged] of [
  ["Отчёт.pdf", "application/pdf", plain(limit), false],
  ["Отчёт.pdf", "application/pdf", plain(limit + 1), true],
  ["Отпуск.mp4", "video/mp4", film(300), false],
  ["Отпуск.mp4", "video/mp4", film(301), true],
  ["Отпуск.MOV", "", film(301), true],
  ["Лекция.m4v", "", film(3000, "soun"), false],
  ["Отпуск.mp4", "video/mp4", plain(50), false],
] as const) {
  test(`${name} of ${content.length} bytes goes ${isStaged ? "in parts" : "in one piece"}`, async () => {
    expect(await requiresStagedAttachment(new File([content], name, { type }))).toBe(isStaged);
  });
}

test("a file that has changed, or whose conversation was left, goes nowhere", async () => {
  const file = new File([film(5)], "Отпуск.mp4");
  let isCurrent = true;
  // The call runs up to reading the bytes before it returns, so its first check still passes and
  // the second one refuses.
  const route = requiresStagedAttachment(file, { isCurrent: () => isCurrent });
  isCurrent = false;
  await expect(route).rejects.toMatchObject({
    status: 409,
    message: "Аккаунт или переписка изменились. Файл не отправлен.",
  });
  for (const arrayBuffer of [
    async () => new ArrayBuffer(1),
    () => Promise.reject(new DOMException("", "NotReadableError")),
  ])
    await expect(requiresStagedAttachment(Object.assign(file, { arrayBuffer }))).rejects.toThrow("Файл изменился");
});
