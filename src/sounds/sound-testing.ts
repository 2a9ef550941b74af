const rate = 8000;
const stepS = 0.1;
const windowS = 0.02;

/** A sound without a break: its start and length in seconds, and the pitch of its first tone in Hz. */
export interface Heard {
  from: number;
  length: number;
  hz: number;
}

const loudness = (samples: Float32Array): number => Math.hypot(...samples) / Math.sqrt(samples.length);

/** Measures the pitch by the points at which the wave rises through zero. */
function heightOf(samples: Float32Array): number {
  const rises: number[] = [];
  samples.forEach((value, at) => {
    const before = samples[at - 1] ?? 0;
    if (before < 0 && value >= 0) rises.push(at - value / (value - before));
  });
  const [first = 0, last = 0] = [rises[0], rises.at(-1)];
  return Math.round(((rises.length - 1) * rate) / (last - first));
}

function findTones(samples: Float32Array): Heard[] {
  const size = rate * windowS;
  const found: Heard[] = [];
  let start = -1;
  for (let at = 0; at <= samples.length; at += size) {
    const isLoud = at < samples.length && loudness(samples.subarray(at, at + size)) > 0.002;
    if (isLoud && start < 0) start = at;
    if (isLoud || start < 0) continue;
    const hz = heightOf(samples.subarray(start + size, start + rate * stepS));
    found.push({ from: Number((start / rate).toFixed(1)), length: Number(((at - start) / rate).toFixed(1)), hz });
    start = -1;
  }
  return found;
}

/**
 * The audio system of a device, which plays into a recording. Time passes only in the recording: steps of the test
 * and repeats of the engine happen at their time in it.
 */
export function createRecorder({ isPressed = true } = {}) {
  const repeats = new Map<number, { work: () => void; ms: number; next: number }>();
  let press = () => {};
  let isAllowed = isPressed;
  const pressed = new Promise<void>((resolve) => {
    press = () => {
      isAllowed = true;
      resolve();
    };
  });
  if (isPressed) press();
  let now = 0;
  let context: Recording | undefined;

  class Recording extends OfflineAudioContext {
    constructor() {
      super(1, rate * 12, rate);
      context = this;
    }
    override get state(): AudioContextState {
      return isAllowed ? "running" : "suspended";
    }
    /** Like a browser, it starts only after a press. */
    override resume = () => pressed;
    override suspend = async () => undefined;
    close = async () => undefined;
    goOn = () => super.resume();
    pauseAt = (at: number) => super.suspend(at);
  }

  async function moment(at: number, steps: Record<number, () => unknown>): Promise<void> {
    now = at;
    for (const repeat of repeats.values())
      if (repeat.next <= at + 0.001) {
        repeat.next += repeat.ms / 1000;
        repeat.work();
      }
    await steps[at]?.();
    await new Promise((resolve) => setTimeout(resolve));
  }

  return {
    press,
    /** The options for the engine. */
    device: {
      AudioContext: Recording as unknown as new () => AudioContext,
      repeat(work: () => void, ms: number): number {
        const id = repeats.size + 1;
        repeats.set(id, { work, ms, next: now + ms / 1000 });
        return id;
      },
      cancelRepeat: (id: number) => void repeats.delete(id),
    },

    /** Returns what is heard within 12 s when these steps are done at their times. */
    async listen(steps: Record<number, () => unknown>): Promise<Heard[]> {
      await steps[0]?.();
      while (!context) await new Promise((resolve) => setTimeout(resolve));
      const recording = context;
      for (let step = 1; step < 12 / stepS; step += 1) {
        const at = Number((step * stepS).toFixed(1));
        void recording.pauseAt(at).then(async () => {
          await moment(at, steps);
          await recording.goOn();
        });
      }
      const sound = await recording.startRendering();
      return findTones(sound.getChannelData(0));
    },
  };
}

/** A WAV file with a single tone. */
export function sineFile({ hz = 600, seconds = 1, name = "tone.wav" } = {}): File {
  const count = rate * seconds;
  const head = new DataView(new ArrayBuffer(44));
  const text = (at: number, letters: string) => new Uint8Array(head.buffer).set(new TextEncoder().encode(letters), at);
  text(0, "RIFF");
  head.setUint32(4, 36 + count * 2, true);
  text(8, "WAVEfmt ");
  for (const [at, value] of [
    [16, 16],
    [24, rate],
    [28, rate * 2],
    [40, count * 2],
  ] as const)
    head.setUint32(at, value, true);
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 2],
    [34, 16],
  ] as const)
    head.setUint16(at, value, true);
  text(36, "data");
  const samples = Int16Array.from({ length: count }, (_, at) => 9000 * Math.sin((2 * Math.PI * hz * at) / rate));
  return new File([head, samples], name, { type: "audio/wav" });
}
