import { type BrowserContext, expect, type Page } from "@playwright/test";

declare global {
  interface Window {
    /** The height of each tone that the page's speakers began to play, in Hz. */
    heard: number[];
    /** Something sounds right now. */
    isLoud: () => boolean;
  }
}

/** Runs in the page before its own scripts: whatever goes to the speakers also goes to an ear. */
function growEars(): void {
  const ears = new Map<BaseAudioContext, AnalyserNode>();
  const connect = AudioNode.prototype.connect as (this: AudioNode, ...to: unknown[]) => AudioNode;
  const samples = new Float32Array(2048);
  const levelOf = (ear: AnalyserNode) => {
    ear.getFloatTimeDomainData(samples);
    return Math.max(...samples);
  };
  window.heard = [];
  window.isLoud = () => [...ears.values()].some((ear) => levelOf(ear) > 0.003);
  AudioNode.prototype.connect = function (this: AudioNode, ...to: unknown[]) {
    if (to[0] instanceof AudioDestinationNode) {
      const ear = ears.get(this.context) ?? new AnalyserNode(this.context, { fftSize: 2048 });
      ears.set(this.context, ear);
      connect.call(this, ear);
    }
    return connect.apply(this, to);
  } as typeof AudioNode.prototype.connect;

  let wasLoud = false;
  setInterval(() => {
    const isLoud = window.isLoud();
    if (isLoud && !wasLoud) {
      const [ear] = [...ears.values()].sort((one, other) => levelOf(other) - levelOf(one));
      if (!ear) return;
      const strengths = new Float32Array(ear.frequencyBinCount);
      ear.getFloatFrequencyData(strengths);
      const highest = strengths.indexOf(Math.max(...strengths));
      window.heard.push(Math.round((highest * ear.context.sampleRate) / ear.fftSize));
    }
    wasLoud = isLoud;
  }, 20);
}

export const listenTo = (context: BrowserContext): Promise<unknown> => context.addInitScript(growEars);

/** What has begun to sound since the last time, in Hz. */
export const takeHeard = (page: Page): Promise<number[]> => page.evaluate(() => window.heard.splice(0));

/** One sound is heard, of this height: an ear is good to some 20 Hz. */
export async function expectHeard(page: Page, hz: number): Promise<void> {
  await expect.poll(() => page.evaluate(() => window.heard.length)).toBe(1);
  const [heard = 0] = await takeHeard(page);
  expect(Math.abs(heard - hz), `${heard} Hz`).toBeLessThan(25);
}
