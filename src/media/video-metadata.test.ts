/*
 * Checks that a video's length and picture size can be read back for the same `File` once they are
 * usable numbers, and that odd values store nothing.
 */
import { expect, test } from "vitest";
import { readVideoMetadata, rememberVideoMetadata } from "./video-metadata";

const playing = { duration: 5, videoWidth: 640, videoHeight: 360 };

test("what a playing video tells is kept with its file", () => {
  const file = new File([], "a.mp4");
  expect(readVideoMetadata(file)).toBeNull();
  expect(rememberVideoMetadata(file, playing)).toBe(true);
  expect(readVideoMetadata(file)).toEqual({ duration: 5, width: 640, height: 360 });
});

// `Infinity` would pass a plain `> 0` check, so it needs the finite test.
for (const odd of [
  { duration: Infinity },
  { duration: Number.NaN },
  { duration: 0 },
  { videoWidth: 0 },
  { videoHeight: 0 },
]) {
  test(`a video with ${Object.entries(odd)} tells nothing`, () => {
    const file = new File([], "a.mp4");
    expect(rememberVideoMetadata(file, { ...playing, ...odd })).toBe(false);
    expect(readVideoMetadata(file)).toBeNull();
  });
}
