/*
 * Drives the attachment dialog in a real browser, pressing its buttons by their accessible names
 * and reading its status line. The browser's own camera and recorder do the work; the wrappers set
 * up before a test only note the streams and recorders they produce. The message field, the
 * recovery copy and the address book are fakes, so a test decides when a file is taken, refused or
 * left pending. The lists, the mocks and the page are shared between tests and have to be reset
 * before each of them. Much here settles later than a click, hence the polling before the final
 * checks.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { dismiss } from "../kit/dialogs";
import { fill, html } from "../kit/html";
import { contactDraft } from "./attachment-menu";
import { MEDIA_BYTES } from "./media-policy";
import { openAttachmentMenu } from "./message-attachments";

/**
 * The data attributes name the conversation and come back as the detail of the recovery event. The
 * hidden file input matters for the property that is set on it before each test.
 */
const conversation = html`<form data-owner="anna" data-scope="chat" data-target="boris">
  <input id="chatUpload" type="file" hidden><textarea id="messageInput"></textarea></form>`;

/**
 * Every stream that the wrapped getUserMedia hands out. The wrappers hold on to this very array,
 * so it is emptied through its length.
 */
const streams: MediaStream[] = [];
const recorders: MediaRecorder[] = [];
/**
 * Takes the place of the message field: true means the file was taken, false that it was refused.
 * The second argument is the token of the recovery copy.
 */
const attach = vi.fn<(file: File, recording?: string) => Promise<boolean>>();
const announced = vi.fn();
/**
 * One handle serves all tests, so call counts are only meaningful because the mocks are cleared
 * before each test.
 */
const copy = {
  token: "film-1",
  checkpoint: vi.fn(async () => true),
  finish: vi.fn(async () => null),
  discard: vi.fn(async () => true),
};
const recovery = { start: vi.fn(async () => copy) };

const text = () => document.querySelector("#messageInput") as HTMLTextAreaElement;
const dialog = () => document.querySelector<HTMLDialogElement>(".attach");
const status = () => dialog()?.querySelector("[role=status]")?.textContent;
/**
 * Also true while no stream has been opened, so a test must first make sure that there was one.
 */
const isReleased = () => streams.every((stream) => !stream.active);

const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

/**
 * Returns only after the first checkpoint. recordMedia makes none until it holds more than 300
 * bytes, so from here on there is a film worth attaching.
 */
async function startFilm(): Promise<void> {
  openAttachmentMenu({ api: async () => [], recovery });
  await press("Видео");
  await press("Начать запись");
  await expect.poll(() => dialog()?.dataset.recording).toBe("1");
  await expect.poll(() => copy.checkpoint.mock.calls.length).toBeGreaterThan(0);
}

/**
 * Runs the callback of the 60-second timer at once instead of waiting for it. The spy on
 * setTimeout lets calls through, so shorter timers keep working as usual.
 */
function endMinute(): void {
  const [end] = vi.mocked(window.setTimeout).mock.calls.find(([, ms]) => ms === 60_000) ?? [];
  if (typeof end === "function") end();
}

/**
 * An own property on the document covers the browser's getter. It has to be configurable, or it
 * could not be deleted after the test.
 */
function setHidden(isHidden: boolean): void {
  Object.defineProperty(document, "hidden", { configurable: true, value: isHidden });
  document.dispatchEvent(new Event("visibilitychange"));
}

/**
 * Taken before the spy is installed, which would otherwise call itself. Bound, because the
 * browser's method needs its MediaDevices object as `this`.
 */
const getUserMedia = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);

beforeEach(() => {
  fill(document.body, conversation);
  const upload = document.querySelector("#chatUpload") as HTMLInputElement;
  // A reset, not just a clearing: it also drops return values that an earlier test left behind,
  // such as a promise held open.
  upload.quilbaAttachFile = attach.mockReset().mockResolvedValue(true);
  vi.clearAllMocks();
  streams.length = 0;
  recorders.length = 0;
  // Only listens. Its calls are searched for the minute's timer.
  vi.spyOn(window, "setTimeout");
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(async (wanted) => {
    const stream = await getUserMedia(wanted);
    streams.push(stream);
    return stream;
  });
  vi.stubGlobal(
    "MediaRecorder",
    class extends MediaRecorder {
      /**
       * The base class is looked up before the global is replaced, so this extends the browser's
       * own recorder. Keeping the instance lets tests read its bit rates and send it events.
       */
      constructor(stream: MediaStream, options?: MediaRecorderOptions) {
        super(stream, options);
        recorders.push(this);
      }
    },
  );
  window.addEventListener("quilba-video-recovery-updated", announced);
});
afterEach(() => {
  window.removeEventListener("quilba-video-recovery-updated", announced);
  // Uncovers the browser's own getter again; otherwise the following tests would run on a page
  // that counts as hidden.
  Reflect.deleteProperty(document, "hidden");
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

describe("a film from the camera", () => {
  // Each row has a way to end the film and the status expected while it is being attached. The
  // lost camera has no status to check.
  test.each<[string, () => unknown, string?]>([
    ["its button", () => press("Остановить и прикрепить"), "Завершаем запись и прикрепляем видео…"],
    ["Back", () => dismiss(dialog() as HTMLDialogElement), "Завершаем запись и прикрепляем видео…"],
    ["a hidden page", () => setHidden(true), "Запись остановлена при уходе в фон. Подготавливаем вложение."],
    [
      "a call",
      () => window.dispatchEvent(new Event("quilba-call-starting")),
      "Запись остановлена при уходе в фон. Подготавливаем вложение.",
    ],
    ["a minute", endMinute, "Завершаем запись и прикрепляем видео…"],
    ["a lost camera", () => streams[0]?.getTracks().map((track) => track.stop())],
  ])("that %s ends is in the composer", async (_, end, words) => {
    await startFilm();
    // called as soon as the recorder has something, even before the test waits for it
    let take = () => {};
    // The promise stays pending, which keeps the dialog open until its status has been read. Its
    // callback runs at once, so `take` is already the real one when the film ends.
    attach.mockReturnValue(new Promise((resolve) => (take = () => resolve(true))));
    await end();
    if (words) expect(status()).toBe(words);
    take();
    await expect.poll(dialog).toBeNull();
    const film = attach.mock.calls[0]?.[0];
    expect(film).toMatchObject({ name: "video.webm", type: expect.stringMatching(/^video\/webm/) });
    expect(film?.size).toBeGreaterThan(1000);
    expect(attach).toHaveBeenCalledWith(film, copy.token);
    const { videoBitsPerSecond = 0, audioBitsPerSecond = 0 } = recorders[0] ?? {};
    // A full minute has to fit into one message. With the 15 MiB that the messages speak of, that
    // is 125,829,120 bits, so both rates together must stay below 2,097,152 bits per second.
    expect((videoBitsPerSecond + audioBitsPerSecond) * 60).toBeLessThan(MEDIA_BYTES * 8);
    // the last copy is the whole film, and it is removed when the film is attached
    expect(copy.checkpoint).toHaveBeenLastCalledWith(expect.objectContaining({ size: film?.size }));
    expect([copy.discard.mock.calls.length, announced.mock.calls.length]).toEqual([1, 2]);
    expect(announced.mock.calls[0]?.[0].detail).toEqual({ owner: "anna", scope: "chat", target: "boris" });
    expect(isReleased()).toBe(true);
  });

  test("that no message can carry stays on the device up to there", async () => {
    await startFilm();
    // Exactly the limit, which alone would not stop recordMedia, since it stops above it. The
    // bytes already recorded by the camera tip it over.
    const data = new Blob([new Uint8Array(MEDIA_BYTES)]);
    const copies = copy.checkpoint.mock.calls.length;
    recorders[0]?.dispatchEvent(new BlobEvent("dataavailable", { data }));
    await expect.poll(status).toBe("Видео превышает 15 МиБ. Сохранившаяся часть доступна для восстановления.");
    expect([attach, copy.discard].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
    // recordMedia makes no copy of a recording above the limit, so the stored one remains the last
    // that was small enough.
    expect(copy.checkpoint).toHaveBeenCalledTimes(copies);
    dismiss(dialog() as HTMLDialogElement);
    await expect.poll(dialog).toBeNull();
  });

  test("that the composer does not take waits in the dialog", async () => {
    // Three attempts in a row: refused, failed, and then taken by the default set before each
    // test.
    attach.mockResolvedValueOnce(false).mockRejectedValueOnce(new Error("no room"));
    await startFilm();
    await press("Остановить и прикрепить");
    await expect.poll(status).toBe("Не удалось прикрепить видео. Запись остаётся здесь — повторите попытку.");
    await press("Повторить прикрепление");
    await expect.poll(status).toBe("Сохранить видео пока не удалось. Повторите попытку.");
    expect(copy.discard).not.toHaveBeenCalled();
    await press("Повторить прикрепление");
    await expect.poll(dialog).toBeNull();
    // A set compares files by identity, so a size of 1 means that all attempts offered the same
    // film and none was built anew.
    expect(new Set(attach.mock.calls.map(([film]) => film)).size).toBe(1);
    expect(copy.discard).toHaveBeenCalledOnce();
  });

  test("whose conversation was left is kept for its return", async () => {
    await startFilm();
    // Replacing the page removes the form, and with it the conversation that the film was meant
    // for.
    fill(document.body, html`<p>Чаты</p>`);
    await expect.poll(() => announced.mock.calls.length).toBe(2);
    expect([attach, copy.discard].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
    // The copy is finished rather than discarded, so it can still be recovered, and the camera is
    // let go.
    expect([copy.finish.mock.calls.length, isReleased()]).toEqual([1, true]);
  });

  test("does not begin while the copy of an earlier one waits", async () => {
    const refusal = "Сначала восстановите прежнюю незавершённую видеозапись";
    recovery.start.mockRejectedValueOnce(new Error(refusal));
    openAttachmentMenu({ api: async () => [], recovery });
    await press("Видео");
    await press("Начать запись");
    await expect.poll(status).toBe(refusal);
    // The refusal has to come before a recorder is created, or a new film could run beside the
    // copy that is still waiting.
    expect(recorders).toEqual([]);
  });
});

describe("the camera", () => {
  test("makes room for a call, and a place that is being chosen waits for its end", async () => {
    const call = () => window.dispatchEvent(new Event("quilba-call-starting"));
    openAttachmentMenu({ api: async () => [], recovery });
    await press("Местоположение");
    call();
    // Choosing a place needs no camera, so the call leaves the dialog open. With the camera
    // showing, the same event closes it.
    expect(dialog()?.open).toBe(true);
    await press("Камера");
    await expect.poll(() => dialog()?.querySelector("video")).toBeTruthy();
    call();
    await expect.poll(dialog).toBeNull();
    expect(isReleased()).toBe(true);
  });

  test("takes a photo as large as it sees", async () => {
    // The first photo is refused, so the dialog stays open and the second press can be tested. The
    // photo examined below is therefore the second one.
    attach.mockResolvedValueOnce(false);
    openAttachmentMenu({ api: async () => [], recovery });
    await press("Камера");
    await press("Сделать фото");
    await expect.poll(() => attach.mock.calls.length).toBe(1);
    // the message field explains itself why it refuses the file
    const frame = streams[0]?.getVideoTracks()[0]?.getSettings().width;
    await press("Сделать фото");
    await expect.poll(dialog).toBeNull();
    const photo = attach.mock.calls[1]?.[0] as File;
    expect(photo).toMatchObject({ name: "photo.jpg", type: "image/jpeg" });
    const { width } = await createImageBitmap(photo);
    expect(width).toBe(frame);
    // The empty list shows that a photo does not ask for the microphone.
    expect([isReleased(), streams[0]?.getAudioTracks()]).toEqual([true, []]);
  });

  test("changes between photo and film without a word of failure", async () => {
    openAttachmentMenu({ api: async () => [], recovery });
    for (const [item, button] of [
      ["Камера", "Сделать фото"],
      ["Видео", "Начать запись"],
    ] as const) {
      await press(item);
      await expect.poll(() => dialog()?.querySelector(".primary")?.textContent).toBe(button);
    }
    // The first stream was released and the second is running. The empty status below shows that
    // ending the first was not reported as an error.
    await expect.poll(() => streams.map(({ active }) => active)).toEqual([false, true]);
    expect(status()).toBe("");
  });

  test("that can't film leaves no button for a photo of nothing", async () => {
    openAttachmentMenu({ api: async () => [], recovery });
    await press("Камера");
    await expect.poll(() => dialog()?.querySelector("video")).toBeTruthy();
    // Set only once the first picture is there, so that the failure meets the request for the film
    // and not the one for the photo.
    vi.mocked(navigator.mediaDevices.getUserMedia).mockRejectedValueOnce(new DOMException("busy", "NotReadableError"));
    await press("Видео");
    await expect.poll(status).toMatch(/^Микрофон или камера сейчас недоступны/);
    expect(dialog()?.querySelector("video, .primary")).toBeNull();
  });

  test("that comes after the dialog has closed is released", async () => {
    openAttachmentMenu({ api: async () => [], recovery });
    await press("Камера");
    setHidden(true);
    // The stream has to arrive first, because an empty list would count as released.
    await expect.poll(() => streams.length).toBe(1);
    await expect.poll(isReleased).toBe(true);
    expect(dialog()).toBeNull();
  });

  // The last column is the heading of the permission help. It is undefined where no help appears:
  // only a denied permission brings it up, not a missing or busy camera.
  test.each([
    ["Камера", "NotAllowedError", /^Камера запрещена\./, "Доступ к камере"],
    ["Видео", "NotAllowedError", /^Приложение не получило доступ\./, "Доступ к камере и микрофону"],
    ["Камера", "NotFoundError", /^Телефон не обнаружил/, undefined],
    ["Видео", "NotReadableError", /^Микрофон или камера сейчас недоступны\./, undefined],
  ])("%s: %s is explained", async (item, name, words, help) => {
    vi.mocked(navigator.mediaDevices.getUserMedia).mockRejectedValueOnce(new DOMException("denied", name));
    openAttachmentMenu({ api: async () => [], recovery });
    await press(item);
    await expect.poll(status).toMatch(words);
    expect(document.querySelector("[data-quilba-permission] h2")?.textContent).toBe(help);
  });

  test("stands aside from a call, and from a browser that can only film what nobody takes", async () => {
    openAttachmentMenu({ api: async () => [], recovery });
    vi.spyOn(MediaRecorder, "isTypeSupported").mockImplementation((type) => type.startsWith("video/mp4"));
    await press("Видео");
    expect(status()).toBe("Запись видео не поддерживается. Выберите видео из галереи.");
    window.quilbaCallInProgress = () => true;
    await press("Камера");
    expect(status()).toBe("Завершите звонок перед записью с камеры. Готовый файл можно выбрать из галереи.");
    delete window.quilbaCallInProgress;
    // Neither refusal went as far as opening a camera.
    expect(streams).toEqual([]);
  });
});

describe("a contact", () => {
  const api = async () => [
    { name: "Борис", phone: "+79161234567", email: "" },
    { name: "Вера", phone: "", email: "vera@example.org" },
  ];

  test("is found and added to what was written", async () => {
    text().value = "Позвони ему";
    openAttachmentMenu({ api, recovery });
    await press("Контакт");
    await expect.poll(() => dialog()?.querySelectorAll(".choice").length).toBe(2);
    const search = dialog()?.querySelector("input") as HTMLInputElement;
    // Includes the line for an empty result, so a search without a match yields just that line.
    // Hidden rows are filtered out by what the browser really shows.
    const shown = () =>
      [...(dialog()?.querySelectorAll(".choice, [data-view] p") ?? [])].filter((row) => row.checkVisibility());
    // Upper case finds "Вера", digits from the middle of +79161234567 find "Борис", and clearing
    // the field brings both back.
    for (const [wanted, names] of [
      ["ВЕР", ["Вера"]],
      ["916", ["Борис"]],
      ["Глеб", ["Контактов не найдено"]],
      ["", ["Борис", "Вера"]],
    ] as const) {
      search.value = wanted;
      search.dispatchEvent(new Event("input"));
      expect(shown().map(({ textContent }) => textContent)).toEqual(names);
    }
    await press("Борис");
    expect(text().value).toBe("Позвони ему\nКонтакт: Борис\nТелефон: +79161234567");
    await expect.poll(dialog).toBeNull();
  });

  test("that comes late does not cover the camera", async () => {
    // Holds the address book back until the camera is open again. An answer to the outdated choice
    // must not replace the camera's view.
    let answer: (contacts: object[]) => void = () => undefined;
    const book = new Promise<object[]>((resolve) => {
      answer = resolve;
    });
    openAttachmentMenu({ api: () => book, recovery });
    await press("Камера");
    await expect.poll(() => dialog()?.querySelector("video")).toBeTruthy();
    await press("Контакт");
    expect(dialog()?.querySelector("video, .primary")).toBeNull();
    await press("Камера");
    await expect.poll(() => dialog()?.querySelector("video")).toBeTruthy();
    answer(await api());
    await book;
    await press("Сделать фото");
    await expect.poll(() => attach.mock.calls.length).toBe(1);
  });

  test("has no room in a full message", async () => {
    // 3999 letters leave too little room for the two lines of the contact. The text has to stay as
    // it was, neither cut nor partly extended.
    text().value = "а".repeat(3999);
    openAttachmentMenu({ api, recovery });
    await press("Контакт");
    await press("Вера");
    expect(status()).toBe("Сообщение слишком длинное. Сначала отправьте текущий текст.");
    expect(text().value).toHaveLength(3999);
  });

  // Null stands for an error. The name is trimmed and required, a phone or an email must come with
  // it, and 101 letters are too many for a name.
  test.each([
    [{ name: " Вера ", email: "vera@example.org" }, "Контакт: Вера\nПочта: vera@example.org"],
    [{ name: "Вера" }, null],
    [{ phone: "+79161234567" }, null],
    [{ name: "В".repeat(101), phone: "+79161234567" }, null],
  ])("%j", (contact, draft) => {
    if (draft) expect(contactDraft(contact)).toBe(draft);
    else expect(() => contactDraft(contact)).toThrow("Контакт не содержит корректного телефона или почты");
  });
});
