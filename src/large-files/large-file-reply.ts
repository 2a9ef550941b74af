import type { ChunkedUploadSource } from "../outbox/upload-source";
import { type MediaReplyOptions, offlineMediaReply } from "../worker/offline-policy";

const pieceBytes = 256 * 1024;
/**
 * How many bytes are read at once. Each read checks whether the file may still be shown, which takes longer than the
 * reading.
 */
const readBytes = 4 * pieceBytes;

/** A stream that reads the file only as fast as its bytes are taken. */
function streamOf(source: ChunkedUploadSource, start: number, end: number): ReadableStream<Uint8Array> {
  let at = start;
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      const next = Math.min(at + readBytes, end);
      const bytes = new Uint8Array(await source.slice(at, next).arrayBuffer());
      for (let piece = 0; piece < bytes.length; piece += pieceBytes)
        controller.enqueue(bytes.subarray(piece, piece + pieceBytes));
      at = next;
      if (at === end) controller.close();
    },
  });
}

/** Answers a request for a large file, or for a part of it, from what this device has. */
export function largeFileReply(source: ChunkedUploadSource, options: MediaReplyOptions): Response {
  const { size, type, name } = source;
  return offlineMediaReply({ size, type, name, read: (start, end) => streamOf(source, start, end) }, options);
}
