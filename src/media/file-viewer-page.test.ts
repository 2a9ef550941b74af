/*
 * Runs the whole viewer page in a real document, with its server, saved copies and sent parts
 * replaced by small functions. `openPage` puts the page's markup into the document and starts the
 * viewer; a test then picks a file or changes how `conversation` answers, sends window events and
 * polls the status line. The tests cover what is shown for each format, who may see a file of a
 * conversation, what remains without a network, and how a file is saved. The document is shared,
 * so each test has to leave it without a shell.
 */
import { afterEach, expect, test, vi } from "vitest";
import { documentSaver } from "../../tests/native-shell/document-saver";
import { partsOf } from "../kit/parts";
import { ChunkedUploadSource } from "../outbox/upload-source";
import pageMarkup from "../pages/file-viewer.html?raw";
import { type FileViewerOptions, startFileViewer } from "./file-viewer-page";
import { zip } from "./zip-testing";

/**
 * Made before there is any page, so it has to look up each part at the time of the call.
 */
const find = partsOf(document);
const status = () => find("#status").textContent;
/**
 * Undefined while nothing is shown.
 */
const shown = () => find("#view").firstElementChild?.tagName.toLowerCase();
const save = () => find<HTMLAnchorElement>("#save");

afterEach(() => {
  // Tells the viewer that its page is being left while its elements still exist; they are removed
  // only after that.
  window.dispatchEvent(new PageTransitionEvent("pagehide"));
  delete window.QuilbaDocumentSave;
  find(".shell").remove();
});

function openPage(options: FileViewerOptions = {}): void {
  // A parsed document runs no scripts, so the viewer starts only through the call below, with the
  // options of the test.
  const shell = new DOMParser().parseFromString(pageMarkup, "text/html").querySelector(".shell");
  if (!shell) throw new Error("no page");
  document.body.append(shell);
  startFileViewer({
    source: null,
    // By default the device has nothing saved. A test replaces these functions through `options`,
    // which are spread last.
    readSaved: async () => null,
    openParts: async () => null,
    patienceMs: 100,
    ...options,
  });
}

function pick(file: File): void {
  // The files of an input can only be set from a file list, which a `DataTransfer` provides.
  // Setting them fires no event, so the change is sent by hand.
  const chosen = new DataTransfer();
  chosen.items.add(file);
  find<HTMLInputElement>("#pick").files = chosen.files;
  find("#pick").dispatchEvent(new Event("change"));
}

const picture = (): Promise<Blob> => {
  const canvas = new OffscreenCanvas(2, 2);
  // The context is never drawn on, but a browser may refuse to convert a canvas that has none.
  canvas.getContext("2d");
  return canvas.convertToBlob();
};
/**
 * Changes the title if it ever runs as a part of this page, which the tests of formats check at
 * their end.
 */
const script = "<script>document.title = 'harmed'</script>";
const unknown = / · Встроенный просмотр этого формата пока не поддерживается\./;

// Names and types disagree on purpose. "page.pdf" claims to be a PDF but doesn't begin with
// "%PDF-", and "video/a+xml" looks like a recording but is a document; neither may be shown.
// "long.csv" has 600,000 letters, of which 500,000 appear, and "large.txt" is one byte over 15
// MiB.
test.each<[name: string, type: string, content: BlobPart, element: string | undefined, status: RegExp]>([
  ["a.txt", "text/plain", "текст", "pre", /^a.txt$/],
  ["long.csv", "", "а".repeat(600_000), "pre", /^long.csv · Показаны первые 500 000 символов$/],
  ["a.pdf", "", "%PDF-1.7", "iframe", /^a.pdf · Если PDF не отображается/],
  ["page.pdf", "application/pdf", script, undefined, unknown],
  ["a.svg", "image/svg+xml", `<svg xmlns="http://www.w3.org/2000/svg">${script}</svg>`, undefined, unknown],
  ["a.html", "text/html", script, undefined, unknown],
  ["a.xml", "video/a+xml", script, undefined, unknown],
  ["a.doc", "application/msword", "", undefined, unknown],
  ["a.jpg", "image/jpeg", "no picture", undefined, /^Изображение не поддерживается браузером/],
  ["a.mp3", "", "no sound", undefined, /^Кодек не поддерживается браузером/],
  ["a.docx", "", "no package", undefined, /^Файл повреждён/],
  [
    "large.txt",
    "text/plain",
    new Uint8Array(15 * 1024 * 1024 + 1),
    undefined,
    /^large.txt · Встроенный просмотр — до 15 МБ/,
  ],
])("%s of the type %j", async (name, type, content, element, expected) => {
  openPage();
  pick(new File([content], name, { type }));
  // Polled, because a broken picture or sound is put on the page first and gives way to the
  // message only when the browser reports the error.
  await expect.poll(status).toMatch(expected);
  expect(shown()).toBe(element);
  // every file can be saved, and none opens as a page of this app
  expect([save().hidden, save().download]).toEqual([false, name]);
  // Reads the file back from its saving address: the type must be none, plain bytes or one of the
  // harmless formats, never a web page or an SVG.
  const reply = await fetch(save().href);
  expect(reply.headers.get("content-type") ?? "").toMatch(
    /^$|octet-stream|^application\/pdf$|^image\/jpeg$|^audio\/mpeg$/,
  );
  expect((await reply.blob()).size).toBe(new Blob([content]).size);
  expect(document.title).not.toBe("harmed");
});

test("a file without a telling name is known by its type", async () => {
  openPage();
  // The extension "bin" says nothing, so the type has to lead to the reader for docx. The package
  // holds only the one part with the text.
  const type = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
  const content = "<d><p><t>Привет</t></p></d>";
  pick(new File([await zip([{ path: "word/document.xml", content }])], "file.bin", { type }));
  await expect.poll(shown).toBe("p");
  expect(find("#view").textContent).toBe("Привет");
});

const source = "/api/chat-file?scope=chat&target=c&message=m";

/** A server that knows this account and this photo. Changing `line` changes how it answers. */
async function conversation(line: { owner?: string; delayMs?: number; isOff?: boolean; isClosed?: boolean } = {}) {
  const photo = await picture();
  const calls: string[] = [];
  const copy = new File([photo], "Ладога.png", { type: "image/png" });
  // `line` is handed out too, and each request reads it anew, so a test can cut the network or
  // change the account halfway.
  return {
    line,
    calls,
    source,
    // The copy belongs to "anna"; a request for any other owner finds nothing.
    readSaved: async (_: URL, owner = "anna") => (owner === "anna" ? { owner, file: copy } : null),
    async fetcher(url: string, options: RequestInit = {}) {
      const { pathname } = new URL(url, location.origin);
      const range = new Headers(options.headers).get("range");
      // Noted before the delay, so `calls` also holds requests that are still waiting for their
      // answer.
      calls.push(range ? `${pathname} ${range}` : pathname);
      await new Promise((resolve) => setTimeout(resolve, line.delayMs));
      // The order matters: without a network even the account can't be confirmed, while a closed
      // conversation still tells who is signed in.
      if (line.isOff) throw new TypeError("offline");
      if (pathname === "/api/me") return Response.json({ id: line.owner ?? "anna" });
      if (line.isClosed) return Response.json({ error: "" }, { status: 404 });
      // A header can't carry Cyrillic letters directly, so the name is percent-encoded as UTF-8.
      const headers = { "content-disposition": `inline; filename*=UTF-8''${encodeURIComponent("Ладога.png")}` };
      return new Response(photo, { headers });
    },
  };
}
const noCopy = { readSaved: async () => null };

test("a photo that the device has costs no second download", async () => {
  const world = await conversation();
  openPage(world);
  expect([status(), find("#main").ariaBusy]).toEqual(["Открываем…", "true"]);
  await expect.poll(shown).toBe("img");
  expect([status(), find("#main").ariaBusy]).toEqual(["Ладога.png", null]);
  // Asking for one byte is enough to learn that the server still gives access to the file.
  expect(world.calls).toEqual(["/api/me", "/api/chat-file bytes=0-0"]);
});

test("a photo that it doesn't have is downloaded for the confirmed account", async () => {
  const world = await conversation();
  openPage({ ...world, ...noCopy });
  await expect.poll(shown).toBe("img");
  // The account is asked for again after the download, because it may have changed in the
  // meantime.
  expect(world.calls).toEqual(["/api/me", "/api/chat-file", "/api/me"]);
});

test("on a slow line the device's copy comes first, and goes when the server closes it", async () => {
  // The server needs 400 ms and the page waits for 100, so the copy appears while the first
  // request is still open. The refusal that follows has to take it away again.
  const world = await conversation({ delayMs: 400, isClosed: true });
  openPage(world);
  await expect.poll(shown).toBe("img");
  expect(world.calls).toEqual(["/api/me"]);
  await expect.poll(status).toBe("Файл недоступен или доступ к переписке закрыт");
  expect([shown(), save().hidden]).toEqual([undefined, true]);
});

test("without a network the device's copy opens, and stays when the window comes back", async () => {
  const world = await conversation({ isOff: true });
  openPage(world);
  await expect.poll(shown).toBe("img");
  window.dispatchEvent(new Event("focus"));
  // The view is hidden at once, within the event, and comes back only after the new check.
  expect(find("#view").hidden).toBe(true);
  await expect.poll(() => find("#view").hidden).toBe(false);
  expect(status()).toBe("Ладога.png");
});

test("what the device has not saved waits for the network", async () => {
  const world = await conversation({ isOff: true });
  openPage({ ...world, ...noCopy });
  await expect.poll(status).toBe("Этот файл не сохранён для чтения без сети");
  world.line.isOff = false;
  // Nobody presses anything: the event alone makes the page try again.
  window.dispatchEvent(new Event("online"));
  await expect.poll(shown).toBe("img");
});

test("a file without a copy is hidden while nobody can confirm who looks", async () => {
  const world = await conversation();
  openPage({ ...world, ...noCopy });
  await expect.poll(shown).toBe("img");
  world.line.isOff = true;
  window.dispatchEvent(new Event("focus"));
  await expect.poll(status).toMatch(/^Связь прервана. Файл временно скрыт/);
  // The saving link is hidden along with the view, or the file could still be taken without a
  // confirmed account.
  expect([find("#view").hidden, save().hidden]).toEqual([true, true]);
  world.line.isOff = false;
  window.dispatchEvent(new Event("online"));
  await expect.poll(status).toBe("Ладога.png");
  expect([find("#view").hidden, save().hidden]).toEqual([false, false]);
});

/** A large file that was sent from this device and is kept in parts. */
const sentParts = (size: number) => {
  // The bytes are made when they are asked for, so a size costs no memory until it is read.
  const readRange = async (start: number, end: number) => new Uint8Array(end - start).fill(7).buffer;
  const file = new ChunkedUploadSource({ size, name: "Юбилей.mp4", type: "video/mp4", readRange });
  // Follows the same rule of ownership as `readSaved` above.
  return { openParts: async (_: URL, owner = "anna") => (owner === "anna" ? { owner, file } : null) };
};
const button = (text: string) =>
  [...document.querySelectorAll<HTMLButtonElement>(".top button")].find(({ textContent }) => textContent === text);

test("without a network a large file that was sent can be saved, by a place or as a download", async () => {
  const root = await navigator.storage.getDirectory();
  const place = await root.getFileHandle("Юбилей.mp4", { create: true });
  const picker = vi.fn(async () => place);
  // Has to be in place before the page starts and before the press. The mock stays replaceable, so
  // that the second save below can meet a picker that never answers.
  vi.stubGlobal("showSaveFilePicker", picker);
  const world = await conversation({ isOff: true });
  const size = 1024 * 1024;
  openPage({ ...world, ...noCopy, ...sentParts(size) });
  await expect.poll(status).toBe("Юбилей.mp4 · Сохранён на этом устройстве. Доступен без сети.");
  expect([shown(), save().hidden, button("Скачать через браузер")?.hidden]).toEqual([undefined, false, false]);
  save().click();
  // the browser opens its file picker only during the press itself
  expect(picker).toHaveBeenCalledOnce();
  expect(button("Отменить сохранение")?.hidden).toBe(false);
  await expect.poll(status).toBe("Файл сохранён в выбранную папку.");
  expect([(await place.getFile()).size, button("Отменить сохранение")?.hidden]).toEqual([size, true]);

  picker.mockImplementation(() => new Promise(() => undefined));
  save().click();
  button("Отменить сохранение")?.click();
  await expect.poll(status).toBe("Сохранение отменено.");
  button("Скачать через браузер")?.click();
  await expect.poll(status).toBe("Сохранение запрошено. Проверьте загрузки браузера.");
  vi.unstubAllGlobals();
});

// A refusal is an answer and not a lost connection, so the parts on this device don't stand in for
// the file.
test("what the server refuses is not given from the device", async () => {
  const world = await conversation({ isClosed: true });
  openPage({ ...world, ...noCopy, ...sentParts(1) });
  await expect.poll(status).toBe("Файл недоступен или доступ к переписке закрыт");
  expect(save().hidden).toBe(true);
});

test("when another window changes the account, the file goes; one of this device stays", async () => {
  // A channel doesn't hear its own messages, but another channel of the same name in this window
  // does, so this one can play the other window.
  const accounts = new BroadcastChannel("quilba-offline-owner");
  const world = await conversation();
  openPage(world);
  await expect.poll(shown).toBe("img");
  // The server changes first, so that a check caused by the message already meets the new account.
  world.line.owner = "boris";
  accounts.postMessage("boris");
  await expect.poll(status).toBe("Аккаунт изменился. Откройте файл заново из своей переписки.");
  expect([shown(), save().hidden]).toEqual([undefined, true]);

  const before = world.calls.length;
  pick(new File(["текст"], "a.txt"));
  await expect.poll(shown).toBe("pre");
  accounts.postMessage("anna");
  // A null key is what the browser sends when the whole storage is cleared.
  window.dispatchEvent(new StorageEvent("storage", { key: null }));
  window.dispatchEvent(new Event("focus"));
  // Gives a wrongly started request time to show up. A file picked from the device belongs to no
  // account, so none of the three events may hide it or call the server.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect([world.calls.length, find("#view").hidden, status()]).toEqual([before, false, "a.txt"]);
  accounts.close();
});

test("a file that is picked meanwhile is not replaced by a late answer", async () => {
  const world = await conversation({ delayMs: 200 });
  openPage({ ...world, ...noCopy });
  pick(new File(["текст"], "a.txt"));
  // Three requests of 200 ms run one after another and are noted when they start. The 300 ms below
  // therefore outlast the last answer.
  await expect.poll(() => world.calls.length).toBe(3);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect([shown(), status()]).toEqual(["pre", "a.txt"]);
});

test.each(["https://elsewhere.example/api/chat-file?a=1", "/api/me", "javascript:alert(1)"])(
  "%s is no file of a conversation",
  async (address) => {
    const world = await conversation();
    openPage({ ...world, source: address });
    // Checked without polling: the address is refused before anything is requested.
    expect(status()).toBe("Недопустимый адрес файла");
    expect(world.calls).toEqual([]);
  },
);

test("a large file is left to the browser's downloads; the shell takes it from the page", async () => {
  const world = await conversation();
  // 16 MiB of a text file: its format could be shown, so only the size stands in the way.
  const large = new Response(new Uint8Array(16 * 1024 * 1024), {
    headers: { "content-disposition": 'filename="a.txt"' },
  });
  const bytes = await large.blob();
  // A body can be read only once, so each request gets a new response made from the same blob.
  const fetcher: typeof world.fetcher = async (url, options) =>
    url.endsWith("/api/me") ? world.fetcher(url, options) : new Response(bytes, { headers: large.headers });
  openPage({ source, fetcher });
  await expect.poll(status).toMatch(/^a.txt · Встроенный просмотр — до 15 МБ/);
  expect(save().href).toBe(`${location.origin}${source}&download=1`);

  find(".shell").remove();
  // The shell must be there before the page starts the second time.
  documentSaver();
  openPage({ source, fetcher });
  await expect.poll(() => save().href).toMatch(/^blob:/);
  // The second press comes while the first save is running and must not start another: one length
  // is expected below.
  save().click();
  save().click();
  // The wait is long because 16 MiB cross to the shell in many small pieces.
  await expect.poll(status, { timeout: 20_000 }).toBe("a.txt · Сохранено в выбранную вами папку.");
  expect(window.phone.documents.saved.map(({ bytes: { length } }) => length)).toEqual([bytes.size]);
  const reopen = find<HTMLButtonElement>("#status + button");
  reopen.click();
  await expect.poll(status).toBe("a.txt · Запрошено открытие файла в приложении устройства.");
  expect(window.phone.documents.opened).toEqual(["a.txt"]);
  // The button to open belongs to the saved file, so it goes when another one is picked.
  pick(new File([""], "b.txt"));
  expect(reopen.hidden).toBe(true);
});
