/*
 * Plays through the upgrade of an audio call to video without a network or a camera. A test fills
 * `replies` with what the service will answer, calls `request` or `update`, and compares `seen`,
 * where actions sent, status texts and callbacks are logged in order. `take` empties that log, so
 * each comparison covers only what has happened since the last one. Time moves only when a test
 * changes `now`.
 */
import { beforeEach, expect, test } from "vitest";
import type { CallMode, CallRecord, CallVideoUpgrade } from "../model/call-records";
import type { CallJob } from "./call-job";
import { createCallVideoController, type VideoControllerOptions } from "./call-video-controller";
import type { CallVideoTransition } from "./call-video-transition";

const offer = { type: "offer", sdp: "camera" } as const;
const answer = { type: "answer", sdp: "camera too" } as const;
/**
 * Without a status it acts as a lost reply; with 409 the service has refused.
 */
const failure = (status?: number, text = "Нет связи") => Object.assign(new Error(text), { status });

type Reply = CallRecord | Error;

/** What the service and the user get to see, in order. */
let seen: string[];
let replies: Reply[];
let job: CallJob;
let now: number;
beforeEach(() => {
  seen = [];
  replies = [];
  now = 1_000_000;
  // The pretended camera touches neither, so empty objects will do.
  const [pc, stream] = [{}, {}] as [RTCPeerConnection, MediaStream];
  job = { id: "call", owner: "me", mode: "audio", name: "Анна", answer: true, pc, stream };
});

/**
 * The deadline is taken from `now` at the moment of the call: at 1_000_000 it is 1_030_000.
 * Without a status the record carries no upgrade at all.
 */
const record = (status?: CallVideoUpgrade["status"], { mode = "audio" as CallMode, id = "own", from = "me" } = {}) =>
  ({
    id: "call",
    status: "active",
    mode,
    name: "Анна",
    caller: "me",
    callee: "other",
    ...(status && { videoUpgrade: { id, status, from, expires: now + 30_000, offer, answer } }),
  }) as CallRecord;

/** A camera that only records what is done with it. */
function pretendCamera(): CallVideoTransition {
  // Runs only when called, by which time `camera` below has been set.
  const end = async () => {
    camera.phase = "closed";
  };
  const camera = {
    phase: "new" as CallVideoTransition["phase"],
    offer: async () => offer,
    answer: async () => answer,
    applyAnswer: async () => {},
    commit: () => void seen.push("picture"),
    fallback: end,
    rollback: end,
  };
  return camera;
}

const open = (more: Partial<VideoControllerOptions> = {}) =>
  createCallVideoController({
    job,
    isCurrent: () => true,
    async send({ action }) {
      seen.push(String(action));
      // When the script has run out, the service answers with an active call that has no upgrade.
      const reply = replies.shift() ?? record();
      if (reply instanceof Error) throw reply;
      return reply;
    },
    prompt: async () => true,
    onStatus: (text) => seen.push(text),
    onCommitted: () => seen.push("video"),
    onFallback: () => seen.push("audio"),
    // The same id that `record` uses by default, so those records belong to this user's question.
    makeId: () => "own",
    clock: () => now,
    createTransition: pretendCamera,
    ...more,
  });

const take = () => seen.splice(0);

/** A call that has already been upgraded to video. */
async function openVideo(more: Partial<VideoControllerOptions> = {}) {
  const controller = open(more);
  // The first reply answers `video_offer`, the second `video_commit`, which is sent once the other
  // side has answered.
  replies = [record("pending"), record("committed", { mode: "video" })];
  await controller.request();
  await controller.update(record("answered"));
  return controller;
}

test("a question whose reply was lost is sent once more, unless the service has it", async () => {
  // A record without the upgrade means the question never arrived, so it is sent again and gets
  // the reply left over. A pending one shows that it did arrive.
  for (const [next, sent] of [
    [record(), ["video_offer"]],
    [record("pending"), []],
  ] as const) {
    const controller = open();
    replies = [failure(), record("pending")];
    // False says only that the reply is missing; the question itself stays pending.
    expect(await controller.request()).toBe(false);
    expect(take()).toEqual(["Подготавливаем камеру…", "video_offer", "Восстанавливаем запрос видео…"]);
    await controller.update(next);
    expect([take(), controller.pending]).toEqual([sent, true]);
  }
});

/**
 * Each row holds the next record from the service, the reply to whatever is sent after it, and the
 * expected log. The records are made inside functions because `now` has no value until
 * `beforeEach` has run.
 */
const ends: [name: string, next: () => CallRecord, reply: Reply | null, outcome: string[]][] = [
  ["declined", () => record("rejected"), null, ["Видео не включено. Аудиозвонок продолжается."]],
  [
    "silence",
    () => {
      // The new record would allow time until 1_060_000, yet the question asked at 1_000_000 still
      // ends at 1_030_000.
      now += 30_000;
      return record("pending");
    },
    null,
    ["Время ожидания видео истекло. Аудиозвонок продолжается.", "video_abort"],
  ],
  ["refused", () => record("answered"), failure(409, "Звонок уже завершён."), ["video_commit", "Звонок уже завершён."]],
  ["the call is over", () => ({ ...record("answered"), status: "ended" }), null, []],
];
test.each(ends)("%s: the sound goes on, and one may ask again", async (_name, next, reply, outcome) => {
  const controller = open();
  replies = [record("pending")];
  expect(await controller.request()).toBe(true);
  take();
  if (reply) replies = [reply];
  await controller.update(next());
  expect([take(), controller.pending, job.mode]).toEqual([outcome, false, "audio"]);
});

test("a clock that goes wrong shortens no question", async () => {
  for (const error of [-3_600_000, 3_600_000]) {
    const controller = open();
    const asked = record("pending");
    // In the first round the clock falls from 1_000_000 to -2_600_000, while the record says
    // 1_030_000. In the second it jumps far past the deadline. Both times the question must last
    // 30 seconds from the request: open after 29, over after 30.
    now += error;
    replies = [asked];
    await controller.request();
    now += 29_000;
    await controller.update(asked);
    expect(controller.pending).toBe(true);
    now += 1000;
    await controller.update(asked);
    expect(controller.pending).toBe(false);
  }
});

test("who has declined isn't asked the same again", async () => {
  let asked = 0;
  // Says no to the first question and yes to the second.
  const prompt = async () => ++asked > 1;
  const controller = open({ prompt });
  const from = { id: "first", from: "other" };
  await controller.update(record("pending", from));
  // The same id again: neither the user nor the service hears of it.
  await controller.update(record("pending", from));
  expect([take(), asked]).toEqual([["video_reject"], 1]);
  replies = [record("answered", { ...from, id: "second" })];
  await controller.update(record("pending", { ...from, id: "second" }));
  expect(take()).toEqual(["Подготавливаем камеру…", "video_answer", "video_commit"]);
});

test("a picture ends when the service says so, and not by a record from before it", async () => {
  const controller = await openVideo();
  expect([take().slice(-3), job.mode]).toEqual([["video_commit", "picture", "video"], "video"]);
  // Records can arrive out of order. None of these three says that the video has ended, so the
  // picture stays.
  for (const old of [record("answered"), record("pending"), record()]) await controller.update(old);
  expect([take(), job.mode]).toEqual([[], "video"]);
  await controller.update(record("audio_fallback"));
  expect([take(), job.mode]).toEqual([["audio", "Видео отключено. Аудиозвонок продолжается."], "audio"]);
});

test("a phone that doesn't follow gets three tries, then both go back to the sound", async () => {
  const phases: string[] = [];
  const controller = await openVideo({
    async nativeVideoPhase(_, phase) {
      phases.push(phase);
      // Only the commit fails. The first try happens inside `openVideo`, the other two in the
      // updates below.
      if (phase === "commit") throw new Error("Android не подтвердил переключение камеры");
    },
  });
  const shown = record("committed", { mode: "video" });
  expect(take().at(-1)).toBe("Восстанавливаем включение видео…");
  await controller.update(shown);
  // After the third failure the service still reports video, so the fallback has to be sent again;
  // the second reply grants it.
  replies = [shown, record("audio_fallback")];
  await controller.update(shown);
  expect(take().slice(-2)).toEqual(["video_fallback", "Видео недоступно. Восстанавливаем аудио…"]);
  await controller.update(shown);
  expect(take()).toEqual(["video_fallback", "audio", "Видео отключено. Аудиозвонок продолжается."]);
  expect(phases).toEqual(["prepare", "commit", "commit", "commit", "fallback"]);
});

test("a phone that refuses at the start leaves the call as it was", async () => {
  const phases: string[] = [];
  await openVideo({
    async nativeVideoPhase(_, phase) {
      phases.push(phase);
      // Every phase fails here, even the abort, and that second failure must not surface either.
      throw new Error("Android не ответил на запрос камеры");
    },
  });
  expect(take().slice(-2)).toEqual(["Камера не подключена. Аудиозвонок продолжается.", "video_abort"]);
  expect(phases).toEqual(["prepare", "abort"]);
});
