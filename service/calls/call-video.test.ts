/*
 * Plays the switch of a running audio call to video against a test service, with two people and a
 * clock that is moved by hand. `openTalk` sets up the call and hands out `step`, which sends one
 * action and folds the reply into a short text, so that a test reads as a row of states. `read`
 * fetches the whole call where the details matter.
 */
import { expect, test } from "vitest";
import { openTestService, type TestBrowser } from "../test-service";

const upgrade = "5f0c1b1e-9a51-4a6e-8a44-0d5f5f0f5a11";
const offer = { type: "offer", sdp: "v=0 camera" };
const answer = { type: "answer", sdp: "v=0 camera too" };

/** A running call between Anna and Boris. Each step returns the state of the invitation and the mode of the call. */
async function openTalk() {
  const world = openTestService();
  const [anna, boris] = [world.person("Анна"), world.person("Борис")];
  const sound = (type: string) => ({ type, sdp: "v=0 sound" });
  const started = await anna.post("/api/calls", {
    action: "start",
    peer: boris.account,
    mode: "audio",
    offer: sound("offer"),
  });
  const { id } = started.body;
  await boris.post("/api/calls", { action: "accept", id, answer: sound("answer") });
  // Success gives the state of the invitation and the mode, failure gives the HTTP status and the
  // message. `more` is spread last, so a test can replace the default `upgrade` id.
  async function step(who: TestBrowser, action: string, more = {}): Promise<string> {
    const { status, body } = await who.post("/api/calls", { action: `video_${action}`, id, upgrade, ...more });
    return status === 200 ? `${body.videoUpgrade?.status} ${body.mode}` : `${status} ${body.error}`;
  }
  const read = async () => (await boris.get(`/api/calls?active=${id}`)).body.items[0];
  return { ...world, anna, boris, id, step, read };
}

test("a picture counts when one has asked, the other has agreed and both are ready", async () => {
  const { anna, boris, clock, step, read } = await openTalk();
  // sends each step twice, as after a lost reply
  const twice = async (who: TestBrowser, action: string, more = {}) => [
    await step(who, action, more),
    await step(who, action, more),
  ];
  expect(await twice(anna, "offer", { offer })).toEqual(["pending audio", "pending audio"]);
  const expires = clock.now + 30_000;
  expect((await read()).videoUpgrade).toEqual({ id: upgrade, status: "pending", from: anna.account, offer, expires });
  expect(await twice(boris, "answer", { answer })).toEqual(["answered audio", "answered audio"]);
  // One ready device isn't enough: the first commit only notes who is ready, and the state stays
  // "answered" until the other side commits too.
  expect(await twice(boris, "commit")).toEqual(["answered audio", "answered audio"]);
  expect(await twice(anna, "commit")).toEqual(["committed video", "committed video"]);
  // At this very moment a pending or answered invitation would read as expired; a committed one
  // has no time limit.
  clock.now = expires;
  expect(await read()).toMatchObject({ mode: "video", videoUpgrade: { status: "committed", answer } });
  expect(await twice(boris, "fallback")).toEqual(["audio_fallback audio", "audio_fallback audio"]);
  expect(await step(anna, "offer", { upgrade: "next", offer })).toBe("pending audio");
  // a late step for the earlier invitation doesn't change the new one
  expect(await step(boris, "abort")).toBe("pending audio");
  expect(await step(boris, "commit")).toBe("409 Запрос видео больше не действует.");
});

test("a question ends when it is declined, taken back or forgotten, and then another may come", async () => {
  const { anna, boris, clock, step } = await openTalk();
  const ask = (id: string) => step(anna, "offer", { upgrade: id, offer });
  await ask("first");
  expect(await step(boris, "offer", { upgrade: "other", offer })).toBe("409 Собеседник уже предлагает видео.");
  expect(await step(boris, "reject", { upgrade: "first" })).toBe("rejected audio");
  await ask("second");
  expect(await step(anna, "abort", { upgrade: "second" })).toBe("aborted audio");
  // A late answer to an invitation that was taken back isn't an error. The reply tells the device
  // what became of it.
  expect(await step(boris, "answer", { upgrade: "second", answer })).toBe("aborted audio");
  await ask("third");
  // The limit is inclusive: after exactly 30 s the invitation has expired, and the next one is
  // accepted.
  clock.now += 30_000;
  expect(await step(boris, "answer", { upgrade: "third", answer })).toBe("expired audio");
  expect(await ask("fourth")).toBe("pending audio");
});

test("whoever gives up while it begins to count leaves nobody alone with a picture", async () => {
  const { anna, boris, step } = await openTalk();
  await step(anna, "offer", { offer });
  await step(boris, "answer", { answer });
  // With both commits the call has become a video call, so the abort below ends as a fallback to
  // audio and not as "aborted".
  await step(anna, "commit");
  await step(boris, "commit");
  expect(await step(anna, "abort")).toBe("audio_fallback audio");
});

test("only the two devices that talk have a say", async () => {
  const { boris, person, step } = await openTalk();
  // A new session of Boris: his account finds the call, but this device isn't in it, hence 403 and
  // not 404.
  expect(await step(person("Борис"), "offer", { offer })).toBe("403 Разговор идёт на другом устройстве.");
  expect(await step(boris, "offer", { offer })).toBe("pending audio");
  expect(await step(boris, "answer", { answer })).toBe("403 На запрос видео отвечает собеседник.");
});
