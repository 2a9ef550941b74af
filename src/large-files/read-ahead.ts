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
 * Reads the piece that begins at `start`, of at most `step` bytes, and then prepares the next one, so that the upload
 * doesn't wait for the device.
 */
export function createReadAhead(source: UploadSource) {
  let ahead: { start: number; end: number; piece: Promise<FilePiece> } | null = null;

  async function prepare(start: number, end: number): Promise<FilePiece> {
    const bytes = await source.slice(start, end).arrayBuffer();
    // the browser's process, which sends the piece, has the bytes of a Blob already
    return { start, end, body: new Blob([bytes]), sha256: await bytesDigest(bytes) };
  }

  function begin(start: number, step: number) {
    const end = Math.min(start + step, source.size);
    const piece = prepare(start, end);
    // a failure is told when the piece is asked for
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
