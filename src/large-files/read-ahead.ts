import type { UploadSource } from "../outbox/upload-source";

/** Gives the bytes from `start` on, at most `step` of them, and meanwhile reads as many again for the next call. */
export function createReadAhead(source: UploadSource) {
  let ahead: { start: number; end: number; bytes: Promise<ArrayBuffer> } | null = null;

  function read(start: number, step: number) {
    const end = Math.min(start + step, source.size);
    const bytes = source.slice(start, end).arrayBuffer();
    // told to whoever asks for it
    bytes.catch(() => undefined);
    return { start, end, bytes };
  }

  return async (start: number, step: number): Promise<ArrayBuffer> => {
    const isAhead = ahead?.start === start && ahead.end === Math.min(start + step, source.size);
    const piece = ahead && isAhead ? ahead : read(start, step);
    const bytes = await piece.bytes;
    ahead = piece.end < source.size ? read(piece.end, step) : null;
    return bytes;
  };
}
