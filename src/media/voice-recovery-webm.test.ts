/*
 * Feeds `finishRecoveredVoice` real recordings that lack their last bytes, and short files built
 * element by element. The real ones must come back with a plausible length; each built one must be
 * refused with the message of the check that stops it. A recording of another type has to pass
 * through untouched.
 */
import { expect, test, vi } from "vitest";
import { ebml } from "./ebml";
import {
  block,
  durationOf,
  element,
  join,
  mediaFile,
  openElement,
  recordVoice,
  timecode,
  tracks,
  webmHeader,
} from "./media-testing";
import { finishRecoveredVoice } from "./voice-recovery-webm";

test("a recording that a crash has cut off in the middle of a sound plays and tells its length", async () => {
  const voice = await recordVoice(1500);
  // Seven missing bytes leave the last element incomplete, so the repair has to drop it. The old
  // file serves as the options of the new one, which takes `type` and `lastModified` from it.
  const copy = new File([voice.slice(0, -7)], voice.name, voice);
  const finished = await finishRecoveredVoice(copy);
  // With 0 digits, a difference below 0.5 passes: anything between 0.9 and 1.9 seconds.
  expect(await durationOf(finished)).toBeCloseTo(1.4, 0);
  expect(finished).toMatchObject({ name: copy.name, type: copy.type, lastModified: copy.lastModified });
});

test("what was recorded after the first second is kept, too", async () => {
  const voice = await recordVoice(2600, 500);
  const finished = await finishRecoveredVoice(new File([voice.slice(0, -7)], voice.name, voice));
  expect(await durationOf(finished)).toBeCloseTo(2.5, 0);
});

test.each([0, -7])("a device that is too slow to decode the sound says its length, too (cut: %s)", async (cut) => {
  const voice = await recordVoice(1500);
  const decoding = vi.spyOn(AudioContext.prototype, "decodeAudioData").mockRejectedValue(new Error("too slow"));
  // A cut of 0 stands for the whole file; `slice(0, 0)` would give an empty one, hence the
  // fallback to the size.
  const finished = await finishRecoveredVoice(new File([voice.slice(0, cut || voice.size)], voice.name, voice));
  decoding.mockRestore();
  expect(await durationOf(finished)).toBeCloseTo(1.4, 0);
});

const info = element(ebml.info);
const start = openElement(ebml.segment, info, tracks(2));
const cluster = (...parts: Uint8Array[]) => openElement(ebml.cluster, timecode(0), ...parts);
/**
 * The block states one byte more than there is, so a file ending with it breaks off inside an
 * element.
 */
const half = block(60).subarray(0, -1);

for (const [name, bytes, refusal] of [
  ["nothing but the start", join(webmHeader, start), "Не удалось завершить восстановленное аудио"],
  ["a start that breaks off", join(webmHeader, start).subarray(0, -1), "Неполные сведения восстановленного аудио"],
  ["no header", join(openElement(ebml.segment, info)), "Нет заголовка WebM"],
  [
    "a segment of stated length",
    join(webmHeader, element(ebml.segment, info, tracks(2))),
    "Не удалось завершить восстановленное аудио",
  ],
  [
    "an open element before the sound",
    join(webmHeader, start, openElement(ebml.seekHead)),
    "Неизвестная структура аудио",
  ],
  [
    "an open element within the sound",
    join(webmHeader, start, cluster(openElement(ebml.cluster))),
    "Неизвестная структура блока аудио",
  ],
  [
    "zeros where the next sound begins",
    join(webmHeader, start, cluster(block(0), new Uint8Array(20))),
    "Повреждён заголовок восстановленного аудио",
  ],
  [
    "whole elements without a sound",
    join(webmHeader, start, cluster()),
    "Повреждённая запись не может быть завершена автоматически",
  ],
  ["half a sound", join(webmHeader, start, cluster(half)), "Не удалось проверить восстановленное аудио"],
  [
    "a picture",
    join(webmHeader, openElement(ebml.segment, info, tracks(1), cluster(block(0), half))),
    "Не удалось проверить восстановленное аудио",
  ],
  ["more than 15 MiB", new Uint8Array(15 * 1024 * 1024 + 1), "Голосовая запись слишком большая"],
] as const) {
  test(`a copy with ${name} is refused`, async () => {
    // Given a string, `toThrow` accepts an error whose message contains it.
    await expect(finishRecoveredVoice(new File([bytes], "a.webm", { type: "audio/webm" }))).rejects.toThrow(refusal);
  });
}

test("an MP4 recording is sent as it is", async () => {
  const voice = await mediaFile("sound.m4a", "audio/mp4");
  // `toBe` asks for the very same object, not an equal copy.
  expect(await finishRecoveredVoice(voice)).toBe(voice);
});
