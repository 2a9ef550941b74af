/*
 * Runs the avatar dialog in a real browser, with getUserMedia replaced by streams drawn on a
 * canvas. Before each test the dialog is opened for a fresh file field, whose change handler notes
 * the photo and whether the dialog was still open. The streams are collected, so that a test can
 * tell which cameras are on and whether they were released. The tests go from taking a photo over
 * overtaken and failed openings to the ways of closing.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { chooseAvatarSource } from "./avatar-source";

const streams: MediaStream[] = [];
const chosen = vi.fn();

let owner: Lifetime;
let field: HTMLInputElement;

const dialog = () => document.querySelector<HTMLDialogElement>('[aria-label="Моя аватарка"]');
const status = () => dialog()?.querySelector("[role=status]")?.textContent;
/**
 * Also true while no stream exists, so a test has to make sure first that one was opened.
 */
const isReleased = () => streams.every((stream) => !stream.active);

const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

/**
 * A drawn picture serves as the camera: the width of the browser's own test camera depends on tests that run beside this
 * one.
 */
async function openCamera(width = 640): Promise<MediaStream> {
  // a real camera takes a moment to open, too
  await new Promise((resolve) => setTimeout(resolve, 50));
  const picture = Object.assign(document.createElement("canvas"), { width, height: (width * 3) / 4 });
  const pen = picture.getContext("2d");
  const stream = picture.captureStream();
  // A canvas stream gives frames only when something is drawn, so the drawing is repeated until
  // the stream is stopped.
  const timer = setInterval(() => {
    pen?.fillRect(0, 0, width, width);
    if (!stream.active) clearInterval(timer);
  }, 50);
  streams.push(stream);
  return stream;
}

const camera = () => vi.mocked(navigator.mediaDevices.getUserMedia);

beforeEach(() => {
  streams.length = 0;
  chosen.mockReset();
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(() => openCamera());
  owner = createLifetime();
  field = elementOf(html`<input type="file" hidden>`) as HTMLInputElement;
  document.body.append(field);
  // Notes the state of the dialog at the moment of the change, since the dialog must be closed
  // before the field gets its photo.
  field.onchange = () => chosen(dialog()?.open, field.files?.[0]);
  chooseAvatarSource(field, owner);
});
afterEach(() => {
  // Ending the owner closes the dialog and with it the camera, which has to come before the page
  // is emptied.
  owner.end();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

test.each([
  [640, 640],
  [1920, 1280],
])("a camera of %i pixels gives a photo of %i", async (width, expected) => {
  // A width of 1920 is cut to 1280, while 640 stays and is not enlarged.
  camera().mockImplementation(() => openCamera(width));
  await press("Снять камерой");
  await press("Сделать снимок");
  await expect.poll(() => chosen.mock.calls.length).toBe(1);
  const [open, photo] = chosen.mock.calls[0] ?? [];
  expect(photo).toMatchObject({ name: "avatar.jpg", type: "image/jpeg" });
  expect([open, isReleased(), (await createImageBitmap(photo)).width]).toEqual([false, true, expected]);
});

test("only the camera that was asked for last is on", async () => {
  await press("Снять камерой");
  await press("Перевернуть камеру");
  await press("Снять камерой");
  // A canvas stream reports no side, hence the words that name none.
  await expect.poll(status).toBe("Камера включена. Проверьте изображение перед снимком.");
  await expect.poll(() => streams.map(({ active }) => active)).toEqual([false, false, true]);
  // The front camera is only preferred, the back one demanded, so that a device cannot quietly
  // give the front one in its place.
  const sides = [{ ideal: "user" }, { exact: "environment" }, { ideal: "user" }];
  const wanted = sides.map((facingMode) => [{ audio: false, video: expect.objectContaining({ facingMode }) }]);
  expect(camera().mock.calls).toEqual(wanted);
});

test("a symbol takes the place of a camera that is still opening", async () => {
  await press("Снять камерой");
  await press("Создать аватарку");
  // The stream comes about 50 ms after it was asked for, when the symbol may have taken over
  // already. Waiting for it first keeps the next check from passing on an empty list.
  await expect.poll(() => streams.length).toBe(1);
  await expect.poll(isReleased).toBe(true);
  expect(status()).toBe("Конструктор из символа и фона — без ИИ и отправки фотографии.");
  await press("Выбрать аватарку");
  await expect.poll(() => chosen.mock.calls.length).toBe(1);
  expect((await createImageBitmap(chosen.mock.calls[0]?.[1])).width).toBe(320);
});

const failure = (name: string) => new DOMException("no", name);

test.each([
  ["NotAllowedError", "Камера запрещена. Разрешите её для QUILBA в настройках приложения или браузера."],
  ["NotReadableError", expect.stringMatching(/^Микрофон или камера сейчас недоступны/)],
])("%s is explained", async (name, words) => {
  camera().mockRejectedValueOnce(failure(name));
  await press("Снять камерой");
  await expect.poll(status).toEqual(words);
  const help = () => document.querySelector("[data-quilba-permission] h2")?.textContent;
  if (name === "NotAllowedError") await press("Настроить доступ к камере");
  // The help appears only after its button was pressed, which the test does for a refusal alone.
  expect(help()).toBe(name === "NotAllowedError" ? "Доступ к камере" : undefined);
});

test("a phone without a back camera still has the front one", async () => {
  await press("Снять камерой");
  // Only the next request fails, which is the one for the back camera; the front one then opens as
  // usual.
  camera().mockRejectedValueOnce(failure("OverconstrainedError"));
  await press("Перевернуть камеру");
  await expect.poll(status).toBe("Задняя камера недоступна. Выберите фронтальную или фото из галереи.");
  await press("Открыть фронтальную камеру");
  await press("Сделать снимок");
  await expect.poll(() => chosen.mock.calls.length).toBe(1);
});

test("it stands aside from a call and a recording", async () => {
  // A button with this mark counts as a recording in progress.
  const mark = elementOf(html`<button data-recording="1"></button>`);
  document.body.append(mark);
  await press("Снять камерой");
  await expect.poll(status).toBe("Камера сейчас занята звонком или записью.");
  mark.remove();
  await press("Снять камерой");
  await press("Сделать снимок");
  // One stream in all: the first press was turned down before any camera was asked for.
  expect(streams).toHaveLength(1);
});

test.each<[string, () => void]>([
  ["a call", () => window.dispatchEvent(new Event("quilba-call-starting"))],
  ["the end of the form below", () => owner.end()],
  ["a press beside it", () => dialog()?.dispatchEvent(new MouseEvent("click", { clientX: 1, clientY: 1 }))],
  ["its own cross", () => dialog()?.querySelector<HTMLElement>("[data-close]")?.click()],
])("%s closes it, and the camera", async (_, end) => {
  await press("Снять камерой");
  // The video appears only after the stream was opened, so there is a camera to release when the
  // dialog ends.
  await expect.poll(() => dialog()?.querySelector("video")).toBeTruthy();
  end();
  await expect.poll(dialog).toBeNull();
  // The camera was opened once and released, and the field got no photo.
  expect([streams.length, isReleased(), chosen.mock.calls.length]).toEqual([1, true, 0]);
});
