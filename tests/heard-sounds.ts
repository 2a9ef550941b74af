import { type BrowserContext, expect, type Page } from "@playwright/test";

declare global {
  interface Window {
    /** The frequency of each tone that the page has begun to play, in Hz. */
    heard: number[];
    /** Whether the page is playing a sound. */
    isLoud: () => boolean;
  }
}

/**
 * Runs in the page before its own scripts: everything that goes to the speakers is also analysed. The last 0.7 s are
 * kept, so that a busy machine misses nothing.
 */
function growEars(): void {
  const ears = new Map<BaseAudioContext, AnalyserNode>();
  const noted = new Set<AnalyserNode>();
  const connect = AudioNode.prototype.connect as (this: AudioNode, ...to: unknown[]) => AudioNode;
  const samples = new Float32Array(32_768);
  /** Returns where the sound begins; −1 for silence. */
  const listen = (ear: AnalyserNode) => {
    ear.getFloatTimeDomainData(samples);
    return samples.findIndex((sample) => sample > 0.003);
  };
  window.heard = [];
  window.isLoud = () => [...ears.values()].some((ear) => ear.context.state === "running" && listen(ear) >= 0);
  AudioNode.prototype.connect = function (this: AudioNode, ...to: unknown[]) {
    if (to[0] instanceof AudioDestinationNode) {
      const ear = ears.get(this.context) ?? new AnalyserNode(this.context, { fftSize: samples.length });
      ears.set(this.context, ear);
      connect.call(this, ear);
    }
    return connect.apply(this, to);
  } as typeof AudioNode.prototype.connect;

  function note(ear: AnalyserNode): void {
    const start = listen(ear);
    if (start < 0) noted.delete(ear);
    const { sampleRate } = ear.context;
    // the first note of every melody is longer than this
    const end = start + sampleRate / 10;
    if (start < 0 || end > samples.length || noted.has(ear)) return;
    noted.add(ear);
    const waves: number[] = [];
    for (let at = start + 1; at < end; at += 1)
      if ((samples[at - 1] ?? 0) <= 0 && (samples[at] ?? 0) > 0) waves.push(at);
    const [first = 0] = waves;
    window.heard.push(Math.round(((waves.length - 1) * sampleRate) / ((waves.at(-1) ?? 0) - first)));
  }
  setInterval(() => ears.forEach(note), 50);
}

export const listenTo = (context: BrowserContext): Promise<unknown> => context.addInitScript(growEars);

/** Returns the frequencies of the sounds that have begun since the last call, in Hz. */
export const takeHeard = (page: Page): Promise<number[]> => page.evaluate(() => window.heard.splice(0));

/** Checks that exactly one sound of this frequency was heard; the measurement is accurate to some 20 Hz. */
export async function expectHeard(page: Page, hz: number): Promise<void> {
  await expect.poll(() => page.evaluate(() => window.heard.length)).toBe(1);
  const [heard = 0] = await takeHeard(page);
  expect(Math.abs(heard - hz), `${heard} Hz`).toBeLessThan(25);
}
