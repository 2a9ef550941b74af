import type { BrowserContext, Locator, Page } from "@playwright/test";
import { signIn } from "../service/testing";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { listenTo } from "./heard-sounds";
import { test as base, expect } from "./relays";
import { openApp } from "./service";

/**
 * Two people who can call each other. Each sends a tone and a colour of their own, so that a test can tell who is
 * heard and seen.
 */

export const tones = { anna: 440, boris: 880 };
const colours = { anna: "red", boris: "blue" };
export const talking = "Разговор · запись не ведётся";

/** Runs in the page before its own scripts: replaces the beeps of the browser's test microphone by a steady tone. */
export function speakTone(hz: number): void {
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  const opened: MediaStreamTrack[] = [];
  let context: AudioContext | undefined;
  Object.assign(window, { countOpenTracks: () => opened.filter((track) => track.readyState === "live").length });
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await ask(wanted);
    opened.push(...stream.getVideoTracks());
    if (!wanted?.audio) return stream;
    // a browser allows only 50 of them
    context ??= new AudioContext();
    const tone = new OscillatorNode(context, { frequency: hz });
    const out = new MediaStreamAudioDestinationNode(context);
    tone.connect(out);
    tone.start();
    for (const track of stream.getAudioTracks()) {
      stream.removeTrack(track);
      track.stop();
    }
    for (const track of out.stream.getAudioTracks()) stream.addTrack(track);
    opened.push(...stream.getAudioTracks());
    return stream;
  };
}

/** Does the same for the camera, whose picture has only this colour. */
function showColour(colour: string): void {
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await ask(wanted);
    for (const track of stream.getVideoTracks()) {
      stream.removeTrack(track);
      track.stop();
      const canvas = document.createElement("canvas");
      const brush = canvas.getContext("2d") as CanvasRenderingContext2D;
      const [picture] = canvas.captureStream().getTracks() as [MediaStreamTrack];
      const paint = () => {
        brush.fillStyle = colour;
        brush.fillRect(0, 0, canvas.width, canvas.height);
        if (picture.readyState === "live") setTimeout(paint, 50);
      };
      paint();
      stream.addTrack(picture);
    }
    return stream;
  };
}

/** Counts the open microphones and cameras of the page. */
export const openTracks = (page: Page) =>
  page.evaluate(() => (window as unknown as { countOpenTracks(): number }).countOpenTracks());

/** The frequency of the tone that the call plays in this page, in Hz; 0 means silence. */
const heardTone = (page: Page) =>
  page.evaluate(async () => {
    const player = document.querySelector<HTMLVideoElement>("[data-remote]");
    const stream = player?.srcObject;
    if (!(stream instanceof MediaStream) || !player || player.paused || player.muted) return 0;
    const context = new AudioContext();
    const ear = new AnalyserNode(context, { fftSize: 4096 });
    new MediaStreamAudioSourceNode(context, { mediaStream: stream }).connect(ear);
    await new Promise((heard) => setTimeout(heard, 300));
    const strengths = new Float32Array(ear.frequencyBinCount);
    ear.getFloatFrequencyData(strengths);
    const strongest = Math.max(...strengths);
    const hz = (strengths.indexOf(strongest) * context.sampleRate) / ear.fftSize;
    await context.close();
    return strongest > -60 ? hz : 0;
  });

/** The colour of the other person's picture; "" when none is shown. */
export const seenColour = (page: Page) =>
  page.evaluate(() => {
    const video = document.querySelector<HTMLVideoElement>("[data-remote]");
    if (!video?.checkVisibility() || video.videoWidth === 0) return "";
    const brush = new OffscreenCanvas(1, 1).getContext("2d") as OffscreenCanvasRenderingContext2D;
    brush.drawImage(video, 0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0] = brush.getImageData(0, 0, 1, 1).data;
    if (Math.max(red, green, blue) < 128) return "black";
    return red > blue ? "red" : "blue";
  });

export const state = (page: Page) => page.locator(".quilba-call-screen [data-state]");
export const screen = (page: Page) => page.locator(".quilba-call-screen");
export const press = (page: Page, name: string) => screen(page).getByRole("button", { name }).click();
export const startCall = (page: Page) => page.getByRole("button", { name: "Аудиозвонок" }).click();

/** Checks that each person hears the other one's tone. */
export async function expectVoices({ anna, boris }: { anna: Page; boris: Page }): Promise<void> {
  await expect.poll(() => heardTone(boris)).toBeCloseTo(tones.anna, -2);
  await expect.poll(() => heardTone(anna)).toBeCloseTo(tones.boris, -2);
}

export async function expectTalk({ anna, boris }: { anna: Page; boris: Page }): Promise<void> {
  for (const page of [anna, boris]) await expect(state(page)).toHaveText(talking, { timeout: 30_000 });
  await expectVoices({ anna, boris });
}

/** Checks that each person sees the other one's colour. */
export async function expectPictures({ anna, boris }: { anna: Page; boris: Page }): Promise<void> {
  await expect.poll(() => seenColour(boris)).toBe(colours.anna);
  await expect.poll(() => seenColour(anna)).toBe(colours.boris);
}

/** Checks that no call screen and no microphone are open, and that the page may record and update again. */
export async function expectFree(page: Page): Promise<void> {
  await expect(screen(page)).toBeHidden({ timeout: 30_000 });
  // the page may be reloading because its account has gone, so the check is repeated
  await expect(async () => {
    expect(await openTracks(page)).toBe(0);
    expect(await page.evaluate(() => window.quilbaCallInProgress?.() ?? false)).toBe(false);
  }).toPass({ timeout: 5000 });
}

interface Callers {
  /** On a phone, in the conversation with Boris. */
  anna: Page;
  /** At a desk, in the conversation with Anna. */
  boris: Page;
  /** Boris's connection to the service. The sound of a call doesn't go through it. */
  line: FaultyNetwork;
}

async function openChat(page: Page, person: { hasText?: string; has?: Locator }): Promise<void> {
  await page.locator(".person", person).getByRole("button", { name: "Написать" }).click();
  await expect(page.locator("#messageInput")).toBeVisible();
}

export const test = base.extend<Callers>({
  line: async ({ service }, use) => {
    const line = await openFaultyNetwork(service);
    await use(line);
    await line.close();
  },
  boris: async ({ context, service, line }, use) => {
    await listenTo(context);
    await context.addInitScript(showColour, colours.boris);
    await context.addInitScript(speakTone, tones.boris);
    await service.signIn(context, "Борис");
    // so that he finds her in his list
    service.change((open) => signIn(open, "Анна"));
    const page = await context.newPage();
    await openApp(page, line, "#people");
    await use(page);
  },
  anna: async ({ browser, service, boris }, use) => {
    // Anna uses a browser, even if Boris has the Android app
    const phone = { userAgent: undefined, viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
    const context: BrowserContext = await browser.newContext(phone);
    await listenTo(context);
    await context.addInitScript(showColour, colours.anna);
    await context.addInitScript(speakTone, tones.anna);
    const account = await service.signIn(context, "Анна");
    const page = await context.newPage();
    await openApp(page, service, "#people");
    await openChat(page, { hasText: "Борис" });
    await openChat(boris, { has: boris.locator(`[data-peer="${account}"]`) });
    await use(page);
    await context.close();
  },
});

export { expect } from "./service";
