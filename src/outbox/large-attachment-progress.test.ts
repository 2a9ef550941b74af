/*
 * Feeds upload phases for one queued message into the progress code and compares the text in its
 * bubble with the stored label.
 */
import { expect, test } from "vitest";
import { createLargeAttachmentProgress, type UploadProgress } from "./large-attachment-progress";
import type { QueuedMessage } from "./queued-message";

// The bubble is found by message id "m1" while progress names the file "film"; the queue entry
// links the two.
test("a bubble tells how far its file is, and only that it waits once the server has refused the file or the message", async () => {
  const entry = { id: "m1", status: "pending", externalFile: { id: "film" } } as QueuedMessage;
  const progress = createLargeAttachmentProgress({
    queue: { read: async () => [entry] },
    getOwner: () => "anna",
    onMove: () => undefined,
  });
  const { paintLargeAttachmentProgress: paint, largeAttachmentProgressLabel: label } = progress;
  document.body.innerHTML = '<span data-large-upload-id="m1"></span>';
  const shown: (string | null | undefined)[] = [];
  // 2000 of 1000 bytes would be 200%, which is clamped to 100%. "refused" has no label, so the
  // bubble falls back to the waiting text.
  for (const [phase, bytes] of [
    ["checking", 0],
    ["uploading", 0],
    ["uploading", 2000],
    ["refused", 0],
  ] satisfies [UploadProgress["phase"], number][]) {
    await paint({ owner: "anna", id: "film", phase, bytes, total: 1000 });
    shown.push(document.querySelector("span")?.textContent);
  }
  expect(shown).toEqual([
    "Проверяем файл на устройстве",
    "Загрузка файла: 0%",
    "Загрузка файла: 100%",
    "Ожидает отправки",
  ]);
  expect(label("m1")).toBeNull();

  // "complete" also marks the message as following, which is why `rest` then clears its label.
  await paint({ owner: "anna", id: "film", phase: "complete", bytes: 1000, total: 1000 });
  expect(label("m1")).toBe("Файл загружен. Отправляем сообщение");
  progress.rest();
  expect([label("m1"), document.querySelector("span")?.textContent]).toEqual([null, "Ожидает отправки"]);
});
