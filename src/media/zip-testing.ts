/** Packs files as a hostile program would: the directory may lie. */

export interface PackedFile {
  path: string;
  content: Uint8Array<ArrayBuffer> | string;
  /** The unpacked size that the package claims. */
  saidSize?: number;
  isStored?: boolean;
}

const encoder = new TextEncoder();

async function deflate(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array<ArrayBuffer>> {
  const packed = new Blob([bytes]).stream().pipeThrough(new CompressionStream("deflate-raw"));
  return new Uint8Array(await new Response(packed).arrayBuffer());
}

/** Numbers of two or four bytes, the lowest byte first. */
const fields = (...numbers: [bytes: 2 | 4, value: number][]) =>
  Uint8Array.from(
    numbers.flatMap(([bytes, value]) => Array.from({ length: bytes }, (_, at) => (value >>> (8 * at)) & 255)),
  );

export async function zip(files: PackedFile[], name = "a.zip"): Promise<File> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const directory: Uint8Array<ArrayBuffer>[] = [];
  let at = 0;
  for (const { path, content, saidSize, isStored = false } of files) {
    const bytes = typeof content === "string" ? encoder.encode(content) : content;
    // Stored content goes in unchanged, so its packed and real lengths are equal.
    const data = isStored ? bytes : await deflate(bytes);
    const label = encoder.encode(path);
    // These 26 bytes occur in both the entry header and the directory record. The checksum is left
    // at zero, which `readZip` doesn't compare, and only the unpacked size can be made to lie.
    const common = fields(
      [2, 20],
      [2, 0x0800],
      [2, isStored ? 0 : 8],
      [4, 0],
      [4, 0],
      [4, data.length],
      [4, saidSize ?? bytes.length],
      [2, label.length],
      [2, 0],
    );
    // Must run before `at` moves on, because the record ends with the offset at which its own
    // entry starts.
    directory.push(fields([4, 0x02014b50], [2, 20]), common, fields([2, 0], [2, 0], [2, 0], [4, 0], [4, at]), label);
    parts.push(fields([4, 0x04034b50]), common, label, data);
    // The header takes 4 + 26 = 30 bytes. A stored file "a" containing "hi" takes 30 + 1 + 2 = 33,
    // so the next entry starts at 33.
    at += 30 + label.length + data.length;
  }
  const size = directory.reduce((sum, { length }) => sum + length, 0);
  // After the loop `at` is the length of all entries, which is where the directory begins.
  const end = fields([4, 0x06054b50], [4, 0], [2, files.length], [2, files.length], [4, size], [4, at], [2, 0]);
  return new File([...parts, ...directory, end], name);
}
