/** The ids of elements in WebM files. */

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

/**
 * Goes through the elements of a file one by one, and holds the header of the current one. It is reused for all
 * elements: a film has tens of thousands, and an object for each would take longer than reading it.
 */
export class ElementCursor {
  /** The id as it stands in the file, including its length marker. */
  id = 0;
  start = 0;
  /** The offset of the size field. */
  sizeAt = 0;
  data = 0;
  /** The file doesn't state the size: the element extends to the end of its parent. */
  isOpenEnded = false;
  end: number;

  constructor(
    readonly bytes: Uint8Array,
    /** How many elements may still be read, including nested ones. */
    readonly budget: { left: number },
    start = 0,
    readonly limit = bytes.length,
  ) {
    this.end = start;
  }

  /** Reads the element at this offset. Answers false when the file ends before its content begins. */
  read(start: number): boolean {
    const { bytes } = this;
    // the number of leading zero bits says how many bytes follow the first one
    let first = bytes[start] ?? 1;
    if (first === 0) throw new Error("an id of more than 8 bytes");
    let length = Math.clz32(first) - 23;
    let id = first;
    for (let at = start + 1; at < start + length; at += 1) id = id * 256 + (bytes[at] as number);

    const sizeAt = start + length;
    first = bytes[sizeAt] ?? 1;
    if (first === 0) throw new Error("a size of more than 8 bytes");
    length = Math.clz32(first) - 23;
    const data = sizeAt + length;
    const ones = 0xff >> length;
    let size = first & ones;
    let isOpenEnded = size === ones;
    for (let at = sizeAt + 1; at < data; at += 1) {
      const byte = bytes[at] as number;
      size = size * 256 + byte;
      if (byte !== 0xff) isOpenEnded = false;
    }

    this.id = id;
    this.start = start;
    this.sizeAt = sizeAt;
    this.data = data;
    this.isOpenEnded = isOpenEnded;
    this.end = isOpenEnded ? this.limit : data + size;
    return data <= bytes.length;
  }

  /** Goes to the next element; answers false at the end, and fails for a broken element. */
  next(): boolean {
    if (this.end >= this.limit) return false;
    this.budget.left -= 1;
    if (this.budget.left < 0) throw new Error("too many elements");
    if (!this.read(this.end) || this.data > this.limit || this.end > this.limit)
      throw new Error("an element that is longer than what holds it");
    return true;
  }

  /** Returns a cursor for the elements inside this one. */
  enter(): ElementCursor {
    return new ElementCursor(this.bytes, this.budget, this.data, this.end);
  }

  readInteger(): number {
    if (this.end - this.data > 8) throw new Error("a number of more than 8 bytes");
    return this.bytes.subarray(this.data, this.end).reduce((value, byte) => value * 256 + byte, 0);
  }
}
