import type { BrowserContext, Page } from "@playwright/test";
import { test as base, expect } from "./relays";
import { openApp } from "./service";

/** What this device sends: a steady tone in place of the browser's own beeps. */
function speakTone(hz: number): void {
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  const opened: MediaStreamTrack[] = [];
  Object.assign(window, { openTracks: () => opened.filter((track) => track.readyState === "live").length });
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await ask(wanted);
    const context = new AudioContext();
    const tone = new OscillatorNode(context, { frequency: hz });
    const out = new MediaStreamAudioDestinationNode(context);
    tone.connect(out);
    tone.start();
    for (const track of stream.getAudioTracks()) {
      stream.removeTrack(track);
      track.stop();
    }
    for (const track of out.stream.getAudioTracks()) stream.addTrack(track);
    opened.push(...stream.getTracks());
    return stream;
  };
}

/** The height of the tone that the call plays here, in Hz. */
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

const openTracks = (page: Page) => page.evaluate(() => (window as unknown as { openTracks(): number }).openTracks());
const press = (page: Page, name: string) => page.locator(".quilba-call-screen").getByRole("button", { name }).click();
const state = (page: Page) => page.locator(".quilba-call-screen [data-state]");

const talking = "Разговор · запись не ведётся";
const tones = { anna: 440, boris: 880 };

interface Callers {
  /** At her phone, in the conversation with Boris. */
  anna: Page;
  /** At his desk, with the list of chats. */
  boris: Page;
}

const test = base.extend<Callers>({
  boris: async ({ context, service }, use) => {
    await context.addInitScript(speakTone, tones.boris);
    await service.signIn(context, "Борис");
    const page = await context.newPage();
    await openApp(page, service);
    await page.mouse.click(300, 10);
    await use(page);
  },
  anna: async ({ browser, service, boris }, use) => {
    await expect(boris.locator(".inbox")).toBeVisible();
    const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };
    const context: BrowserContext = await browser.newContext(phone);
    await context.addInitScript(speakTone, tones.anna);
    await service.signIn(context, "Анна");
    const page = await context.newPage();
    await openApp(page, service, "#people");
    await page.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
    await expect(page.locator("#messageInput")).toBeVisible();
    await use(page);
    await context.close();
  },
});

const call = (page: Page) => page.getByRole("button", { name: "Аудиозвонок" }).click();

test("two people talk, and the microphones are free afterwards", async ({ anna, boris }) => {
  await call(anna);
  await expect(state(anna)).toHaveText("Вызов зарегистрирован · ожидаем ответа…");
  await expect(state(boris)).toHaveText("Входящий звонок");
  await expect(boris.locator(".quilba-call-screen h2")).toHaveText("Анна");
  expect(await openTracks(boris)).toBe(0);

  await press(boris, "Ответить на входящий звонок");
  for (const page of [anna, boris]) await expect(state(page)).toHaveText(talking);
  await expect.poll(() => heardTone(boris)).toBeCloseTo(tones.anna, -2);
  await expect.poll(() => heardTone(anna)).toBeCloseTo(tones.boris, -2);

  await press(anna, "Завершить");
  for (const page of [anna, boris]) {
    await expect(page.locator(".quilba-call-screen")).toBeHidden();
    expect(await openTracks(page)).toBe(0);
    expect(await page.evaluate(() => window.quilbaCallInProgress?.())).toBe(false);
  }
});
