/*
 * Works the record button by clicks and page events, with the browser's own microphone stream and
 * recorder, and checks what is delivered, what is said and what becomes of the copy on the device.
 * `beforeEach` builds a new button and wraps the browser's functions so that they note tracks and
 * the recorder. The tests set the answers of the taker and of the copy before they record. They
 * run one after another on shared variables, so `afterEach` has to end what is still running.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { fill, html } from "../kit/html";
import { durationOf } from "./media-testing";
import { bindVoice, pauseVoice, stopVoice } from "./voice";

/**
 * A click made this way has a `detail` below 2, so the button doesn't take it for a double tap.
 */
const press = (selector: string) => (document.querySelector<HTMLElement>(selector) ?? expect.fail(selector)).click();
const button = () => document.querySelector("button") ?? expect.fail();
const status = () => document.querySelector("#status")?.textContent;
const seconds = (count: number) => new Promise((resolve) => setTimeout(resolve, count * 1000));

/**
 * Taken from the prototype before any test puts a spy on the instance, so that the spy can still
 * open the real microphone.
 */
const open = MediaDevices.prototype.getUserMedia;
let tracks: MediaStreamTrack[];
/**
 * The recorder made last, so that a test can send it events of its own.
 */
let recorder: MediaRecorder;
let notices: string[];
let delivered: File[];
/** What has happened to the copy on the device. */
let copy: string[];
/** The answer of `onReady`. */
let isSafe: boolean;
/**
 * The answer of `checkpoint`: whether the device has stored the part.
 */
let isCopied: boolean;
/**
 * Runs before the copy begins; a test replaces it to let that fail.
 */
let startCopy: () => Promise<void>;

beforeEach(() => {
  tracks = [];
  notices = [];
  delivered = [];
  copy = [];
  isSafe = true;
  isCopied = true;
  startCopy = async () => undefined;
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(async (wanted) => {
    const stream = await open.call(navigator.mediaDevices, wanted);
    tracks.push(...stream.getTracks());
    return stream;
  });
  // Records as usual and only makes the instance known to the tests. The static `isTypeSupported`
  // is inherited.
  class Recorder extends MediaRecorder {
    constructor(...options: ConstructorParameters<typeof MediaRecorder>) {
      super(...options);
      recorder = this;
    }
  }
  vi.stubGlobal("MediaRecorder", Recorder);
  fill(document.body, html`<button id="record">🎙</button><div id="status"></div>`);
  const take = async (voice: File, { saved }: { saved: Promise<void> }) => {
    // The file counts as delivered only after `saved` is fulfilled.
    await saved;
    delivered.push(voice);
    return isSafe;
  };
  // Makes the ending of a copy, which notes whether it was kept or discarded.
  const end = (how: string) => async () => {
    copy.push(how);
    return true;
  };
  const start = async () => {
    await startCopy();
    const checkpoint = async (file: Blob) => {
      copy.push(`${file.type} ${file.size > 0}`);
      return isCopied;
    };
    return { token: "voice-1", checkpoint, finish: end("kept"), discard: end("gone") };
  };
  bindVoice(button(), document.querySelector("#status") ?? expect.fail(), take, (text) => notices.push(text), {
    start,
  });
});

afterEach(async () => {
  // `voice.ts` holds the running recording for the whole page; one left over would take the next
  // test's first press as its end.
  stopVoice();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

async function record(forSeconds = 0.3): Promise<void> {
  press("#record");
  // The time counts from here, so a slow start of the microphone doesn't shorten the recording.
  await vi.waitFor(() => expect(button().dataset.recording).toBe("1"));
  await seconds(forSeconds);
}

/** The microphone is off, and the button is ready for the next recording. */
async function expectRest(): Promise<void> {
  // The ending of the copy is the last entry, so it shows that the recording has been dealt with.
  await vi.waitFor(() => expect(copy.at(-1)).toMatch(/kept|gone/), 3000);
  const { ariaLabel, ariaPressed, disabled, dataset, ariaDisabled } = button();
  const state = [ariaLabel, ariaPressed, disabled, dataset.recording, ariaDisabled, status()];
  expect(state).toEqual(["Записать голосовое сообщение", "false", false, undefined, null, ""]);
  // One entry also means that the microphone was opened only once.
  expect(tracks.map(({ readyState }) => readyState)).toEqual(["ended"]);
}

const preparing = "Запись остановлена. Подготавливаем к отправке…";

describe("a recording", () => {
  test("is delivered with its length in it, without the pause", async () => {
    await record(2.2);
    expect([status(), button().ariaLabel]).toEqual(["Запись 0:02ПаузаГотовоОтменить", "Остановить запись"]);
    press("[data-voice-pause]");
    await seconds(2);
    expect(status()).toBe("Пауза 0:02ВозобновитьГотовоОтменить");
    press("[data-voice-pause]");
    await seconds(0.5);
    press("#record");
    await expectRest();
    const [voice = expect.fail()] = delivered;
    expect([voice.name, voice.type, notices]).toEqual(["Голосовое сообщение.webm", "audio/webm", [preparing]]);
    const length = await durationOf(voice);
    // About 2.2 + 0.5 = 2.7 seconds were recorded. With the pause of 2 seconds it would be 4.7,
    // above the upper bound.
    expect(length).toBeGreaterThan(2);
    expect(length).toBeLessThan(3.8);
    // copies after the first second and at the end
    expect(copy).toEqual(["audio/webm true", "audio/webm true", "gone"]);
  });

  // "delivered" means that the taker gets the file and the copy goes, "kept" that only the copy
  // stays, "gone" that neither is left.
  for (const [what, end, outcome] of [
    ["«Готово»", () => press("[data-voice-stop]"), "delivered"],
    ["a call", () => window.dispatchEvent(new Event("quilba-call-starting")), "delivered"],
    ["the call engine", pauseVoice, "delivered"],
    ["leaving the page", () => window.dispatchEvent(new Event("pagehide")), "delivered"],
    ["another conversation", stopVoice, "kept"],
    ["another screen", () => button().replaceWith(button().cloneNode(true)), "kept"],
    ["a lost microphone", () => recorder.dispatchEvent(new Event("error")), "kept"],
    ["«Отменить»", () => press("[data-voice-cancel]"), "gone"],
  ] as const) {
    test(`that ends by ${what} is ${outcome}`, async () => {
      await record();
      end();
      // Here `end` has only swapped the button for a clone. This press ends the recording, which
      // must not be delivered although «Готово» was chosen.
      if (what === "another screen") press("[data-voice-stop]");
      await vi.waitFor(() => expect(copy.at(-1)).toBe(outcome === "kept" ? "kept" : "gone"), 3000);
      expect(delivered).toHaveLength(outcome === "delivered" ? 1 : 0);
      expect(tracks.map(({ readyState }) => readyState)).toEqual(["ended"]);
    });
  }

  test("goes on when the hand was quick", async () => {
    await record();
    // A browser sends `detail` 2 for the second click of a double click. The next press, an
    // ordinary one, does end the recording.
    button().dispatchEvent(new MouseEvent("click", { detail: 2 }));
    expect(button().dataset.recording).toBe("1");
    press("#record");
    await expectRest();
  });

  test("whose taker could not keep it leaves its copy", async () => {
    // The file still reaches the taker, but its answer false means that the copy is the only one
    // sure to last.
    isSafe = false;
    isCopied = false;
    await record(1.2);
    press("#record");
    await expectRest();
    expect(copy.at(-1)).toBe("kept");
    // each is said only once
    expect(notices).toEqual(["Часть записи пока не сохранена. Не закрывайте приложение.", preparing]);
  });

  test("ends by itself after two minutes", async () => {
    // Only the intervals are faked: two minutes pass at once, while the wait in `record` takes
    // real time.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    await record();
    vi.advanceTimersByTime(119_000);
    expect(status()).toMatch(/^Запись 1:59/);
    vi.advanceTimersByTime(1000);
    await vi.waitFor(() => expect(delivered).toHaveLength(1));
  });

  test("is an MP4 where the browser makes no WebM", async () => {
    vi.spyOn(MediaRecorder, "isTypeSupported").mockImplementation((type) => type === "audio/mp4");
    await record(1);
    press("#record");
    await expectRest();
    const [voice = expect.fail()] = delivered;
    expect([voice.name, voice.type]).toEqual(["Голосовое сообщение.m4a", "audio/mp4"]);
    expect(await durationOf(voice)).toBeGreaterThan(0.5);
  });

  test("that no message could carry is not delivered, and what the device has of it stays", async () => {
    await record(1.2);
    // These 15 MiB come on top of the sound already recorded, which takes the whole over the
    // limit.
    const data = new Blob([new Uint8Array(15 * 1024 * 1024)]);
    recorder.dispatchEvent(new BlobEvent("dataavailable", { data }));
    await expectRest();
    // The one part stored after the first second stays; the part that was too large adds no entry.
    expect([delivered, copy, notices]).toEqual([
      [],
      ["audio/webm true", "kept"],
      ["Запись слишком большая. Максимум 15 МБ."],
    ]);
  });
});

const refused = new DOMException("no", "NotAllowedError");

// Each `arrange` is a function because its stubs must come after those of `beforeEach`, which they
// replace.
for (const [what, arrange, text] of [
  ["during a call", () => vi.stubGlobal("quilbaCallInProgress", () => true), /^Во время звонка можно отправить текст/],
  ["in an old browser", () => vi.stubGlobal("MediaRecorder", undefined), /^Этот браузер не поддерживает запись/],
  [
    "without a format",
    () => vi.spyOn(MediaRecorder, "isTypeSupported").mockReturnValue(false),
    /^Формат записи не поддерживается/,
  ],
  [
    "without the right",
    () => vi.spyOn(navigator.mediaDevices, "getUserMedia").mockRejectedValue(refused),
    /^Приложение не получило доступ к микрофону\. Откройте проверку доступа\.$/,
  ],
  [
    "without a microphone",
    () => vi.spyOn(navigator.mediaDevices, "getUserMedia").mockRejectedValue(new DOMException("", "NotFoundError")),
    /^Микрофон недоступен\.$/,
  ],
  [
    "on a device that can't keep it",
    () => {
      startCopy = async () => Promise.reject(new Error("no database"));
    },
    /^Не удалось подготовить сохранение голосовой записи/,
  ],
] as const) {
  test(`${what} nothing is recorded, and it is said why`, async () => {
    arrange();
    press("#record");
    await vi.waitFor(() => expect(notices).toEqual([expect.stringMatching(text)]));
    await vi.waitFor(() => expect([button().disabled, status()]).toEqual([false, ""]));
    // `every` also holds for an empty list, so this covers the cases in which no microphone was
    // opened.
    expect(tracks.every(({ readyState }) => readyState === "ended")).toBe(true);
    await vi.waitFor(() =>
      expect(document.querySelectorAll("[data-quilba-permission]")).toHaveLength(what === "without the right" ? 1 : 0),
    );
  });
}

test("a question for the microphone that nobody answers ends, and a late answer starts nothing", async () => {
  // Intervals stay real; the wait for an answer is a timeout, which the test can run through at
  // once.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Each request puts its own resolver here, so calling it is the user's answer to the latest
  // question.
  let grant = () => {};
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(async (wanted) => {
    await new Promise<void>((resolve) => {
      grant = resolve;
    });
    const stream = await open.call(navigator.mediaDevices, wanted);
    tracks.push(...stream.getTracks());
    return stream;
  });
  press("#record");
  expect([status(), button().disabled]).toEqual(["Разрешите доступ к микрофону", true]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(notices).toEqual(["Разрешение микрофона не получено. Проверьте запрос доступа и повторите запись."]);
  vi.useRealTimers();
  grant();
  // The late stream is opened all the same, so its track has to be stopped, or the microphone
  // would stay on.
  await vi.waitFor(() => expect(tracks.map(({ readyState }) => readyState)).toEqual(["ended"]));

  press("#record");
  // Not awaited, because the button must be free at once, while the question is still open.
  void pauseVoice();
  expect([status(), button().disabled, button().dataset.recording]).toEqual(["", false, undefined]);
  grant();
  await vi.waitFor(() => expect(tracks.map(({ readyState }) => readyState)).toEqual(["ended", "ended"]));
  // Still the one notice from the timeout: ending the second attempt by `pauseVoice` says nothing.
  expect(notices).toHaveLength(1);
});
