/*
 * Follows messages from their download to the chooser, with a fake fetcher in place of the server.
 * Tests queue responses in `answers`, look at the requests in `asked`, and flip `isCurrent` to act
 * as someone who leaves the conversation midway. The first half covers the payload and its limits,
 * the next part the browser's chooser, and the rest the phone's cache folder and what stays in it.
 */
import { beforeEach, expect, test } from "vitest";
import { sharePlugins } from "../../tests/native-shell/share-plugins";
import { bytesDigest } from "../kit/text-digest";
import { prepareMessageShare, type ShareableMessage, sharePreparedMessage } from "./message-external-share";
import { createNativeMessageShare } from "./message-native-share";
import { prepareShare } from "./message-share";

/** Shares messages with other apps, through the phone of tests/native-shell or the browser's own chooser. */

const mebibyte = 1024 * 1024;
const text = (body: string): ShareableMessage => ({ body, media: null });
const attached = (more: Partial<ShareableMessage> = {}): ShareableMessage => ({ body: "", media: "f", ...more });

let isCurrent: boolean;
let asked: [url: string, options: RequestInit | undefined][];
/** Answers for the attachments, in the order of the requests. */
let answers: (() => Response | Promise<Response>)[];

const options = {
  owner: "anna" as string | null,
  // Read anew at each call, so a test can change the variable while a share is under way.
  isCurrent: () => isCurrent,
  urlFor: () => "/api/chat-file?message=m1",
  async fetcher(url: string, init?: RequestInit) {
    asked.push([url, init]);
    // Without a queued answer the attachment is "файл", four Cyrillic letters and so 8 bytes, sent
    // as a PNG.
    return answers.shift()?.() ?? new Response("файл", { headers: { "content-type": "image/png" } });
  },
};

/** A file that arrives in pieces of a mebibyte and never states its size. */
const endless = (onPiece: () => void) =>
  new Response(
    new ReadableStream({
      // The stream asks for a piece when its reader has room for one, so the count of pieces shows
      // how soon the reading stopped. It is never closed: only the reader can end it.
      pull(controller) {
        onPiece();
        controller.enqueue(new Uint8Array(mebibyte));
      },
    }),
  );

beforeEach(() => {
  isCurrent = true;
  asked = [];
  answers = [];
  sharePlugins();
});

test("texts are joined, attachments follow in their order", async () => {
  answers = [
    () => new Response("звук"),
    () => new Response("%PDF-", { headers: { "content-type": "application/pdf" } }),
  ];
  const payload = await prepareMessageShare(
    [text("Раз"), attached({ body: "Два", media_mime: "audio/mp4" }), attached({ filename: "a\\б/в\u202e.pdf" })],
    options,
  );
  expect(payload.text).toBe("Раз\n\nДва");
  // "звук" takes 8 bytes in UTF-8. The first file has no name and gets one from its position and
  // type. In the second, the backslash, the slash and the invisible U+202E each become an
  // underscore, and its type comes from the response.
  expect(payload.files?.map(({ name, type, size }) => [name, type, size])).toEqual([
    ["Сообщение-1.m4a", "audio/mp4", 8],
    ["a_б_в_.pdf", "application/pdf", 5],
  ]);
  expect(asked[0]).toMatchObject([
    `${location.origin}/api/chat-file?message=m1`,
    { headers: { "x-quilba-account": "anna" }, redirect: "manual" },
  ]);
  // A message with no words and no file gives no fields at all, not an empty text.
  expect(await prepareMessageShare([text("")], options)).toEqual({});
});

test("a long name keeps the end that tells what the file is", async () => {
  const payload = await prepareMessageShare([attached({ media_name: `${"Ы".repeat(230)}.jpeg` })], options);
  // Of the 180 characters allowed, ".jpeg" takes 5, which leaves 175 for the letters.
  expect(payload.files?.[0]?.name).toBe(`${"Ы".repeat(175)}.jpeg`);
});

/**
 * A function rather than a ready promise, so the rejection arises only when the fetcher is called.
 * The browser's own English text must not reach the user.
 */
const noAnswer = () => Promise.reject(new TypeError("Failed to fetch"));
test.each<
  [
    name: string,
    messages: ShareableMessage[],
    expected: string,
    more?: object,
    answer?: () => Response | Promise<Response>,
  ]
>([
  ["nothing", [], "Для внешней пересылки выберите от 1 до 20 сообщений"],
  ["21 messages", Array(21).fill(text("а")), "Для внешней пересылки выберите от 1 до 20 сообщений"],
  ["a deleted one", [text("а"), { ...text("б"), deleted: 1 }], "Удалённое сообщение нельзя переслать"],
  ["no account", [text("а")], "Переписка изменилась. Выберите сообщение заново.", { owner: null }],
  ["a file elsewhere", [attached()], "Неподдерживаемый адрес вложения", { urlFor: () => "https://example.com/a" }],
  ["a refusal", [attached()], "Вложение недоступно для пересылки", {}, () => new Response("", { status: 403 })],
  ["no network", [attached()], "Не удалось связаться с сервером. Проверьте интернет и повторите.", {}, noAnswer],
  [
    "no copy",
    [attached()],
    "Не удалось связаться с сервером. Проверьте интернет и повторите.",
    {},
    () => new Response("", { status: 503 }),
  ],
  [
    "silence",
    [attached()],
    "Не удалось связаться с сервером. Проверьте интернет и повторите.",
    { silenceMs: 50 },
    () => new Promise(() => {}),
  ],
])("%s cannot be shared", async (_, messages, expected, more = {}, answer = undefined) => {
  // Rows without an answer fail before any request is made, so they need none.
  if (answer) answers = [answer];
  await expect(prepareMessageShare(messages, { ...options, ...more })).rejects.toThrow(expected);
});

test("all attachments together have 30 MiB, whatever the server says of them", async () => {
  let pieces = 0;
  const count = () => {
    pieces += 1;
  };
  const tooLarge = "Выберите вложения общим размером до 30 МБ";
  // The first file leaves 10 MiB, so the eleventh piece of the second goes over the limit. The
  // bound of 15 allows for pieces fetched ahead.
  const half = () => new Response(new Uint8Array(20 * mebibyte));
  answers = [half, () => endless(count)];
  await expect(prepareMessageShare([attached(), attached()], options)).rejects.toThrow(tooLarge);
  expect(pieces).toBeLessThan(15);

  pieces = 0;
  // The stated length is 30 MiB plus one byte. The file has to be refused by that number, before
  // its pieces add up to the limit.
  answers = [() => new Response(endless(count).body, { headers: { "content-length": "31457281" } })];
  await expect(prepareMessageShare([attached()], options)).rejects.toThrow(tooLarge);
  expect(pieces).toBeLessThan(3);
});

test("whoever goes on to another conversation downloads no more", async () => {
  let pieces = 0;
  answers = [
    () =>
      endless(() => {
        pieces += 1;
        // The conversation changes while the third piece is produced. The check made as pieces
        // arrive must then stop the reading, give or take a few that were pulled ahead.
        isCurrent = pieces < 3;
      }),
  ];
  await expect(prepareMessageShare([attached()], options)).rejects.toThrow("Переписка изменилась.");
  expect(pieces).toBeLessThan(6);
});

const photo = new File(["фото"], "Ладога.png", { type: "image/png" });
const opened = async () => {};
const unsupported = "Этот вариант приложения не поддерживает пересылку файлов.";

test.each([
  ["a browser without a chooser", {}, { text: "а", files: [photo] }, unsupported],
  ["one that has only words to give", {}, { text: "а" }, "Скопируйте текст"],
  ["one that takes no files", { share: opened }, { files: [photo] }, unsupported],
  ["one that refuses these", { share: opened, canShare: () => false }, { files: [photo] }, unsupported],
])("%s says so", async (_, navigatorObject, payload, expected) => {
  await expect(sharePreparedMessage(payload, { isCurrent: () => true, navigatorObject })).rejects.toThrow(expected);
});

test("the browser's chooser opens within the press", () => {
  const shared: unknown[] = [];
  const navigatorObject = { share: async (data?: ShareData) => void shared.push(data), canShare: () => true };
  // Not awaited on purpose: the next line sees the chooser's data only if `share` was called
  // synchronously, within the press.
  void sharePreparedMessage({ text: "а", files: [photo] }, { isCurrent: () => true, navigatorObject });
  expect(shared).toEqual([{ text: "а", files: [photo] }]);
});

const phone = () => window.phone.sharing;
const dayMs = 24 * 60 * 60 * 1000;
const folder = "quilba-message-share";

/**
 * The clock both stamps the names of new files and judges the age of old ones, so a later clock
 * makes a day pass at once.
 */
function native(clock: () => number = Date.now) {
  const { filesystem, share } = window.QuilbaPlugins ?? {};
  if (!filesystem || !share) throw new Error("no phone");
  return createNativeMessageShare({ filesystem, share, isCurrent: () => isCurrent, clock });
}

test("the phone gives texts and whole files to another app, which may read them for a day", async () => {
  // Larger than two pieces of 196,608 bytes, so the file is written in three, the last of 6,784.
  // The pattern repeats every 251 bytes, which doesn't divide a piece, so a lost or swapped piece
  // changes the digest.
  const bytes = Uint8Array.from({ length: 400_000 }, (_, at) => at % 251);
  answers = [() => new Response(bytes)];
  const name = `Наш поход (${"Ы".repeat(130)}).jpg`;
  const messages = [attached({ body: "Смотри", media_name: name }), attached({ media_name: "б.jpg" })];
  const { send, cancel } = await prepareShare(messages, options);
  expect(phone().shared).toEqual([]);
  await send();
  // Cancelling after the files were handed over must leave them, since the other app may not have
  // read them yet.
  await cancel();
  const [shared] = phone().shared;
  expect(shared).toMatchObject({ title: "Переслать сообщение", text: "Смотри" });
  const written = [...phone().cache];
  expect(shared?.files).toEqual(written.map(([path]) => expect.stringContaining(path)));
  // The space and brackets turn into underscores. The name is cut from its front until it fits 189
  // bytes, so 92 two-byte letters stay before "_.jpg".
  expect(written[0]?.[0]).toMatch(/^quilba-message-share\/\d{13}-[0-9a-f-]{36}-0-Ы+_\.jpg$/);
  expect(await bytesDigest(written[0]?.[1].buffer ?? new ArrayBuffer())).toBe(await bytesDigest(bytes.buffer));

  // A minute short of a day both files are still there: 400,000 bytes and the 8 of the default
  // answer. One millisecond past the day they are gone.
  expect(await native(() => Date.now() + dayMs - 60_000).cleanExpired()).toEqual({ bytes: 400_008, count: 2 });
  expect(await native(() => Date.now() + dayMs + 1).cleanExpired()).toEqual({ bytes: 0, count: 0 });
});

test("what nobody was given is removed", async () => {
  const { send, cancel } = await native().prepare({ files: [photo] });
  expect(phone().cache.size).toBe(1);
  // `send` now fails before it marks the files as handed over, so `cancel` still removes them.
  isCurrent = false;
  await expect(send()).rejects.toThrow("Переписка изменилась");
  await cancel();
  expect(phone().cache.size).toBe(0);
});

test("a share that is left while its files are written leaves none of them", async () => {
  const { filesystem } = window.QuilbaPlugins ?? {};
  if (!filesystem) throw new Error("no phone");
  const { appendFile } = filesystem;
  filesystem.appendFile = async (piece) => {
    // Turns false once the second file is in the cache, so the second of three photos is
    // interrupted. Its path was noted before the writing began, so the unfinished file is removed
    // as well.
    isCurrent = phone().cache.size < 2;
    return appendFile(piece);
  };
  await expect(native().prepare({ files: [photo, photo, photo] })).rejects.toThrow("Переписка изменилась");
  expect(phone().cache.size).toBe(0);
});

// The columns are the files already there, the size of each, the photos to add, and whether they
// fit. 126 + 2 is exactly 128 and passes; 127 + 2 is one too many. A single file of 64 MiB leaves
// no room for even a small photo.
test.each([
  ["127 files", 127, 1, 2, false],
  ["126 files", 126, 1, 2, true],
  ["64 MiB", 1, 64 * mebibyte, 1, false],
])("the folder has room for 64 MiB and 128 files: %s are there", async (_, count, size, more, fits) => {
  const kept = new Uint8Array(size);
  // Makes the folder before files are put into it behind the plugin's back.
  await native().cleanExpired();
  // The names carry the present time in the form the cleaning looks for, so these files count as
  // fresh and stay.
  for (let at = 0; at < count; at += 1) phone().cache.set(`${folder}/${Date.now()}-a-${at}`, kept);
  const preparing = native().prepare({ files: Array<File>(more).fill(photo) });
  if (fits) await preparing;
  else await expect(preparing).rejects.toThrow("Временный кэш пересылки заполнен.");
  // A refused share has written nothing, so only the earlier files remain.
  expect(phone().cache.size).toBe(count + (fits ? more : 0));
});
