/*
 * Walks through the elements of a WebM file to find out whether it has a picture and how long it
 * lasts. One pass over the segment remembers its first info and tracks and finds the latest end
 * among the clusters, in ticks. The info then gives the scale that turns ticks into seconds, and
 * the longer of the stated and the found length counts.
 */
import { ElementCursor, ebml } from "./ebml";

const mostElements = 100_000;
/**
 * Added after the last block, because a simple block tells when it begins but not how long it
 * lasts.
 */
const lastBlockSeconds = 0.05;

/** Reads what a WebM file says about itself. Fails when its structure is broken. */
export function inspectWebm(bytes: Uint8Array): { video: boolean; seconds: number } {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

  function readFloat({ data, end }: ElementCursor): number {
    if (end - data === 8) return view.getFloat64(data);
    if (end - data === 4) return view.getFloat32(data);
    throw new Error("no float");
  }

  function readInfo(info: ElementCursor): { scale: number; duration: number } {
    // Holds when the file names no scale: a tick is 1,000,000 nanoseconds, one millisecond.
    let scale = 1_000_000;
    let duration = 0;
    while (info.next()) {
      if (info.id === ebml.timecodeScale) scale = info.readInteger();
      else if (info.id === ebml.duration) duration = readFloat(info);
    }
    // Written with `!` so that NaN is refused, too.
    if (scale === 0 || !(duration >= 0)) throw new Error("no measure of time");
    return { scale, duration };
  }

  function hasVideo(tracks: ElementCursor): boolean {
    let found = false;
    while (tracks.next()) {
      if (tracks.id !== ebml.trackEntry) continue;
      const track = tracks.enter();
      while (track.next()) if (track.id === ebml.trackType && track.readInteger() === 1) found = true;
    }
    return found;
  }

  /** The start of a block, relative to its cluster. */
  function readTime({ data, end }: ElementCursor): number {
    // the time follows the track number, whose length varies
    const timeAt = data + Math.clz32(bytes[data] ?? 0) - 23;
    // A first byte of 0x81 has 24 leading zeros in 32 bits, so the time is at `data + 1`; 0x40 has
    // 25, so it is at `data + 2`. Two bytes of time and one of flags must fit.
    if (bytes[data] === 0 || timeAt + 3 > end) throw new Error("an unfinished block");
    return view.getInt16(timeAt);
  }

  function readGroup(group: ElementCursor): { time: number; length: number } {
    let time: number | undefined;
    let length = 0;
    while (group.next()) {
      if (group.id === ebml.block) time ??= readTime(group);
      else if (group.id === ebml.blockDuration) length = group.readInteger();
    }
    if (time === undefined) throw new Error("a group without a block");
    return { time, length };
  }

  /** When the last block of a cluster ends; -Infinity for an empty cluster. */
  function endOf(cluster: ElementCursor): number {
    let start: number | undefined;
    let first = 0;
    let last = -Infinity;
    while (cluster.next()) {
      if (cluster.id === ebml.simpleBlock) {
        const time = readTime(cluster);
        first = Math.min(first, time);
        last = Math.max(last, time);
      } else if (cluster.id === ebml.blockGroup) {
        const { time, length } = readGroup(cluster.enter());
        first = Math.min(first, time);
        last = Math.max(last, time + length);
      } else if (cluster.id === ebml.timecode) start ??= cluster.readInteger();
    }
    // With a cluster at 10, a block at -20 would begin before the file does.
    if (start === undefined || start + first < 0) throw new Error("a cluster without a time");
    return start + last;
  }

  const file = new ElementCursor(bytes, { left: mostElements });
  let segment: ElementCursor | undefined;
  while (file.next()) if (file.id === ebml.segment) segment ??= file.enter();
  let info: ElementCursor | undefined;
  let tracks: ElementCursor | undefined;
  let last = -Infinity;
  while (segment?.next()) {
    if (segment.id === ebml.info) info ??= segment.enter();
    else if (segment.id === ebml.tracks) tracks ??= segment.enter();
    else if (segment.id === ebml.cluster) last = Math.max(last, endOf(segment.enter()));
  }
  if (!info || !tracks || last < 0) throw new Error("no film and no sound");
  const { scale, duration } = readInfo(info);
  const secondsPerTick = scale / 1e9;
  // Without a stated duration the blocks decide: at the usual scale, 1340 ticks give 1.34 + 0.05 =
  // 1.39 seconds.
  const seconds = Math.max(duration * secondsPerTick, last * secondsPerTick + lastBlockSeconds);
  return { video: hasVideo(tracks), seconds };
}
