/** Runs in the pages of `call.ts`: listens, and connects the two ends of a bare call. */

/** The clock that all pages share, in ms. */
const now = () => performance.timeOrigin + performance.now();
const pause = () => new Promise((end) => setTimeout(end, 4));

const context = new AudioContext();
const ear = new AnalyserNode(context, { fftSize: 512 });
const samples = new Float32Array(ear.fftSize);

/** Answers when something is heard in the stream that `find` will find. */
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

/** Presses the button; answers when. */
export function press(button: HTMLElement): number {
  const pressedAt = now();
  button.click();
  return pressedAt;
}

/** How long it takes from an offer to the sound, with both ends in one page: nobody has to ask whether there is an answer. */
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
