/** Runs in the pages of `call.ts`: listens for sound, and connects the two ends of a plain call. */

/** A clock in ms that all pages share. */
const now = () => performance.timeOrigin + performance.now();
const pause = () => new Promise((end) => setTimeout(end, 4));

const context = new AudioContext();
const ear = new AnalyserNode(context, { fftSize: 512 });
const samples = new Float32Array(ear.fftSize);

/** Returns when a sound is heard in the stream that `find` returns. */
export async function hear(find: () => unknown): Promise<number> {
  let stream = find();
  for (; !(stream instanceof MediaStream); stream = find()) await pause();
  const source = new MediaStreamAudioSourceNode(context, { mediaStream: stream });
  source.connect(ear);
  const isSilent = () => {
    ear.getFloatTimeDomainData(samples);
    return samples.every((sample) => Math.abs(sample) < 0.01);
  };
  while (isSilent()) await pause();
  const heardAt = now();
  source.disconnect();
  return heardAt;
}

/** Presses the button, and returns when. */
export function press(button: HTMLElement): number {
  const pressedAt = now();
  button.click();
  return pressedAt;
}

/**
 * Measures the time from an offer to the sound. Both ends are in one page, so nobody has to ask the service for an
 * answer.
 */
export async function connect(configuration: RTCConfiguration): Promise<number> {
  const open = async () => {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    const pc = new RTCPeerConnection(configuration);
    for (const track of stream.getTracks()) pc.addTrack(track, stream);
    const describe = async () => {
      await pc.setLocalDescription();
      while (pc.iceGatheringState !== "complete") await pause();
      return pc.localDescription as RTCSessionDescription;
    };
    const close = () => {
      pc.close();
      for (const track of stream.getTracks()) track.stop();
    };
    return { pc, describe, close };
  };

  const caller = await open();
  const player = new Audio();
  caller.pc.ontrack = ({ streams }) => {
    player.srcObject = streams[0] ?? null;
    void player.play();
  };
  const offer = await caller.describe();
  const heard = hear(() => player.srcObject);
  const started = now();
  const callee = await open();
  await callee.pc.setRemoteDescription(offer);
  await caller.pc.setRemoteDescription(await callee.describe());
  const needed = (await heard) - started;
  caller.close();
  callee.close();
  player.srcObject = null;
  return needed;
}

Object.assign(window, { callPage: { hear, press, connect } });
