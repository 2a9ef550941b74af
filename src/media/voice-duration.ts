import { withDeadline } from "../kit/deadline";
import { orElse, reportFault, unheard } from "../kit/faults";
import { ElementCursor, ebml } from "./ebml";
import { MEDIA_BYTES, MediaLimits } from "./media-policy";
import { wakeSound } from "./wake-sound";

/** Writes the duration into a browser's recording. Without it players can neither show the duration nor seek. */

const mostElements = 10_000;
const mostIdBytes = 4;

function must(isSo: boolean): asserts isSo {
  if (!isSo) throw new Error("not a recording that may be changed");
}

/** Like `next`, but accepts elements of unknown size, as browsers write them. */
function next(elements: ElementCursor): boolean {
  const isThere = elements.next();
  must(elements.sizeAt - elements.start <= mostIdBytes);
  return isThere;
}

interface Info {
  sizeAt: number;
  data: number;
  end: number;
  ticksPerSecond: number;
}

/** Finds the element with the facts about the recording; fails for files of other programs. */
function findInfo(bytes: Uint8Array): Info {
  const file = new ElementCursor(bytes, { left: mostElements });
  must(next(file) && file.id === ebml.header && !file.isOpenEnded);
  must(next(file) && file.id === ebml.segment && file.isOpenEnded);
  // an insertion would shift everything that such an element points to
  const content = bytes.subarray(file.data);
  must(!holds(content, ebml.seekHead) && !holds(content, ebml.cues));
  const segment = file.enter();
  let info: Info | undefined;
  while (next(segment) && segment.id !== ebml.cluster) {
    must(!segment.isOpenEnded);
    if (segment.id !== ebml.info) continue;
    must(!info);
    const { sizeAt, data, end } = segment;
    info = { sizeAt, data, end, ticksPerSecond: readTicksPerSecond(segment.enter()) };
  }
  must(info !== undefined);
  return info;
}

function readTicksPerSecond(info: ElementCursor): number {
  let nanoseconds = 1_000_000;
  while (next(info)) {
    must(!info.isOpenEnded && info.id !== ebml.crc32 && info.id !== ebml.duration);
    if (info.id !== ebml.timecodeScale) continue;
    must(info.end - info.data <= 6);
    nanoseconds = info.readInteger();
    must(nanoseconds > 0 && nanoseconds <= 1e9);
  }
  return 1e9 / nanoseconds;
}

/** Searches the whole file, because other programs may write the element anywhere. */
function holds(bytes: Uint8Array, id: number): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const first = id >>> 24;
  for (let at = bytes.indexOf(first); at >= 0 && at + 4 <= bytes.length; at = bytes.indexOf(first, at + 1))
    if (view.getUint32(at) === id) return true;
  return false;
}

function makeDuration(ticks: number): Uint8Array {
  const element = new Uint8Array(11);
  element.set([0x44, 0x89, 0x88]);
  new DataView(element.buffer).setFloat64(3, ticks);
  return element;
}

/** Keeps the length of the old field, unless the number needs more. A field of all ones would mean "unknown size". */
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

/** Returns the recording with its duration; null when the file has to stay as it is. */
export function webmWithDuration(bytes: Uint8Array, seconds: number): Uint8Array<ArrayBuffer> | null {
  try {
    must(bytes instanceof Uint8Array && bytes.length <= MEDIA_BYTES);
    must(Number.isFinite(seconds) && seconds > 0 && seconds <= MediaLimits.recordedSeconds);
    const { sizeAt, data, end, ticksPerSecond } = findInfo(bytes);
    const duration = makeDuration(seconds * ticksPerSecond);
    const size = makeSizeField(end - data + duration.length, data - sizeAt);
    const result = join([bytes.subarray(0, sizeAt), size, bytes.subarray(data, end), duration, bytes.subarray(end)]);
    return result.length <= MEDIA_BYTES ? result : null;
  } catch (error) {
    reportFault(error);
    return null;
  }
}

interface Measuring {
  Context?: typeof AudioContext;
  timeoutMs?: number;
  /** How long the recorder has run. */
  seconds?: number;
}

/**
 * Writes the duration into a recording. Decoding it gives the exact one; on a device that is too slow for that, the time
 * of the recorder serves. Without either, the recording stays as it is.
 */
export async function finalizeVoiceDuration(
  file: File,
  { Context = globalThis.AudioContext, timeoutMs = 1500, seconds = 0 }: Measuring = {},
): Promise<File> {
  if (file.type !== "audio/webm" || file.size === 0 || file.size > MEDIA_BYTES || !Context) return file;
  let context: AudioContext | undefined;
  try {
    const recorded = new Uint8Array(await file.arrayBuffer());
    const measure = async () => {
      await wakeSound();
      context = new Context({ sampleRate: 16_000 });
      // decoding detaches the buffer, so it gets a copy
      return (await context.decodeAudioData(recorded.slice().buffer)).duration;
    };
    const late = () => new Error("decoding takes too long");
    const bytes = webmWithDuration(recorded, await withDeadline(timeoutMs, measure, late).catch(orElse(seconds)));
    return bytes ? new File([bytes], file.name, { type: file.type, lastModified: file.lastModified }) : file;
  } catch (error) {
    reportFault(error);
    return file;
  } finally {
    context?.close().catch(unheard);
  }
}
