import { reportFault, unheard } from "../kit/faults";
/**
 * Reads ZIP packages from strangers. The directory of a package is trusted only for finding entries: the real size
 * of an entry shows while it is being unpacked, so the reader decides when to stop.
 */

export interface ZipEntry {
  path: string;
  /** The unpacked size according to the package. */
  size: number;
  /** The unpacked bytes; fails when the package is damaged. */
  open(): Promise<ReadableStream<Uint8Array<ArrayBuffer>>>;
}

const marks = { entry: 0x04034b50, directory: 0x02014b50, end: 0x06054b50 };
const lengths = { entry: 30, directory: 46, end: 22 };
const longestComment = 0xffff;

const decoder = new TextDecoder();
const viewOf = async (part: Blob) => new DataView(await part.arrayBuffer());

const damaged = () => new Error("Файл повреждён или защищён паролем. Откройте оригинал на устройстве.");

/** Finds the directory through the end record, which only a comment may follow. */
async function findDirectory(file: Blob): Promise<DataView> {
  const tailStart = Math.max(0, file.size - lengths.end - longestComment);
  const tail = await viewOf(file.slice(tailStart));
  for (let at = tail.byteLength - lengths.end; at >= 0; at--) {
    if (tail.getUint32(at, true) !== marks.end) continue;
    const [size, start] = [tail.getUint32(at + 12, true), tail.getUint32(at + 16, true)];
    if (start + size > tailStart + at) throw damaged();
    return viewOf(file.slice(start, start + size));
  }
  throw damaged();
}

export async function readZip(file: Blob): Promise<ZipEntry[]> {
  const directory = await findDirectory(file);
  const entries: ZipEntry[] = [];
  for (let at = 0; at < directory.byteLength; ) {
    if (at + lengths.directory > directory.byteLength || directory.getUint32(at, true) !== marks.directory)
      throw damaged();
    const short = (offset: number) => directory.getUint16(at + offset, true);
    const long = (offset: number) => directory.getUint32(at + offset, true);
    const isLocked = (short(8) & 1) === 1;
    const [method, packedSize, size, start] = [short(10), long(20), long(24), long(42)];
    const [nameLength, extraLength, commentLength] = [short(28), short(30), short(32)];
    const nameStart = at + lengths.directory;
    if (nameStart + nameLength > directory.byteLength) throw damaged();
    entries.push({
      path: decoder.decode(new Uint8Array(directory.buffer, nameStart, nameLength)),
      size,
      async open() {
        // the entry has a header of its own, which may be longer than the directory says
        const head = await viewOf(file.slice(start, start + lengths.entry));
        const isSound = head.byteLength === lengths.entry && head.getUint32(0, true) === marks.entry;
        if (isLocked || !isSound || (method !== 0 && method !== 8)) throw damaged();
        const dataStart = start + lengths.entry + head.getUint16(26, true) + head.getUint16(28, true);
        const packed = file.slice(dataStart, dataStart + packedSize).stream();
        return method === 0 ? packed : packed.pipeThrough(new DecompressionStream("deflate-raw"));
      },
    });
    at = nameStart + nameLength + extraLength + commentLength;
  }
  return entries;
}

/** Reads an entry as UTF-8 text. Null when it is longer than `most` bytes: the rest isn't unpacked. */
export async function readZipText(entry: ZipEntry, most: number): Promise<string | null> {
  const reader = (await entry.open()).getReader();
  const text = new TextDecoder();
  let [length, read] = [0, ""];
  try {
    for (let part = await reader.read(); part.value; part = await reader.read()) {
      length += part.value.length;
      if (length > most) return null;
      read += text.decode(part.value, { stream: true });
    }
    return read + text.decode();
  } catch (error) {
    reportFault(error);
    throw damaged();
  } finally {
    reader.cancel().catch(unheard);
  }
}
