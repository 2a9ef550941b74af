/*
 * Runs two uploads against a server that stays silent, to show that the deadline grows with the
 * size of the file.
 */
import { afterEach, expect, test, vi } from "vitest";
import { uploadAccountFile } from "./account-upload";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("an upload without an answer gives its form back, a large file has the time that a slow line needs", async () => {
  vi.useFakeTimers();
  const sent: RequestInit[] = [];
  // This promise never settles and ignores the signal, so only the deadline itself can end an
  // upload.
  vi.stubGlobal("fetch", (_: string, options: RequestInit) => {
    sent.push(options);
    return new Promise(() => {});
  });
  const outcomes: string[] = [];
  const send = (name: string, bytes: number) =>
    uploadAccountFile(new File([new Uint8Array(bytes)], name), "anna").catch(({ message }) =>
      outcomes.push(`${name}: ${message}`),
    );
  void send("записка", 10);
  void send("фильм", 4_000_000);
  // Sixteen seconds exceed the 15 of silence plus the sending time of ten bytes, but not the time
  // allowed for four million.
  await vi.advanceTimersByTimeAsync(16_000);
  expect(outcomes).toEqual(["записка: Нет подтверждения загрузки. Файл остаётся выбранным."]);
  expect(sent.map(({ signal }) => signal?.aborted)).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(outcomes).toHaveLength(2);
});
