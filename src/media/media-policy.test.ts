/*
 * Pins how media bytes are measured and when they are refused. Recorded files show that real
 * containers are read correctly, while films assembled box by box or element by element reach the
 * edge cases that no recorder would produce on request. Those tables share one convention: a
 * number is the expected duration, and null means that reading must fail. The last table goes
 * through enforceMedia, where duration and size are turned into a refusal.
 */
import { expect, test } from "vitest";
import { ebml } from "./ebml";
import { enforceMedia, inspectMedia, MEDIA_BYTES } from "./media-policy";
import {
  block,
  box,
  element,
  float,
  ftyp,
  integer,
  join,
  mdat,
  mediaFile,
  moov,
  mp4,
  openElement,
  timecode,
  tracks,
  webmHeader,
} from "./media-testing";

const damaged = "Не удалось проверить длительность. Сохраните видео как обычный MP4 или WebM и повторите.";

// durations as ffprobe reports them, including the padding that encoders add to a sound
for (const [name, mime, seconds] of [
  ["film.mp4", "video/mp4", 2.5],
  ["film.mov", "video/mp4", 2.5],
  ["film.webm", "video/webm", 2.5],
  ["sound.m4a", "audio/mp4", 2.5],
  ["sound.webm", "audio/webm", 2.5],
  ["long.mp4", "video/mp4", 310],
] as const) {
  test(`${name} is ${mime} of ${seconds} s`, async () => {
    // Only the bytes are passed, so type and duration have to come from the content: film.mov is
    // expected to be reported as video/mp4.
    const media = inspectMedia(await (await mediaFile(name)).arrayBuffer());
    // With a precision of 0, closeTo accepts a difference below half a second, so 310 passes for
    // anything between 309.5 and 310.5.
    expect(media).toEqual({ video: mime.startsWith("video"), seconds: expect.closeTo(seconds, 0), mime });
  });
}

test("a film in fragments is refused", async () => {
  const bytes = await (await mediaFile("fragments.mp4")).arrayBuffer();
  expect(() => inspectMedia(bytes)).toThrow(damaged);
});

const film = { seconds: 10 };
/**
 * A size of 0 means that the box extends to the end of the file, so this one can only come last.
 */
const last = join(integer(0), "mdat", "pictures");
/**
 * A size of 1 announces a 64-bit size after the type. The 24 covers 8 bytes of header, 8 of long
 * size and 8 of "pictures".
 */
const long = join(integer(1), "mdat", integer(24, 8), "pictures");
const info = element(ebml.info);
const webm = (...parts: Uint8Array[]) => join(webmHeader, openElement(ebml.segment, ...parts));
/**
 * Block times count from the cluster's 9000. With an empty info a tick is a millisecond, so
 * block(1000) starts at 10 s, and the expected 10.05 includes 50 ms for the last block.
 */
const cluster = (...parts: Uint8Array[]) => element(ebml.cluster, timecode(9000), ...parts);

// When header and samples disagree, the longer one counts: 10 and 12 give 12, 10 and 3 give 10.
// This way a short header can't hide a long film.
for (const [name, bytes, seconds] of [
  ["samples that last longer than the header says", mp4({ seconds: 10, sampleSeconds: 12 }), 12],
  ["a header that says more than the samples", mp4({ seconds: 10, sampleSeconds: 3 }), 10],
  ["a last box that runs to the end of the file", join(ftyp, moov(film), last), 10],
  ["a box with a size of 64 bits", join(ftyp, long, moov(film)), 10],
  ["two bytes after the last box", join(mp4(film), [0, 0]), null],
  ["a fragment at the end", join(mp4(film), box("moof")), null],
  ["an announcement of fragments", join(ftyp, join(box("moov", moov(film).subarray(8), box("mvex"))), mdat), null],
  ["two films in one file", join(mp4(film), moov(film)), null],
  ["no pictures", join(ftyp, moov(film)), null],
  ["no duration", mp4({ seconds: 0 }), null],
  ["a box that is longer than the file", mp4(film).subarray(0, -1), null],

  ["a last block at 10 s", webm(info, tracks(1), cluster(block(0), block(1000))), 10.05],
  [
    "a block with a length",
    webm(
      info,
      tracks(1),
      cluster(element(ebml.blockGroup, block(0, ebml.block), element(ebml.blockDuration, integer(2000, 2)))),
    ),
    11.05,
  ],
  [
    "a stated duration",
    webm(element(ebml.info, element(ebml.duration, float(20_000))), tracks(1), cluster(block(0))),
    20,
  ],
  [
    "a clock of its own",
    webm(element(ebml.info, element(ebml.timecodeScale, integer(100_000))), tracks(1), cluster(block(1000))),
    1.05,
  ],
  [
    "a second cluster after one of open length",
    webm(info, tracks(1), openElement(ebml.cluster, timecode(0), block(500), cluster(block(0)))),
    0.55,
  ],
  ["no block", webm(info, tracks(1), cluster()), null],
  ["a block before the start", webm(info, tracks(1), element(ebml.cluster, timecode(0), block(-1))), null],
  ["no tracks", webm(info, cluster(block(0))), null],
  ["an unfinished block", webm(info, tracks(1), cluster(block(0))).subarray(0, -1), null],
] as const) {
  test(`${name}: ${seconds ?? "refused"}`, () => {
    if (seconds === null) expect(() => inspectMedia(bytes)).toThrow(damaged);
    else expect(inspectMedia(bytes)).toMatchObject({ video: true, seconds: expect.closeTo(seconds, 6) });
  });
}

test("a structure of a million pieces is not read to its end", () => {
  // Each piece is a complete empty box of 8 bytes. Together they take only 800,008 bytes, so their
  // number is what gets them refused, not damage or size.
  const pieces = Array<number[]>(100_001).fill([0, 0, 0, 8, 0x66, 0x72, 0x65, 0x65]); // "free"
  expect(() => inspectMedia(join(mp4(film), pieces.flat()))).toThrow(damaged);
});

const video = (seconds: number) => mp4({ seconds });

// Limits are inclusive: 300 s and exactly MEDIA_BYTES pass. An undefined limit leaves five
// minutes, which bind video but not sound.
for (const [name, bytes, limit, refusal] of [
  ["300 s", video(300), undefined, null],
  ["300.01 s", video(300.01), undefined, "Видео должно быть не длиннее 5 минут и не больше 15 МиБ"],
  ["a story of 91 s", video(91), 90, "Видео должно быть не длиннее 1 минуты 30 секунд и не больше 15 МиБ"],
  ["61 s from the camera", video(61), 60, "Видео должно быть не длиннее 60 секунд и не больше 15 МиБ"],
  ["an hour of sound", mp4({ seconds: 3600, kind: "soun" }), undefined, null],
  ["15 MiB of something else", new Uint8Array(MEDIA_BYTES), undefined, null],
  ["a byte more", new Uint8Array(MEDIA_BYTES + 1), undefined, "Файл должен быть не больше 15 МиБ"],
] as const) {
  test(`${name}: ${refusal ?? "fits"}`, () => {
    if (refusal) expect(() => enforceMedia(bytes, limit)).toThrow(refusal);
    else expect(() => enforceMedia(bytes, limit)).not.toThrow();
  });
}
