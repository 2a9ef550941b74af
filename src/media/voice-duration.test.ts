/*
 * Assembles small WebM files element by element and checks that `webmWithDuration` either adds one
 * duration element and leaves the other content alone, or refuses with null. The last two tests
 * run `finalizeVoiceDuration` on recorded sound, once with real decoding and once with a decoder
 * that never answers. There, a refusal shows as the very same `File` object coming back, hence
 * `toBe`.
 */
import { expect, test } from "vitest";
import { ebml } from "./ebml";
import {
  block,
  durationOf,
  element,
  float,
  integer,
  join,
  mediaFile,
  openElement,
  recordVoice,
  timecode,
  tracks,
  webmHeader,
} from "./media-testing";
import { finalizeVoiceDuration, webmWithDuration } from "./voice-duration";

const title = (length: number) => element(0x7ba9, new Uint8Array(length).fill(0x61));
/**
 * The search for the description stops at the first cluster, so the blocks are never parsed, only
 * copied.
 */
const rest = join(tracks(2), openElement(ebml.cluster, timecode(0), block(0), block(60)));
const recording = (info: Uint8Array, end: Uint8Array = rest) => join(webmHeader, openElement(ebml.segment, info, end));

/** The file with the duration as its last element, and a size field that is no longer than necessary. */
const expected = (content: Uint8Array, ticks: number) =>
  recording(element(ebml.info, content, element(ebml.duration, float(ticks))));

// Ticks are seconds times 1e9 divided by the clock's nanoseconds: 10 s give 10,000 at the default
// 1,000,000 ns, and 100,000 at 100,000 ns. A title of 117 bytes makes 120 bytes of content; the 11
// added bytes make 131, and one size byte holds at most 126.
for (const [name, content, ticks] of [
  ["with the usual clock", title(10), 10_000],
  ["with a clock of its own", element(ebml.timecodeScale, integer(100_000)), 100_000],
  ["whose size needs a longer field", title(117), 10_000],
] as const) {
  test(`a recording ${name} gets its duration and keeps everything else`, () => {
    expect(webmWithDuration(recording(element(ebml.info, content)), 10)).toEqual(expected(content, ticks));
  });
}

const info = element(ebml.info, title(10));
// The last three rows fail on the seconds, before the file is parsed. `Number.isFinite` doesn't
// convert strings, so "10" is refused too.
for (const [name, bytes, seconds] of [
  ["an index at its start", recording(join(element(ebml.seekHead), info)), 10],
  ["an index at its end", recording(info, join(rest, element(ebml.cues))), 10],
  ["a stated length", join(webmHeader, element(ebml.segment, info, rest)), 10],
  ["a duration", expected(title(10), 5000), 10],
  ["a check sum", recording(element(ebml.info, element(ebml.crc32, integer(1)))), 10],
  ["two descriptions", recording(join(info, info)), 10],
  ["no description", recording(tracks(2)), 10],
  ["a clock that stands", recording(element(ebml.info, element(ebml.timecodeScale, [0]))), 10],
  ["no length", recording(info), 0],
  ["more than 180 s", recording(info), 181],
  ["a length that is no number", recording(info), "10" as unknown as number],
] as const) {
  test(`a recording with ${name} is left alone`, () => {
    expect(webmWithDuration(bytes, seconds)).toBeNull();
  });
}

test("a recording of the browser tells its length afterwards", async () => {
  const voice = await recordVoice(1200);
  expect(await durationOf(voice)).toBe(Infinity);
  // The long deadline matters: if decoding were late, the fallback of 0 seconds would be refused
  // and the length would stay infinite.
  const finished = await finalizeVoiceDuration(voice, { timeoutMs: 20_000 });
  // Precision 0 accepts a difference below 0.5 s.
  expect(await durationOf(finished)).toBeCloseTo(1.2, 0);
  expect(finished).toMatchObject({ name: voice.name, type: voice.type, lastModified: voice.lastModified });
});

test("what can't be measured in time has the length that the recorder knows, or is sent as it is", async () => {
  const voice = await recordVoice(300);
  let closed = 0;
  class Context {
    decodeAudioData = () => new Promise(() => undefined);
    close = async () => {
      closed += 1;
    };
  }
  const options = { Context: Context as unknown as typeof AudioContext, timeoutMs: 500 };
  expect(await finalizeVoiceDuration(voice, options)).toBe(voice);
  expect(closed).toBe(1);
  // The same stuck decoder, but now the recorder's 0.3 s is written after the deadline.
  expect(await durationOf(await finalizeVoiceDuration(voice, { ...options, seconds: 0.3 }))).toBeCloseTo(0.3, 1);
  const noise = new File([new Uint8Array(1000)], "noise.webm", { type: "audio/webm" });
  expect(await finalizeVoiceDuration(noise)).toBe(noise);
  // Any type other than `audio/webm` is returned before it is decoded.
  const song = await mediaFile("sound.m4a", "audio/mp4");
  expect(await finalizeVoiceDuration(song)).toBe(song);
});
