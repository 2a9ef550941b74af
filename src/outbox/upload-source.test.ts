/*
 * Checks which ranges a chunked file accepts, and what counts as an upload source.
 */
import { expect, test } from "vitest";
import { ChunkedUploadSource, isUploadSource } from "./upload-source";

const mebibyte = 1024 * 1024;
/**
 * The 600 MiB are only declared: the default reader allocates just the range asked for.
 */
const source = (readRange = async (start: number, end: number) => new ArrayBuffer(end - start)) =>
  new ChunkedUploadSource({ size: 600 * mebibyte, name: "Фильм.mp4", readRange });

test("a large file is read in pieces, never whole", async () => {
  const file = source();
  expect((await file.slice(5, 4 * mebibyte + 5).arrayBuffer()).byteLength).toBe(4 * mebibyte);
  expect((await file.slice(5, 5).arrayBuffer()).byteLength).toBe(0);
  // In order: one byte over the longest piece, a negative start, an end before the start, a
  // fraction, and one byte past the end. `slice` throws at once, before anything is read.
  for (const [start, end] of [
    [0, 4 * mebibyte + 1],
    [-1, 1],
    [2, 1],
    [0.5, 1],
    [file.size, file.size + 1],
  ] as const)
    expect(() => file.slice(start, end)).toThrow("Invalid file range");
  await expect(file.arrayBuffer()).rejects.toThrow("Whole encrypted file reads are disabled");
  // The range itself is valid, so the error comes only on reading, when 1 byte arrives instead of
  // 2.
  const torn = source(async () => new ArrayBuffer(1));
  await expect(torn.slice(0, 2).arrayBuffer()).rejects.toThrow("Cached file range missing");
});

test("a file of the page is a source as well, its description is not", () => {
  expect([source(), new File([], "a"), new Blob()].every(isUploadSource)).toBe(true);
  expect(isUploadSource({ size: 1, name: "a", type: "" })).toBe(false);
});
