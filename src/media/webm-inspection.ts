import { createElementWalk, type EbmlElement, ebml, readNumber, readUnsigned } from "./ebml";

const mostElements = 100_000;
const lastBlockSeconds = 0.05;

/** What a WebM file says of itself; an error when its structure is broken. */
export function inspectWebm(bytes: Uint8Array): { video: boolean; seconds: number } {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const walk = createElementWalk(bytes, mostElements);
  const childrenOf = ({ data, end }: EbmlElement) => [...walk(data, end)];
  const find = (elements: EbmlElement[], id: number) => elements.find((element) => element.id === id);

  function need(elements: EbmlElement[], id: number): EbmlElement {
    const found = find(elements, id);
    if (!found) throw new RangeError(`no element ${id.toString(16)}`);
    return found;
  }

  function readInteger(element: EbmlElement): number {
    if (element.end - element.data > 8) throw new RangeError("a number of more than 8 bytes");
    return readUnsigned(bytes, element);
  }

  function readFloat({ data, end }: EbmlElement): number {
    if (end - data === 8) return view.getFloat64(data);
    if (end - data === 4) return view.getFloat32(data);
    throw new RangeError("no float");
  }

  /** When a block ends, in ticks; its own length is mostly unknown. */
  function endOfBlock({ data, end }: EbmlElement, clusterTime: number, length = 0): number {
    const track = readNumber(bytes, data);
    // the time within the cluster takes 2 bytes, the flags 1
    if (!track || track.end + 3 > end) throw new RangeError("an unfinished block");
    const time = clusterTime + view.getInt16(track.end);
    if (time < 0) throw new RangeError("a block before the start");
    return time + length;
  }

  const parts = childrenOf(need([...walk(0, bytes.length)], ebml.segment));
  const info = childrenOf(need(parts, ebml.info));
  const scaleElement = find(info, ebml.timecodeScale);
  const scale = scaleElement ? readInteger(scaleElement) : 1_000_000;
  const durationElement = find(info, ebml.duration);
  const duration = durationElement ? readFloat(durationElement) : 0;
  if (scale === 0 || !(duration >= 0)) throw new RangeError("no measure of time");

  const tracks = childrenOf(need(parts, ebml.tracks)).filter(({ id }) => id === ebml.trackEntry);
  const video = tracks.map(childrenOf).some((track) => {
    const type = find(track, ebml.trackType);
    return type !== undefined && readInteger(type) === 1;
  });

  let last = -1;
  for (const part of parts) {
    if (part.id !== ebml.cluster) continue;
    const cluster = childrenOf(part);
    const time = readInteger(need(cluster, ebml.timecode));
    for (const element of cluster) {
      if (element.id === ebml.simpleBlock) last = Math.max(last, endOfBlock(element, time));
      if (element.id !== ebml.blockGroup) continue;
      const group = childrenOf(element);
      const length = find(group, ebml.blockDuration);
      last = Math.max(last, endOfBlock(need(group, ebml.block), time, length && readInteger(length)));
    }
  }
  if (last < 0) throw new RangeError("no block");
  const secondsPerTick = scale / 1e9;
  return { video, seconds: Math.max(duration * secondsPerTick, last * secondsPerTick + lastBlockSeconds) };
}
