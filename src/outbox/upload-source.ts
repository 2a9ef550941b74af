import { largestPiece } from "../model/largest-files";

/** A file that can be read piece by piece: one of the page, or one that only the device store has. */

export interface UploadSourceFile {
  size: number;
  name: string;
  type?: string;
  /** Reads exactly the bytes from `start` up to, not including, `end`. */
  readRange: (start: number, end: number) => Promise<ArrayBuffer>;
}

/** A large file that is never whole in memory. */
export class ChunkedUploadSource {
  readonly size: number;
  readonly name: string;
  readonly type: string;
  readonly readRange: UploadSourceFile["readRange"];

  constructor({ size, name, type = "application/octet-stream", readRange }: UploadSourceFile) {
    if (!Number.isSafeInteger(size) || size < 1 || !name || typeof readRange !== "function")
      throw new Error("Invalid encrypted file descriptor");
    this.size = size;
    this.name = name;
    this.type = type;
    this.readRange = readRange;
    Object.freeze(this);
  }

  /** A part of the file, no longer than a piece of an upload. */
  slice(start: number, end: number): Pick<Blob, "arrayBuffer"> {
    const isRange = Number.isSafeInteger(start) && Number.isSafeInteger(end) && 0 <= start && start <= end;
    if (!isRange || end > this.size || end - start > largestPiece) throw new Error("Invalid file range");
    return {
      arrayBuffer: async () => {
        const bytes = await this.readRange(start, end);
        if (!(bytes instanceof ArrayBuffer) || bytes.byteLength !== end - start)
          throw new Error("Cached file range missing");
        return bytes;
      },
    };
  }

  async arrayBuffer(): Promise<never> {
    throw new Error("Whole encrypted file reads are disabled");
  }
}

export type UploadSource = Blob | ChunkedUploadSource;

export const isUploadSource = (value: unknown): value is UploadSource =>
  value instanceof Blob || value instanceof ChunkedUploadSource;
