/** The elements that WebM files consist of. */

export const ebml = {
  header: 0x1a45dfa3,
  segment: 0x18538067,
  seekHead: 0x114d9b74,
  cues: 0x1c53bb6b,
  info: 0x1549a966,
  timecodeScale: 0x2ad7b1,
  duration: 0x4489,
  crc32: 0xbf,
  tracks: 0x1654ae6b,
  trackEntry: 0xae,
  trackType: 0x83,
  cluster: 0x1f43b675,
  timecode: 0xe7,
  simpleBlock: 0xa3,
  blockGroup: 0xa0,
  block: 0xa1,
  blockDuration: 0x9b,
};

export interface ElementHead {
  /** Its raw bytes as a number, with the marker of their length. */
  id: number;
  start: number;
  /** Where the field with the size begins. */
  sizeAt: number;
  data: number;
  /** Infinity where the file does not state it: the element then runs to the end of what holds it. */
  size: number;
}

export interface EbmlElement extends ElementHead {
  end: number;
}

/**
 * The zero bits that the first byte begins with tell how many bytes follow it, and the one bit after them is a marker.
 * Null when the file ends before the last byte.
 */
export function readNumber(bytes: Uint8Array, at: number, keepsMarker = false): { value: number; end: number } | null {
  const first = bytes[at];
  if (first === undefined) return null;
  if (first === 0) throw new RangeError("a number of more than 8 bytes");
  const length = Math.clz32(first) - 23;
  const end = at + length;
  if (end > bytes.length) return null;
  const ones = 0xff >> length;
  let value = keepsMarker ? first : first & ones;
  let isAllOnes = (first & ones) === ones;
  for (const byte of bytes.subarray(at + 1, end)) {
    value = value * 256 + byte;
    isAllOnes &&= byte === 0xff;
  }
  return { value: isAllOnes && !keepsMarker ? Infinity : value, end };
}

/** Null when the file ends before the content begins. */
export function readHead(bytes: Uint8Array, start: number): ElementHead | null {
  const id = readNumber(bytes, start, true);
  const size = id && readNumber(bytes, id.end);
  return id && size && { id: id.value, start, sizeAt: id.end, data: size.end, size: size.value };
}

/** Cuts ranges of a file into elements, no more than `most` of them in all. Whatever is wrong with one is an error. */
export function createElementWalk(bytes: Uint8Array, most: number, mostIdBytes = 8) {
  let left = most;
  return function* walk(start: number, end: number): Generator<EbmlElement> {
    for (let at = start; at < end; ) {
      left -= 1;
      if (left < 0) throw new RangeError("too many elements");
      const head = readHead(bytes, at);
      if (!head || head.sizeAt - at > mostIdBytes) throw new RangeError("an unfinished element, or none");
      at = head.size === Infinity ? end : head.data + head.size;
      if (at > end || head.data > end) throw new RangeError("an element longer than what holds it");
      yield { ...head, end: at };
    }
  };
}

export const readUnsigned = (bytes: Uint8Array, { data, end }: EbmlElement): number =>
  bytes.subarray(data, end).reduce((value, byte) => value * 256 + byte, 0);
