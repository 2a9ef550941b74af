/*
 * Runs the device dialog against the browser's real media streams, with a gate in front of each
 * request. A test can hold a request open, let it fail or let it through, and then check which
 * tracks are still live. That shows whether devices are released even when a stream arrives after
 * its test has ended.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { callDeviceTest } from "./call-device-test";

/** What the code under test has asked the device for, in order. */
let asked: MediaStreamConstraints[];
let given: MediaStream[];
/**
 * Runs before each stream is handed out; a promise that stays open plays a user who hasn't
 * answered the prompt yet.
 */
let answer: () => Promise<unknown>;

const part = (selector: string) => document.querySelector<HTMLElement>(`.call-test ${selector}`);
const status = () => part("[data-status]")?.textContent;
const live = () => given.flatMap((stream) => stream.getTracks()).filter(({ readyState }) => readyState === "live");
const liveKinds = () => live().map(({ kind }) => kind);
const working = "Камера включена. Произнесите несколько слов: индикатор микрофона должен двигаться.";

beforeEach(() => {
  asked = [];
  given = [];
  answer = async () => undefined;
  // Bound before the spy is set, since the mock would otherwise call itself.
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(async (wanted = {}) => {
    asked.push(wanted);
    await answer();
    const stream = await ask(wanted);
    given.push(stream);
    return stream;
  });
});

afterEach(async () => {
  part("[data-close]")?.click();
  await expect.poll(() => document.querySelector(".call-test")).toBeNull();
  // This is a plain property of the window, which restoring the mocks doesn't remove.
  delete window.quilbaCallInProgress;
  vi.restoreAllMocks();
});

test("it shows the picture and how loud it is, then each device alone, and lets go of what isn't tested", async () => {
  await callDeviceTest();
  expect(status()).toBe(working);
  expect(liveKinds().sort()).toEqual(["audio", "video"]);
  const meter = part("meter") as HTMLMeterElement;
  // The meter rises only if the microphone delivers sound, so the browser under test has to supply
  // some.
  await expect.poll(() => meter.value, { timeout: 5000 }).toBeGreaterThan(0);

  part("[data-audio]")?.click();
  await expect.poll(status).toBe("Произнесите несколько слов: индикатор микрофона должен двигаться.");
  expect([part("video")?.hidden, meter.hidden, liveKinds()]).toEqual([true, false, ["audio"]]);

  part("[data-video]")?.click();
  await expect.poll(status).toBe("Камера включена.");
  expect([part("video")?.hidden, meter.hidden, liveKinds()]).toEqual([false, true, ["video"]]);
  // The level of the earlier sound test must not stay behind when only the camera is tested.
  expect(meter.value).toBe(0);

  part("[data-settings]")?.click();
  await expect.poll(status).toContain("Откройте разрешения сайта в настройках браузера.");
});

test.each([
  ["its button", () => part("[data-close]")?.click()],
  ["a call that begins", () => window.dispatchEvent(new Event("quilba-call-starting"))],
  ["leaving the page", () => window.dispatchEvent(new Event("pagehide"))],
])("%s ends it with both devices free, also those that come later", async (_, end) => {
  await callDeviceTest();
  let open = () => {};
  // Set after the first test is running, so only the second request, the one for the microphone,
  // is held back.
  answer = () => new Promise<void>((resolve) => (open = resolve));
  part("[data-audio]")?.click();
  await expect.poll(() => asked.length).toBe(2);
  end();
  expect(live()).toEqual([]);
  await expect.poll(() => document.querySelector(".call-test")).toBeNull();
  open();
  // Waits for the late stream first; without this the next check would pass simply because nothing
  // had arrived yet.
  await expect.poll(() => given.length).toBe(2);
  await expect.poll(live).toEqual([]);
});

test("only the last press counts", async () => {
  let open = () => {};
  answer = () => new Promise<void>((resolve) => (open = resolve));
  // Not awaited here, because it can't finish before the gate opens.
  const first = callDeviceTest();
  await expect.poll(() => asked.length).toBe(1);
  // The first request already waits on its own promise, so this lets only the next one through.
  answer = async () => undefined;
  part("[data-video]")?.click();
  await expect.poll(status).toBe("Камера включена.");
  open();
  await first;
  // The older stream with sound and picture comes second, and must be stopped without touching the
  // newer picture or its text.
  await expect.poll(() => given.length).toBe(2);
  await expect.poll(liveKinds).toEqual(["video"]);
  expect(status()).toBe("Камера включена.");
});

test.each([
  [
    new DOMException("Permission denied", "NotAllowedError"),
    "Приложение не получило доступ. Нажмите «Настройки разрешений». Можно проверить микрофон и камеру отдельно.",
  ],
  [
    new DOMException("Requested device not found", "NotFoundError"),
    "Проверка не завершена: Телефон не обнаружил нужный микрофон или камеру. Проверьте устройство; для аудиозвонка камера не требуется.",
  ],
])("%s is explained, and one device alone can still be tested", async (error, text) => {
  // A refusal gets a fixed text that points to the settings, while other device errors follow the
  // words "Проверка не завершена".
  answer = async () => {
    throw error;
  };
  await callDeviceTest();
  expect(status()).toBe(text);
  answer = async () => undefined;
  part("[data-video]")?.click();
  await expect.poll(status).toBe("Камера включена.");
});

test("during a call nothing is asked for", async () => {
  window.quilbaCallInProgress = () => true;
  await callDeviceTest();
  expect(status()).toBe("Проверка устройств доступна после завершения звонка.");
  expect(asked).toEqual([]);
});

test("on a hidden page it closes again at once", async () => {
  // The page is hidden from the start, so no visibilitychange event will come to close the dialog.
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  await callDeviceTest();
  await expect.poll(() => document.querySelector(".call-test")).toBeNull();
  expect(asked).toEqual([]);
});
