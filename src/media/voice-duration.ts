import { withDeadline } from "../kit/deadline";
import { createElementWalk, type EbmlElement, ebml, readUnsigned } from "./ebml";
import { MEDIA_BYTES, MediaLimits } from "./media-policy";

/** A browser's recording does not say how long it is, so that players can neither show it nor move about in it. */

const mostElements = 10_000;
const mostIdBytes = 4;

function must(isSo: boolean): asserts isSo {
  if (!isSo) throw new RangeError("not a recording that may be changed");
}

/** The element that tells about the recording, and what it holds; an error for a file of another make. */
function findInfo(bytes: Uint8Array): { info: EbmlElement; children: EbmlElement[] } {
  const walk = createElementWalk(bytes, mostElements, mostIdBytes);
  const [header, segment] = walk(0, bytes.length);
  must(header?.id === ebml.header && header.size !== Infinity);
  must(segment?.id === ebml.segment && segment.size === Infinity);
  // what points to places in the file would point wrong after an insertion
  must(!hasIndex(bytes.subarray(segment.data)));
  let info: EbmlElement | undefined;
  for (const element of walk(segment.data, segment.end)) {
    if (element.id === ebml.cluster) break;
    must(element.size !== Infinity && !(info && element.id === ebml.info));
    if (element.id === ebml.info) info = element;
  }
  must(info !== undefined);
  return { info, children: [...walk(info.data, info.end)] };
}

/** Looks at every place: what other programs write may stand anywhere. */
function hasIndex(bytes: Uint8Array): boolean {
  let word = 0;
  for (const byte of bytes) {
    word = (word << 8) | byte;
    if (word === ebml.seekHead || word === ebml.cues) return true;
  }
  return false;
}

function readTicksPerSecond(bytes: Uint8Array, children: EbmlElement[]): number {
  must(children.every(({ id, size }) => size !== Infinity && id !== ebml.crc32 && id !== ebml.duration));
  const scale = children.find(({ id }) => id === ebml.timecodeScale);
  if (!scale) return 1000;
  const nanoseconds = readUnsigned(bytes, scale);
  must(scale.size <= 6 && nanoseconds > 0 && nanoseconds <= 1e9);
  return 1e9 / nanoseconds;
}

function makeDuration(ticks: number): Uint8Array {
  const element = new Uint8Array(11);
  element.set([0x44, 0x89, 0x88]);
  new DataView(element.buffer).setFloat64(3, ticks);
  return element;
}

/** As long as the old field, or longer where the number needs it. All ones would mean that no size is stated. */
function makeSizeField(size: number, leastLength: number): Uint8Array {
  let length = leastLength;
  while (size >= 2 ** (7 * length) - 1) length += 1;
  const field = new Uint8Array(8);
  new DataView(field.buffer).setBigUint64(0, (1n << BigInt(7 * length)) | BigInt(size));
  return field.subarray(8 - length);
}

function join(parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((size, part) => size + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

/** The same recording with its duration in it; null for a file that has to stay as it is. */
export function webmWithDuration(bytes: Uint8Array, seconds: number): Uint8Array<ArrayBuffer> | null {
  try {
    must(bytes instanceof Uint8Array && bytes.length <= MEDIA_BYTES);
    must(Number.isFinite(seconds) && seconds > 0 && seconds <= MediaLimits.recordedSeconds);
    const { info, children } = findInfo(bytes);
    const duration = makeDuration(seconds * readTicksPerSecond(bytes, children));
    const size = makeSizeField(info.size + duration.length, info.data - info.sizeAt);
    const { sizeAt, data, end } = info;
    const result = join([bytes.subarray(0, sizeAt), size, bytes.subarray(data, end), duration, bytes.subarray(end)]);
    return result.length <= MEDIA_BYTES ? result : null;
  } catch {
    return null;
  }
}

interface Measuring {
  Context?: typeof AudioContext;
  timeoutMs?: number;
}

/** Measures a recording by decoding it and writes its duration into it. What can't be measured in time stays as it is. */
export async function finalizeVoiceDuration(
  file: File,
  { Context = globalThis.AudioContext, timeoutMs = 1500 }: Measuring = {},
): Promise<File> {
  if (file.type !== "audio/webm" || file.size === 0 || file.size > MEDIA_BYTES || !Context) return file;
  let context: AudioContext | undefined;
  try {
    const measure = async () => {
      context = new Context({ sampleRate: 16_000 });
      const bytes = new Uint8Array(await file.arrayBuffer());
      // decoding takes the bytes away from whoever holds them
      const { duration } = await context.decodeAudioData(bytes.slice().buffer);
      return webmWithDuration(bytes, duration);
    };
    const bytes = await withDeadline(timeoutMs, measure, () => new Error("decoding takes too long"));
    return bytes ? new File([bytes], file.name, { type: file.type, lastModified: file.lastModified }) : file;
  } catch {
    return file;
  } finally {
    context?.close().catch(() => undefined);
  }
}
