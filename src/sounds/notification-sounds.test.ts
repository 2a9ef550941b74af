/*
 * Drives a whole engine against a recorded device and compares what was heard, as start, length
 * and frequency, with what the steps should produce. `open` builds the engine from the shared
 * `stored` map, so opening again within a test acts like a reload with the same preferences. The
 * tone database is a new one unless a test passes its name. The keys of the steps are seconds.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createQuilbaSounds, type SoundEngine } from "./notification-sounds";
import { createNotificationToneStore } from "./notification-tone-store";
import { installQuilbaSounds } from "./quilba-sounds-bootstrap";
import { createRecorder, sineFile } from "./sound-testing";

let stored: Map<string, string>;
let recorder: ReturnType<typeof createRecorder>;
let engine: SoundEngine;

/** An engine whose sounds are recorded. `isPressed`: the user has already pressed something on the page. */
async function open({ isPressed = true, databaseName = crypto.randomUUID() } = {}): Promise<void> {
  // Only one engine may live at a time, or the press listeners of the former one would still react
  // to the document.
  engine?.destroy();
  recorder = createRecorder({ isPressed });
  engine = createQuilbaSounds({
    ...recorder.device,
    storage: { getItem: (key) => stored.get(key) ?? null, setItem: (key, value) => stored.set(key, value) },
    toneStore: createNotificationToneStore({ databaseName }),
  });
  if (isPressed) await engine.unlock();
}

const press = () => {
  // The device has to know of the press before the event goes out, because the engine's listener
  // tries to unlock the sound during the dispatch.
  recorder.press();
  document.dispatchEvent(new Event("pointerdown"));
};

beforeEach(() => {
  stored = new Map();
});
afterEach(() => engine.destroy());

/**
 * The default ring melody as it is heard, with its frequencies rounded: 261.63 becomes 262 and
 * 329.63 becomes 330.
 */
const gentle = (from: number) => [
  [from, 262],
  [from + 0.4, 330],
  [from + 0.8, 392],
];
const tones = (...starts: number[]) => starts.map((from) => [from, 425]);

for (const [name, steps, expected] of [
  [
    "a ring repeats its melody",
    { 0: () => engine.startRing(), 7: () => engine.stopRing() },
    [...gentle(0), ...gentle(3.4), [6.8, 262]],
  ],
  [
    "a video call has a melody of its own",
    { 0: () => engine.startRing("video"), 0.7: () => engine.stopRing() },
    [
      [0, 392],
      [0.4, 494],
    ],
  ],
  ["waiting for an answer sounds like a telephone", { 0: () => engine.startRingback() }, tones(0, 3.4, 6.8, 10.2)],
  ["busy ends the ring", { 0: () => engine.startRingback(), 2: () => engine.busy() }, tones(0, 2, 2.4, 2.9, 3.3)],
  [
    "a message is silent during a ring",
    { 0: () => engine.message(), 2: () => engine.startRingback(), 4: () => engine.message() },
    [[0, 587], ...tones(2, 5.4, 8.8)],
  ],
  [
    "a ring without volume is heard from the repeat after it was given some",
    { 0: () => engine.setVolume("call", 0), 0.1: () => engine.startRingback(), 5: () => engine.setVolume("call", 1) },
    tones(6.9, 10.3),
  ],
  [
    "another melody is heard from the next repeat",
    { 0: () => engine.startRing(), 0.2: () => engine.setMelody("audio", "pulse"), 3.6: () => engine.stopRing() },
    [
      [0, 262],
      [3.4, 440],
    ],
  ],
  [
    "of two previews only the second is heard",
    { 1: () => Promise.all([engine.preview("video"), engine.preview("message")]) },
    [[1, 587]],
  ],
] as const)
  test(name, async () => {
    await open();
    const heard = await recorder.listen(steps);
    expect(heard.map(({ from, hz }) => [from, hz])).toEqual(expected);
  });

// Each of these must cut the running tone, which would last 1 s, and leave no audible repeat. With
// no volume the ring itself goes on, but its repeats find a volume of 0.
for (const [name, end] of Object.entries({
  "its end": () => engine.stopRing(),
  "no volume": () => engine.setVolume("call", 0),
  "switching the sounds off": () => engine.setEnabled(false),
  "leaving the page": () => window.dispatchEvent(new Event("pagehide")),
  "the end of the engine": () => engine.destroy(),
}))
  test(`${name} silences a ring at once`, async () => {
    await open();
    const heard = await recorder.listen({ 0: () => engine.startRingback(), 0.5: end });
    expect(heard).toEqual([{ from: 0, length: 0.5, hz: 425 }]);
  });

test("a ring from before the first press begins with that press, and keeps its rhythm from there", async () => {
  await open({ isPressed: false });
  // The press at 3 starts the ring afresh, with repeats at 6.4 and 9.8. The press at 7 finds it
  // already heard and must not shift that rhythm.
  const heard = await recorder.listen({ 0: () => engine.startRingback(), 3: press, 7: press });
  expect(heard).toEqual([3, 6.4, 9.8].map((from) => ({ from, length: 1, hz: 425 })));
});

test("an own file rings to its end, and again with the repeat after it; another engine finds it chosen", async () => {
  const databaseName = crypto.randomUUID();
  await open({ databaseName });
  // The duration of 1 is deliberately not that of the file: the saved tone must report the 4 s of
  // the sound itself.
  const tone = { blob: sineFile({ hz: 600, seconds: 4 }), name: "Дождь.wav", duration: 1 };
  expect(() => engine.setMelody("audio", "custom")).toThrow("Сначала выберите аудиофайл");
  expect(await engine.saveCustomTone("audio", tone, null)).toMatchObject({ name: "Дождь.wav", duration: 4 });
  await open({ databaseName });
  expect(await engine.readCustomTone("audio")).toMatchObject({ name: "Дождь.wav", duration: 4 });
  // A preview waits until the chosen files are decoded, also those of other kinds. Without it the
  // ring could begin before its file is ready and fall back to notes.
  await engine.preview("message");
  const heard = await recorder.listen({ 1: () => engine.startRing(), 11: () => engine.stopRing() });
  // The first entry belongs to the preview. The repeat at 4.4 comes while the file still sounds,
  // from 1 to 5, and doesn't restart it; the next one at 7.8 does, and the stop at 11 leaves it
  // 3.2 s.
  expect(heard.slice(1)).toEqual([
    { from: 1, length: 4, hz: 600 },
    { from: 7.8, length: 3.2, hz: 600 },
  ]);
});

test("a chosen file that is gone sounds as the classic melody", async () => {
  // The preference says "custom", but the new database holds no file, so the engine has to fall
  // back.
  stored.set("quilba-melody-message", "custom");
  await open();
  const heard = await recorder.listen({ 0: () => engine.preview("message") });
  expect(heard.map(({ hz }) => hz)).toEqual([587]);
});

test("what makes no sense in the storage leaves the usual sounds", async () => {
  for (const [key, value] of [
    ["volume-call", "1.5"],
    ["volume-message", ""],
    ["melody-video", "loud"],
  ])
    stored.set(`quilba-${key}`, value ?? "");
  await open();
  expect([engine.getVolume("busy"), engine.getVolume("message"), engine.getMelody("video")]).toEqual([
    0.8,
    0.7,
    "gentle",
  ]);
  // Valid values must survive the next `open`, which reads them from the same map.
  engine.setVolume("message", 0.25);
  engine.setMelody("video", "pulse");
  engine.setEnabled(false);
  await open();
  expect([engine.enabled, engine.getVolume("message"), engine.getMelody("video")]).toEqual([false, 0.25, "pulse"]);
});

test("the device has one engine", () => {
  // Assigned to `engine` so that `afterEach` ends this one too.
  engine = installQuilbaSounds();
  expect(installQuilbaSounds()).toBe(engine);
  expect(window.quilbaSounds).toBe(engine);
});
