import { unheard } from "../kit/faults";
import { bytesDigest } from "../kit/text-digest";
import type { UploadSource } from "../outbox/upload-source";

/** A part of a file that is ready to be sent. */
export interface FilePiece {
  start: number;
  end: number;
  body: Blob;
  sha256: string;
}

/**
 * Gives the piece from `start` on, at most `step` bytes, and meanwhile prepares the one after it: the line shall not wait
 * for the device.
 */
export function createReadAhead(source: UploadSource) {
  let ahead: { start: number; end: number; piece: Promise<FilePiece> } | null = null;

  async function prepare(start: number, end: number): Promise<FilePiece> {
    const bytes = await source.slice(start, end).arrayBuffer();
    // a blob lies with the browser's own process already, which sends it; bytes would first have to go there
    return { start, end, body: new Blob([bytes]), sha256: await bytesDigest(bytes) };
  }

  function begin(start: number, step: number) {
    const end = Math.min(start + step, source.size);
    const piece = prepare(start, end);
    // told to whoever asks for it
    piece.catch(unheard);
    return { start, end, piece };
  }

  return async (start: number, step: number): Promise<FilePiece> => {
    const isAhead = ahead?.start === start && ahead.end === Math.min(start + step, source.size);
    const now = ahead && isAhead ? ahead : begin(start, step);
    const piece = await now.piece;
    ahead = piece.end < source.size ? begin(piece.end, step) : null;
    return piece;
  };
}
