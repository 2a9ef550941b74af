/*
 * Checks sound and picture of a call with real browser streams: how tracks from the other side
 * reach the video element, how playback is started by hand, and what is released at the end. The
 * tests share one job and one element, made anew before each of them. `receive` hands over a track
 * as the connection's event would.
 */
import { beforeEach, expect, test } from "vitest";
import type { CallJob } from "./call-job";
import { bindCallPlayback } from "./call-playback";
import { receiveCallTrack } from "./call-remote-media";
import { releaseCallResources } from "./call-teardown";

let job: CallJob;
let element: HTMLVideoElement;
beforeEach(() => {
  job = { owner: "me", mode: "audio", name: "Анна", answer: true };
  element = document.createElement("video");
});

/**
 * A live audio track without a microphone, so no permission is needed.
 */
const voice = () => new MediaStreamAudioDestinationNode(new AudioContext()).stream;
const picture = () => document.createElement("canvas").captureStream();
const playing = () => (element.srcObject as MediaStream).getTracks().map(({ id }) => id);

function receive(stream: MediaStream, onPlaybackBlocked = () => {}): MediaStreamTrack {
  const [track] = stream.getTracks();
  if (!track) throw new Error("no track");
  receiveCallTrack({ event: { track, streams: [stream] }, job, element, isCurrent: () => true, onPlaybackBlocked });
  return track;
}

test("one stream plays: a new voice takes the place of the old one, and a picture joins it", () => {
  const first = receive(voice());
  const second = receive(voice());
  expect(playing()).toEqual([second.id]);
  // The old voice is only taken out of the element, not stopped.
  expect(first.readyState).toBe("live");
  const shown = receive(picture());
  expect(playing()).toEqual([second.id, shown.id]);
  // A picture track alone doesn't show the element; the job must also be in video mode when a
  // track arrives.
  expect(element.hidden).toBe(true);
  job.mode = "video";
  receive(picture());
  expect(element.hidden).toBe(false);
});

test("a page that may not play by itself offers a button, until the sound is there", async () => {
  let mayPlay = false;
  element.play = async () => {
    // The error with which browsers refuse playback that the user hasn't started.
    if (!mayPlay) throw new DOMException("", "NotAllowedError");
  };
  const button = document.createElement("button");
  const bind = () => bindCallPlayback({ job, button, element, isCurrent: () => true });
  bind();
  expect(button.hidden).toBe(true);
  receive(voice(), () => {
    job.playbackBlocked = true;
    bind();
  });
  await expect.poll(() => button.hidden).toBe(false);
  button.click();
  // A failed try keeps the button and changes its text, so the user can press again.
  await expect.poll(() => button.textContent).toBe("Повторить включение звука");
  mayPlay = true;
  button.click();
  await expect.poll(() => button.hidden).toBe(true);
});

test("whatever fails at the end, the microphone is free", () => {
  const stream = voice();
  const pc = new RTCPeerConnection();
  const fail = () => {
    throw new Error("broken");
  };
  // Each of these steps throws, and the lease below rejects; the microphone, the connection and
  // the element must be let go all the same.
  Object.assign(job, { stream, pc, trackControlCleanup: fail, cameraSwitch: { close: fail } });
  receive(voice());
  releaseCallResources({
    job,
    remoteElement: element,
    clearPreview: fail,
    endLease: () => Promise.reject(new Error()),
  });
  expect([stream.getTracks()[0]?.readyState, pc.connectionState, element.srcObject]).toEqual(["ended", "closed", null]);
});
