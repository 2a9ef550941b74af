/*
 * Feeds a slowly arriving body to the media copy under faked timers, to show that the time limit
 * starts again with the bytes that come in.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readMediaCacheBlob } from "./media-copy";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A photo that arrives in four pieces, with so many seconds between them. */
const photoInPieces = (seconds: number) =>
  new Response(
    new ReadableStream({
      async start(stream) {
        for (const piece of ["f", "i", "l", "m"]) {
          await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
          stream.enqueue(new TextEncoder().encode(piece));
        }
        stream.close();
      },
    }),
  );

test("the copy of a file waits for a slow line, and not for a silent one", async () => {
  const slow = readMediaCacheBlob(photoInPieces(15));
  // Four pieces at 15 seconds take 60, three times the default limit of 20, but no gap reaches it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await (await slow)?.text()).toBe("film");
  // The expectation is attached before time moves, so the rejection at 20 seconds finds a handler.
  const silent = expect(readMediaCacheBlob(photoInPieces(25))).rejects.toThrow("не завершилась вовремя");
  await vi.advanceTimersByTimeAsync(25_000);
  await silent;
});
