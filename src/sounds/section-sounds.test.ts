/*
 * Checks the section manager with real engines and tone stores, while recorders take the place of
 * the audio device. Every engine gets its own recorder, in order of creation, so an index in
 * `recorders` stands for one engine. The tests cover separate settings per account and section,
 * the rule that one section rings alone, and silence for an account that isn't the current one.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createCallSectionSounds } from "./call-section-sounds";
import { createQuilbaSounds, type SoundEngine } from "./notification-sounds";
import { createNotificationToneStore } from "./notification-tone-store";
import { createSectionSounds, type SectionSoundManager } from "./section-sounds";
import { createRecorder } from "./sound-testing";

/** Records all sections together. The chosen melody shows which section has played. */
let recorders: ReturnType<typeof createRecorder>[];
let manager: SectionSoundManager;
let device: SoundEngine;

function createEngine(options: object = {}): SoundEngine {
  const recorder = createRecorder();
  recorders.push(recorder);
  // The recorder's parts come last, so they win over options of the same name.
  return createQuilbaSounds({ ...options, ...recorder.device });
}

beforeEach(() => {
  recorders = [];
  localStorage.clear();
  manager = createSectionSounds({ storage: localStorage, createEngine, createToneStore: createNotificationToneStore });
  // The manager creates engines on demand, so this one is the first and has recorder 0. Sections
  // follow from 1 on, in the order in which a test asks for them.
  device = createEngine();
});
afterEach(() => {
  manager.destroy();
  device.destroy();
});

test("each account chooses for each section, and finds that again", () => {
  manager.setOwner("anna");
  manager.forSection("market").setMelody("message", "pulse");
  manager.forSection("chats").setEnabled(false);
  manager.setOwner("boris");
  expect(manager.forSection("market").getMelody("message")).toBe("classic");
  expect(manager.forSection("chats").enabled).toBe(true);
  manager.setOwner("anna");
  expect(manager.forSection("market").getMelody("message")).toBe("pulse");
  expect(manager.forSection("chats").enabled).toBe(false);
  expect(device.enabled).toBe(true);
});

test("an incoming video call rings in its section alone; a message waits, and another account ends it", async () => {
  const owner = "anna";
  manager.setOwner(owner);
  const [chats, dating] = [manager.forSection("chats"), manager.forSection("dating")];
  await Promise.all([device, chats, dating].map((engine) => engine.unlock()));
  const calls = createCallSectionSounds({ manager, getOwner: () => owner, getLegacy: () => device });
  const [tones, chatTones, datingTones] = recorders;
  // The device's call tone and a ring in "chats" are both running when the video call arrives, and
  // the call must end both.
  device.startRingback();
  manager.startRing(owner, "chats");

  const heard = await Promise.all([
    tones?.listen({ 0: () => expect(calls.start({ mode: "video", notification_section: "dating" })).toBe(true) }),
    chatTones?.listen({ 1: () => expect(manager.message(owner, "chats")).toBe(false) }),
    datingTones?.listen({ 2: () => manager.setOwner("boris") }),
  ]);
  // The device and "chats" stay silent. "dating" plays three notes before the change to "boris"
  // destroys its engine.
  expect(heard.map((one) => one?.map(({ hz }) => hz))).toEqual([[], [], [392, 494, 587]]);
});

test("a call ends what is being tried out in another section", async () => {
  manager.setOwner("anna");
  await manager.forSection("market").preview("video");
  manager.startRing("anna", "chats");
  // Recorder 1 belongs to "market", the first section used here; its preview must have ended.
  expect(await recorders[1]?.listen({})).toEqual([]);
});

test("what was decided for another account stays silent", () => {
  manager.setOwner("boris");
  expect([manager.message("anna"), manager.startRing("anna")]).toEqual([false, false]);
  // The manager still has "boris", so the refusal here comes from the missing account of the call
  // sounds.
  const signedOut = createCallSectionSounds({ manager, getOwner: () => null, getLegacy: () => undefined });
  expect(signedOut.start({ mode: "audio" })).toBe(false);
  manager.setOwner(null);
  expect(() => manager.forSection("chats")).toThrow("Нужен активный аккаунт");
});
