/*
 * Runs the switch to video on real peer connections inside one page, with a silent audio node as
 * microphone and a canvas as camera. Each test first completes an audio-only exchange, then starts
 * transitions on one or both sides and checks the signaling state and which tracks are still live.
 * Descriptions are handed over directly, and gathering is stubbed so that no step waits for ICE.
 */
import { expect, onTestFinished, test } from "vitest";
import type { CallDescription } from "../model/call-records";
import { createCallVideoTransition, keepPicturePlace, type VideoTransitionOptions } from "./call-video-transition";

const sound = () => new MediaStreamAudioDestinationNode(new AudioContext()).stream;
const picture = () => {
  const canvas = document.createElement("canvas");
  // Called only for its effect: some browsers refuse to capture a canvas that has no context yet.
  canvas.getContext("2d");
  return canvas.captureStream();
};

function describe({ localDescription }: RTCPeerConnection): CallDescription {
  return localDescription?.toJSON() as CallDescription;
}

/** The two connections of an audio call. They exchange descriptions but no sound. */
async function openCall() {
  const sides = [0, 1].map(() => {
    const pc = new RTCPeerConnection();
    const stream = sound();
    for (const track of stream.getTracks()) pc.addTrack(track, stream);
    onTestFinished(() => pc.close());
    const seen: string[] = [];
    pc.addEventListener("track", ({ track }) => seen.push(track.kind));
    const cameras: MediaStream[] = [];
    // Keeps each camera it hands out, so that openCameras can later tell a released one by its
    // ended track.
    const getVideo = async () => {
      const camera = picture();
      cameras.push(camera);
      return camera;
    };
    const begin = (more: Partial<VideoTransitionOptions> = {}) =>
      createCallVideoTransition({ pc, stream, getVideo, gather: async () => {}, ...more });
    const openCameras = () => cameras.flatMap((camera) => camera.getTracks()).filter((t) => t.readyState === "live");
    return { pc, stream, seen, begin, openCameras };
  });
  const [asker, other] = sides as [(typeof sides)[0], (typeof sides)[0]];
  // Must come before the first description, so that the offer carries an inactive video section.
  // The other side gets its matching place by applying that offer.
  keepPicturePlace(asker.pc);
  await asker.pc.setLocalDescription();
  await other.pc.setRemoteDescription(describe(asker.pc));
  await other.pc.setLocalDescription();
  await asker.pc.setRemoteDescription(describe(other.pc));
  return { asker, other };
}

type Side = Awaited<ReturnType<typeof openCall>>["asker"];

async function agree(asker: Side, other: Side) {
  const [question, reply] = [asker.begin(), other.begin()];
  // Runs inside out: offer, answer, applyAnswer. Both sides are then in phase "answered", without
  // which commit throws.
  await question.applyAnswer(await reply.answer(await question.offer()));
  for (const transition of [question, reply]) transition.commit();
  return [question, reply] as const;
}

const directions = ({ pc }: Side) => pc.getTransceivers().map(({ currentDirection }) => currentDirection);

test("a yes that comes too late leaves the call able to agree on everything else", async () => {
  const { asker, other } = await openCall();
  const [question, reply] = [asker.begin(), other.begin()];
  // The reply is dropped, so only the answering side has applied the new descriptions; the asker's
  // offer was never set on its connection.
  await reply.answer(await question.offer());
  await question.rollback();
  await reply.rollback();
  expect([asker.pc.signalingState, asker.openCameras(), other.openCameras()]).toEqual(["stable", [], []]);

  // the sides take turns, and the second video reuses the place of the first
  for (const [from, to] of [
    [asker, other],
    [other, asker],
  ] as const) {
    const transitions = await agree(from, to);
    for (const side of [asker, other]) {
      // One entry for sound and one for video; a third would mean that a new place was added
      // instead of the free one being reused.
      expect(directions(side)).toEqual(["sendrecv", "sendrecv"]);
      expect(side.stream.getVideoTracks()).toEqual(side.openCameras());
      expect(side.seen).toContain("video");
    }
    for (const transition of transitions) await transition.fallback();
    for (const side of [asker, other]) expect([side.stream.getVideoTracks(), side.openCameras()]).toEqual([[], []]);
  }
  expect(asker.stream.getTracks()[0]?.readyState).toBe("live");
});

test("a camera that comes too late, or brings something else, is let go", async () => {
  const { asker } = await openCall();
  // Replaced at once, because a promise runs its executor synchronously.
  let open = (_: MediaStream) => {};
  const late = new Promise<MediaStream>((resolve) => {
    open = resolve;
  });
  const silent = asker.begin({ getVideo: () => late, timeoutMs: 10 });
  await expect(silent.offer()).rejects.toThrow("Камера не ответила. Аудиозвонок продолжается.");
  const camera = picture();
  open(camera);
  // Polled, since the late stream is let go only after the promise callbacks have run.
  await expect.poll(() => camera.getTracks()[0]?.readyState).toBe("ended");

  const both = new MediaStream([...picture().getTracks(), ...sound().getTracks()]);
  for (const wrong of [both, sound()]) {
    // A failed transition is closed for good, so each wrong stream needs a new one. The first
    // fails for its second track, the other for its kind.
    const transition = asker.begin({ getVideo: async () => wrong });
    await expect(transition.offer()).rejects.toThrow("Камера не предоставила видеопоток");
    expect(wrong.getTracks().every((track) => track.readyState === "ended")).toBe(true);
  }
  expect(asker.pc.signalingState).toBe("stable");
});

test("while something else is being agreed upon, the camera stays closed", async () => {
  const { asker } = await openCall();
  await asker.pc.setLocalDescription(await asker.pc.createOffer({ iceRestart: true }));
  await expect(asker.begin().offer()).rejects.toThrow("Предыдущее переключение ещё не завершено");
  // The pending ICE restart offer survives, because clean-up rolls back only a description that
  // the transition applied itself.
  expect([asker.openCameras(), asker.pc.signalingState]).toEqual([[], "have-local-offer"]);
});
