/**
 * Walks the nested boxes of an MP4 file to learn whether it has a video track and how long it
 * lasts. Boxes are only positions in the given bytes: `data` is where the content starts and `end`
 * is just past it. The film is opened level by level down to the sample table of each track, and a
 * required box that is absent or too short ends the inspection with an error.
 */
interface Box {
  type: string;
  data: number;
  end: number;
}

const mostBoxes = 100_000;
const mostEntries = 100_000;

/** Reads what an MP4 file says about itself. Fails for a broken file and for a fragmented one. */
export function inspectMp4(bytes: Uint8Array): { video: boolean; seconds: number } {
  // The array may be a window onto a larger buffer. With its offset, the view and the array count
  // positions alike.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // Shared by all calls of `cut`, so the limit holds for the whole inspection and not for one
  // level.
  let left = mostBoxes;

  const readType = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));

  function cut(start: number, end: number): Box[] {
    const boxes: Box[] = [];
    for (let at = start; at < end; ) {
      left -= 1;
      if (left < 0 || at + 8 > end) throw new Error("too many boxes, or an unfinished one");
      let size = view.getUint32(at);
      let data = at + 8;
      // Size 1 means that the real size follows as 64 bits, so the content starts at 16 instead of
      // 8. Size 0 means that the box reaches to the end of its parent.
      if (size === 1) {
        size = Number(view.getBigUint64(data));
        data += 8;
      } else if (size === 0) size = end - at;
      const box = { type: readType(at + 4), data, end: at + size };
      // A size of 2 to 7 fails here too. So each box takes at least 8 bytes and the loop moves on.
      if (data > box.end || box.end > end) throw new Error("a box that does not fit");
      boxes.push(box);
      at = box.end;
    }
    return boxes;
  }

  const childrenOf = ({ data, end }: Box) => cut(data, end);

  function need(boxes: Box[], type: string, leastBytes = 0): Box {
    const found = boxes.find((box) => box.type === type);
    if (!found || found.end - found.data < leastBytes) throw new Error(`no ${type}`);
    return found;
  }

  function readInteger(at: number, is64Bit = false): number {
    const value = is64Bit ? Number(view.getBigUint64(at)) : view.getUint32(at);
    if (!Number.isSafeInteger(value)) throw new Error("a number that is too large");
    return value;
  }

  /**
   * Reads a duration and its time scale. The header of the film and those of the tracks have them at the same place.
   */
  function readLength({ data, end }: Box): { seconds: number; scale: number } {
    const version = view.getUint8(data);
    // After 4 bytes of version and flags come two dates, of 8 bytes each in version 1 (4 + 16 =
    // 20) and of 4 in version 0 (4 + 8 = 12). The scale and the duration follow.
    const scaleAt = data + (version === 1 ? 20 : 12);
    const fieldEnd = scaleAt + (version === 1 ? 12 : 8);
    if (version > 1 || fieldEnd > end) throw new Error("a header of another kind");
    const scale = view.getUint32(scaleAt);
    if (scale === 0) throw new Error("no measure of time");
    return { seconds: readInteger(scaleAt + 4, version === 1) / scale, scale };
  }

  /** The duration of all samples, in ticks. */
  function sumSamples({ data, end }: Box): number {
    const count = view.getUint32(data + 4);
    // Two entries need exactly 8 + 16 = 24 bytes. Each holds a number of samples and the ticks
    // that one of them lasts.
    if (count > mostEntries || end - data !== 8 + 8 * count) throw new Error("a table of another size");
    let ticks = 0;
    for (let at = data + 8; at < end; at += 8) ticks += view.getUint32(at) * view.getUint32(at + 4);
    if (!Number.isSafeInteger(ticks)) throw new Error("a number that is too large");
    return ticks;
  }

  const file = cut(0, bytes.length);
  const count = (boxes: Box[], type: string) => boxes.filter((box) => box.type === type).length;
  if (count(file, "moof") > 0 || count(file, "moov") !== 1 || count(file, "mdat") === 0)
    throw new Error("no whole film");
  const film = childrenOf(need(file, "moov"));
  if (count(film, "mvex") > 0) throw new Error("a film in fragments");

  const seconds = film.filter(({ type }) => type === "mvhd").map((header) => readLength(header).seconds);
  let video = false;
  for (const track of film) {
    if (track.type !== "trak") continue;
    const media = childrenOf(need(childrenOf(track), "mdia"));
    video ||= readType(need(media, "hdlr", 12).data + 8) === "vide";
    const length = readLength(need(media, "mdhd"));
    const samples = childrenOf(need(childrenOf(need(media, "minf")), "stbl"));
    // Ticks count in the track's own scale: 480,000 at 48,000 a second are 10 seconds.
    seconds.push(length.seconds, sumSamples(need(samples, "stts", 8)) / length.scale);
  }
  // The longest claim wins, so a header that says 5 seconds can't hide samples that last 10.
  return { video, seconds: Math.max(...seconds) };
}
