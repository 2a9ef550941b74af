import { closeSync, openSync, readSync } from "node:fs";
import type { Service } from "../service";
import { pathOf } from "./files";

/** The size of a photo, so that pages keep its place before it is there. Only the head of the file is read. */

type Size = readonly [width: number, height: number];
type Read = (at: number, length: number) => Buffer;

const mostSegments = 100;
const mostKnown = 10_000;

/** Whether the camera was held so that browsers turn the photo by 90°. */
function isTurned(exif: Buffer): boolean {
  if (exif.toString("latin1", 0, 6) !== "Exif\0\0") return false;
  const tiff = exif.subarray(6);
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const list = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
  for (let index = 0; index < short(list); index += 1) {
    const entry = list + 2 + 12 * index;
    if (short(entry) === 0x0112) return short(entry + 8) >= 5;
  }
  return false;
}

function jpegSize(read: Read): Size | null {
  let turned = false;
  let at = 2;
  for (let count = 0; count < mostSegments; count += 1) {
    const head = read(at, 9);
    const kind = head.readUInt8(1);
    const length = head.readUInt16BE(2);
    if (kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)) {
      const [height, width] = [head.readUInt16BE(5), head.readUInt16BE(7)];
      return turned ? [height, width] : [width, height];
    }
    if (kind === 0xe1) turned ||= isTurned(read(at + 4, length - 2));
    at += 2 + length;
  }
  return null;
}

function webpSize(head: Buffer): Size {
  const kind = head.toString("latin1", 12, 16);
  if (kind === "VP8X") return [head.readUIntLE(24, 3) + 1, head.readUIntLE(27, 3) + 1];
  if (kind === "VP8 ") return [head.readUInt16LE(26) & 0x3fff, head.readUInt16LE(28) & 0x3fff];
  const bits = head.readUInt32LE(21);
  return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1];
}

const readers: Record<string, (read: Read) => Size | null> = {
  "image/jpeg": jpegSize,
  "image/png": (read) => [read(16, 4).readUInt32BE(), read(20, 4).readUInt32BE()],
  "image/gif": (read) => [read(6, 2).readUInt16LE(), read(8, 2).readUInt16LE()],
  "image/webp": (read) => webpSize(read(0, 30)),
};

/** Null for anything but a photo that browsers show. */
function readSize(path: string, mime: string): Size | null {
  const reader = readers[mime];
  if (!reader) return null;
  let file: number | undefined;
  try {
    const open = openSync(path, "r");
    file = open;
    const size = reader((at, length) => {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(open, bytes, 0, length, at));
    });
    return size && size[0] > 0 && size[1] > 0 ? size : null;
  } catch {
    // damaged or gone: the page finds out when it shows the photo
    return null;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** Adds the size to records with a photo. Files never change, so each is read once. */
export function createPhotoSizes(service: Service) {
  const known = new Map<string, Size | null>();
  return <Row extends { media: string | null; media_mime: string | null }>(row: Row) => {
    const { media, media_mime: mime } = row;
    if (!media || !mime?.startsWith("image/")) return row;
    if (known.size > mostKnown) known.clear();
    if (!known.has(media)) known.set(media, readSize(pathOf(service, media), mime));
    const size = known.get(media);
    return size ? { ...row, media_width: size[0], media_height: size[1] } : row;
  };
}
