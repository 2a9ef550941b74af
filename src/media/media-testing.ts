import { ebml } from "./ebml";

/** Files for the tests of this folder: real ones, and unusual ones that are built piece by piece. */

/** A file of `tests/media` with the type that a browser would give it. */
export async function mediaFile(name: string, type = "", alias = name): Promise<File> {
  const reply = await fetch(new URL(`../../tests/media/${name}`, import.meta.url));
  if (!reply.ok) throw new Error(`no ${name}`);
  return new File([await reply.arrayBuffer()], alias, { type });
}

type Piece = string | number[] | Uint8Array;

export const join = (...pieces: Piece[]): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(
    pieces.flatMap((piece) => (typeof piece === "string" ? [...new TextEncoder().encode(piece)] : [...piece])),
  );

/** A number as bytes, the highest first. */
export const integer = (value: number, length = 4): number[] =>
  Array.from({ length }, (_, index) => Math.floor(value / 256 ** (length - 1 - index)) % 256);

export function box(type: string, ...content: Piece[]): Uint8Array {
  const data = join(...content);
  return join(integer(data.length + 8), type, data);
}

const header = (type: string, seconds: number) => box(type, integer(0, 12), integer(1000), integer(seconds * 1000));

interface Film {
  /** The duration in the header of the film. */
  seconds: number;
  /** The sum of the sample durations, when it differs. */
  sampleSeconds?: number;
  kind?: string;
}

export const moov = ({ seconds, sampleSeconds = seconds, kind = "vide" }: Film): Uint8Array =>
  box(
    "moov",
    header("mvhd", seconds),
    box(
      "trak",
      box(
        "mdia",
        header("mdhd", seconds),
        box("hdlr", integer(0, 8), kind),
        box("minf", box("stbl", box("stts", integer(0), integer(1), integer(sampleSeconds * 100), integer(10)))),
      ),
    ),
  );

export const ftyp = box("ftyp", "isom", integer(0));
export const mdat = box("mdat", "pictures");

export const mp4 = (film: Film): Uint8Array<ArrayBuffer> => join(ftyp, moov(film), mdat);

const idBytes = (id: number) => integer(id, Math.ceil(Math.log2(id + 1) / 8));

export function element(id: number, ...content: Piece[]): Uint8Array {
  const data = join(...content);
  return join(idBytes(id), data.length < 127 ? [0x80 | data.length] : integer(0x4000 + data.length, 2), data);
}

/** An element of unknown size, as recorders write it. */
export const openElement = (id: number, ...content: Piece[]): Uint8Array =>
  join(idBytes(id), [0x01], Array<number>(7).fill(0xff), ...content);

export const float = (value: number): Uint8Array => {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setFloat64(0, value);
  return bytes;
};

export const webmHeader = element(ebml.header, element(0x4282, "webm"));
export const tracks = (type: number) => element(ebml.tracks, element(ebml.trackEntry, element(ebml.trackType, [type])));
export const timecode = (ticks: number) => element(ebml.timecode, integer(ticks));
/** An empty block of track 1; its time counts from the beginning of the cluster. */
export const block = (ticks: number, id = ebml.simpleBlock) => element(id, [0x81], integer(ticks & 0xffff, 2), [0x80]);

/**
 * Records with the browser's own recorder. It records in slices, because the browser writes the duration into a
 * recording that comes in one piece.
 */
async function record(ms: number, sliceMs: number, wanted: MediaStreamConstraints, mimeType: string): Promise<Blob> {
  const stream = await navigator.mediaDevices.getUserMedia(wanted);
  const recorder = new MediaRecorder(stream, { mimeType });
  const slices: Blob[] = [];
  recorder.ondataavailable = ({ data }) => slices.push(data);
  const stopped = new Promise((resolve) => {
    recorder.onstop = resolve;
  });
  recorder.start(sliceMs);
  await new Promise((resolve) => setTimeout(resolve, ms));
  recorder.stop();
  await stopped;
  for (const track of stream.getTracks()) track.stop();
  return new Blob(slices);
}

export async function recordVoice(ms: number, sliceMs = 10_000): Promise<File> {
  const data = await record(ms, sliceMs, { audio: true }, "audio/webm;codecs=opus");
  return new File([data], "Голосовое сообщение.webm", { type: "audio/webm", lastModified: 5 });
}

export async function recordVideo(ms: number): Promise<File> {
  const data = await record(ms, 1000, { audio: true, video: true }, "video/webm;codecs=vp8,opus");
  return new File([data], "video.webm", { type: "video/webm;codecs=vp8,opus" });
}

/** The duration that a player knows before it has played anything. */
export async function durationOf(file: Blob): Promise<number> {
  const player = new Audio(URL.createObjectURL(file));
  await new Promise((resolve, reject) => {
    player.onloadedmetadata = resolve;
    player.onerror = () => reject(new Error(player.error?.message));
  });
  return player.duration;
}
