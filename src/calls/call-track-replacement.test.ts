/*
 * Tests the change of a camera or microphone during a call, with real media tracks and a peer
 * connection that is never connected to another side. `openCall` builds the job, and each test
 * then compares three things: the track the sender holds, the tracks in the job's stream, and
 * whether the replaced track was stopped. Delays come from `holdReplacement` or from a promise
 * that the test resolves itself.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createCallCameraSwitch } from "./call-camera-switch";
import type { CallJob } from "./call-job";
import { createCallNoiseControl } from "./call-noise-control";

const ask = (wanted: MediaStreamConstraints) => navigator.mediaDevices.getUserMedia(wanted);

/**
 * Only the first track is sent, so `wanted` should ask for one kind of media. The cleanup reads
 * the stream when the test ends, so a track that was swapped in is stopped too.
 */
async function openCall(wanted: MediaStreamConstraints) {
  const stream = await ask(wanted);
  const pc = new RTCPeerConnection();
  const [track] = stream.getTracks() as [MediaStreamTrack];
  const sender = pc.addTrack(track, stream);
  const job: CallJob = { owner: "me", name: "Анна", mode: "video", answer: true, stream, pc, facingMode: "user" };
  onTestFinished(() => {
    pc.close();
    for (const open of stream.getTracks()) open.stop();
  });
  return { job, sender, track, stream };
}

/** Holds `replaceTrack` of this sender back until the returned function is called. */
function holdReplacement(sender: RTCRtpSender): () => void {
  // The original is kept before the property is overwritten, and bound because a native method
  // needs its own sender as `this`.
  const replace = sender.replaceTrack.bind(sender);
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Putting the old track back goes through here as well. Once released, later replacements pass
  // without waiting.
  sender.replaceTrack = async (track) => {
    await released;
    await replace(track);
  };
  return release;
}

test("the other camera takes the place of the first, and stays off when that was off", async () => {
  const { job, sender, track, stream } = await openCall({ video: true });
  track.enabled = false;
  const getMedia = vi.fn(async () => ask({ video: true }));
  const camera = createCallCameraSwitch({ job, isCurrent: () => true, getMedia });
  expect(await camera.switch()).toBe(true);
  // The job started with `user`, so the opposite side is demanded; `exact` keeps the browser from
  // offering the same camera again.
  expect(getMedia).toHaveBeenCalledWith({ audio: false, video: { facingMode: { exact: "environment" } } });
  const [now] = stream.getTracks();
  expect(now).not.toBe(track);
  expect([sender.track, stream.getTracks().length, now?.enabled]).toEqual([now, 1, false]);
  expect([track.readyState, job.facingMode]).toEqual(["ended", "environment"]);
});

test("a camera that comes too late is let go, and the first one is sent again", async () => {
  const { job, sender, track } = await openCall({ video: true });
  const release = holdReplacement(sender);
  let other: MediaStream | undefined;
  const getMedia = async () => {
    other = await ask({ video: true });
    return other;
  };
  // The camera opens at once, but the held replacement outlasts these 2000 ms.
  const camera = createCallCameraSwitch({ job, isCurrent: () => true, getMedia, timeoutMs: 2000 });
  await expect(camera.switch()).rejects.toThrow("Устройство не завершило смену камеры.");
  expect(other?.getTracks()[0]?.readyState).toBe("ended");
  // The first replacement is still running and can't be cancelled, so a second one must not start
  // beside it.
  await expect(camera.switch()).rejects.toThrow("Предыдущее переключение камеры ещё завершается");
  release();
  // The late replacement first finishes with the stopped track, then the old track is put back.
  // Only after that is the switch no longer pending.
  await expect.poll(() => camera.pending).toBe(false);
  expect([sender.track, track.readyState]).toEqual([track, "live"]);
});

test("a call that ends while the other camera opens leaves no camera on", async () => {
  const { job, track, stream } = await openCall({ video: true });
  let open = (_: MediaStream) => {};
  const opened = new Promise<MediaStream>((resolve) => {
    open = resolve;
  });
  const camera = createCallCameraSwitch({ job, isCurrent: () => true, getMedia: () => opened });
  const switched = camera.switch();
  // Gives the switch a turn to ask for the camera, so that closing interrupts a request in
  // progress.
  await new Promise((resolve) => setTimeout(resolve));
  camera.close();
  await expect(switched).rejects.toThrow("Переключение камеры отменено");
  const late = await ask({ video: true });
  // The device delivers after the cancellation. Nobody uses this stream any more, so it has to be
  // stopped or the camera would stay on.
  open(late);
  await expect.poll(() => late.getTracks()[0]?.readyState).toBe("ended");
  expect(stream.getTracks()).toEqual([track]);
});

test("noise suppression comes with another microphone, muted as before", async () => {
  const wanted = { audio: { echoCancellation: true, noiseSuppression: false } };
  const { job, sender, track, stream } = await openCall(wanted);
  track.enabled = false;
  const getUserMedia = vi.fn(ask);
  const noise = createCallNoiseControl({ current: () => true, getUserMedia });
  expect(noise.read(job)).toBe(false);
  // The wanted state is already there, so no microphone is opened.
  expect(await noise.set(job, false)).toBe(false);
  expect(getUserMedia).not.toHaveBeenCalled();
  expect(await noise.set(job, true)).toBe(true);
  const [now] = stream.getTracks();
  expect(now?.getSettings()).toMatchObject({ noiseSuppression: true, echoCancellation: true });
  expect([noise.read(job), sender.track, now?.enabled, track.readyState]).toEqual([true, now, false, "ended"]);
});

test("a microphone that would bring the echo back is refused", async () => {
  const { job, sender, track } = await openCall({ audio: { echoCancellation: true, noiseSuppression: false } });
  // Ignores what is asked for and returns a microphone with noise suppression but without echo
  // cancellation.
  const getUserMedia = () => ask({ audio: { echoCancellation: false, noiseSuppression: true } });
  const noise = createCallNoiseControl({ current: () => true, getUserMedia });
  await expect(noise.set(job, true)).rejects.toThrow("с сохранением защиты от эха");
  expect([sender.track, track.readyState]).toEqual([track, "live"]);
});
