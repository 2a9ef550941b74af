/*
 * Checks the readers that walk a history back page by page: the plain collection, the search for a
 * day and the search for starred messages, together with the index of attachments and links. They
 * read from `server`, a record of pages keyed by cursor that notes each cursor it was asked for. A
 * lost connection is modelled by leaving a page out of the record. The cases then compare both
 * what was found and how far the reading went.
 */
import { expect, test } from "vitest";
import { chatMessage } from "../chats/chat-testing";
import { ApiError } from "../kit/request-json";
import type { ChatMessage, ThreadPage } from "../model/chat-records";
import { collectThreadDate, threadDateRange } from "../thread/thread-date-search";
import { collectChatHistory, indexHistory } from "./chat-history-index";
import { collectStarredHistory } from "./starred-history";

const message = (id: string, more: Partial<ChatMessage> = {}) => chatMessage({ id, name: "Анна", body: id, ...more });

/** Pages by the cursor that leads to them; "" is the newest one. What is missing fails. */
type Pages = Record<string, { ids?: string[]; messages?: ChatMessage[]; next?: string | null; offline?: true }>;

function server(pages: Pages) {
  const asked: string[] = [];
  return {
    asked,
    // Being async, it turns the error for an absent page into a rejected promise, which is how a
    // failed request reaches the readers. A page that gives neither `messages` nor `ids` is an
    // empty one.
    async read(before = ""): Promise<ThreadPage> {
      asked.push(before);
      const page = pages[before];
      if (!page) throw new ApiError("Нет связи", 503);
      const messages = page.messages ?? page.ids?.map((id) => message(id)) ?? [];
      return { messages, nextCursor: page.next ?? null, ...(page.offline && { offlineCache: true }) };
    },
  };
}

const collect = (pages: Pages, more: { maxPages?: number; before?: string; isCurrent?: () => boolean } = {}) => {
  const { read } = server(pages);
  // `more` is spread last, so a case can replace `isCurrent` as well as add a limit or a starting
  // cursor.
  const options = { scope: "chat" as const, target: "c1", isCurrent: () => true, ...more };
  return collectChatHistory({ ...options, readPage: ({ before }) => read(before) });
};

/**
 * "e" is on two pages. The first copy counts, so a full reading gives "ef", then "cd", then "ab".
 */
const three: Pages = {
  "": { ids: ["e", "f"], next: "p2" },
  p2: { ids: ["c", "d", "e"], next: "p1" },
  p1: { ids: ["a", "b"] },
};

// A reading that stops early keeps what it has. With one page allowed, `nextCursor` is "p2", the
// place to go on from; when "p2" leads to itself there is no such place, and the cursor is
// undefined.
test.each<[string, Pages, object, object]>([
  ["to its first message", three, {}, { complete: true, pages: 3, ids: "efcdab", nextCursor: undefined }],
  ["from a place on", three, { before: "p2" }, { complete: true, pages: 2, ids: "cdeab" }],
  ["one page", three, { maxPages: 1 }, { complete: false, ids: "ef", nextCursor: "p2", error: "HISTORY_PAGE_LIMIT" }],
  [
    "in a circle",
    { ...three, p2: { ids: ["c"], next: "p2" } },
    {},
    { complete: false, ids: "efc", nextCursor: undefined, error: "HISTORY_CURSOR_LOOP" },
  ],
  [
    "a page is missing",
    { "": three[""] ?? {} },
    {},
    { complete: false, ids: "ef", nextCursor: "p2", error: "Нет связи" },
  ],
  ["nothing comes", {}, {}, { complete: false, pages: 0, ids: "", nextCursor: undefined, error: "Нет связи" }],
  ["a copy among the pages", { ...three, p2: { ids: [], offline: true } }, {}, { complete: true, offline: true }],
  ["nobody waits", three, { isCurrent: () => false }, { complete: false, cancelled: true, ids: "" }],
])("a history is read: %s", async (_, pages, options, expected) => {
  const { messages, error, ...found } = await collect(pages, options);
  const ids = messages.map(({ id }) => id).join("");
  // Only the fields that a case names are compared, and an error is compared by its message.
  expect({ ...found, ids, error: error instanceof Error ? error.message : error }).toMatchObject(expected);
});

test("what messages carry is sorted by its kind", () => {
  const index = indexHistory([
    message("photo", { media: "f1", media_mime: "IMAGE/JPEG", body: "" }),
    message("paper", { media: "f2", media_mime: "application/pdf", body: "" }),
    message("gone", { media: "f3", media_mime: "image/png", deleted: 1 }),
    message("talk", {
      body: "(см. https://ru.wikipedia.org/wiki/Озеро_(водоём)). https://a.ru https://a.ru/ https://я@b.ru",
    }),
  ]);
  expect(index.media.map(({ id }) => id)).toEqual(["photo"]);
  expect(index.documents.map(({ id }) => id)).toEqual(["paper"]);
  expect(index.links.map(({ url }) => decodeURI(url))).toEqual([
    "https://ru.wikipedia.org/wiki/Озеро_(водоём)",
    "https://a.ru/",
  ]);
});

// Spaces around a day are allowed, but day and month need two digits and the date has to exist:
// 2024 has a 29 February and 2025 has none.
test.each([
  ["29.02.2024", true],
  [" 05.01.2026 ", true],
  ["29.02.2025", false],
  ["31.02.2025", false],
  ["5.01.2026", false],
  ["00.01.2026", false],
  ["в 05.01.2026", false],
])("%s as a day", (text, isDay) => {
  expect(threadDateRange(text) !== null).toBe(isDay);
});

/**
 * Built in local time, unlike the UTC times of the export tests, so the borders of a day are those
 * of the zone in which the tests run.
 */
const at = (day: number, hour = 12) => new Date(2026, 0, day, hour).getTime();
const dated = (id: string, day: number, hour?: number) => message(id, { created: at(day, hour) });
/**
 * 5 January is spread over two pages: m4 at 00:00 and m5 at 23:00. Its neighbours m3 and m6 lie
 * just outside, at 23:00 the day before and 00:00 the day after.
 */
const days: Pages = {
  "": { messages: [dated("m8", 7), dated("m9", 8)], next: "p2" },
  p2: { messages: [dated("m5", 5, 23), dated("m6", 6, 0)], next: "p1" },
  p1: { messages: [dated("m3", 4, 23), dated("m4", 5, 0)], next: "p0" },
  p0: { messages: [dated("m1", 1)] },
};

// The last column holds the cursors asked for after the newest page. For 5 January the reading
// ends at "p1", because m3 is already older than the day, and "p0" is never requested. With "p1"
// lost, m5 is kept and "p1" stays as the cursor for another try.
test.each<[string, string, Pages, object, string[]]>([
  [
    "ends behind the day",
    "05.01.2026",
    days,
    { dateSearchComplete: true, nextCursor: null, ids: "m4 m5" },
    ["p2", "p1"],
  ],
  ["ends with the history", "01.01.2026", days, { dateSearchComplete: true, ids: "m1" }, ["p2", "p1", "p0"]],
  [
    "line lost",
    "05.01.2026",
    { ...days, p1: undefined as never },
    { dateSearchComplete: false, ids: "m5", nextCursor: "p1" },
    ["p2", "p1"],
  ],
  [
    "a copy",
    "08.01.2026",
    { "": { messages: [dated("m9", 8)], offline: true } },
    { dateSearchComplete: false, dateSearchOffline: true, ids: "m9" },
    [],
  ],
])("the search for a day: %s", async (_, query, pages, expected, path) => {
  const { read, asked } = server(pages);
  const initial = await read();
  const found = await collectThreadDate({ initial, query, fetchPage: read, isCurrent: () => true });
  expect({ ...found, ids: found?.messages.map(({ id }) => id).join(" ") }).toMatchObject(expected);
  // The first cursor noted is the "" of the initial page, which the test itself has read.
  expect(asked.slice(1)).toEqual(path);
});

test("a conversation that has closed ends the search for a day", async () => {
  // A 403 rejects the whole search, whereas the 503 in the table above only leaves it incomplete.
  const fetchPage = () => Promise.reject(new ApiError("Доступ закрыт", 403));
  const options = { initial: await server(days).read(), query: "01.01.2026", fetchPage, isCurrent: () => true };
  await expect(collectThreadDate(options)).rejects.toThrow("Доступ закрыт");
});

test("starred messages of all conversations, newest first, while they last", async () => {
  const starred = (id: string, created: number, more = {}) => message(id, { favorite: 1, created, ...more });
  // The id "a" exists in both conversations, and both messages must be found: an id counts only
  // within its conversation.
  const chats: Record<string, Pages> = {
    c1: {
      "": { messages: [starred("a", 5), message("b")], next: "p1" },
      p1: { messages: [starred("c", 9), starred("deleted", 8, { deleted: 1 }), starred("over", 8, { expires: 1000 })] },
    },
    g1: { "": { messages: [starred("a", 7)] } },
  };
  // One millisecond before "over" expires. The clock is a closure over `now`, so raising it to
  // 1000 below makes that message drop out.
  let now = 999;
  // The repeated row and the one with an unknown scope must not be read, so only two conversations
  // are completed.
  const rows = [
    { scope: "chat", id: "c1", name: "Анна" },
    { scope: "group", id: "g1", name: "Поход" },
    { scope: "chat", id: "c1", name: "Анна" },
    { scope: "other", id: "x" },
  ];
  const steps: number[] = [];
  const search = (isCurrent: () => boolean) =>
    collectStarredHistory({
      inbox: rows,
      isCurrent,
      clock: () => now,
      onProgress: ({ items }) => steps.push(items.length),
      readThread(path) {
        const fields = new URLSearchParams(path.replace("thread?", ""));
        return server(chats[fields.get("target") ?? ""] ?? {}).read(fields.get("before") ?? "");
      },
    });
  const { items, ...counts } = await search(() => true);
  // The conversations are read side by side: the first page of c1 gives 1 hit, the page of g1
  // makes it 2, and the second page of c1 adds two more. One after the other would give 1, 3, 4.
  expect(steps).toEqual([1, 2, 4]);
  expect(counts).toEqual({ pages: 3, completed: 2 });
  expect(items.map(({ chatName, id }) => `${chatName} ${id}`)).toEqual(["Анна c", "Анна over", "Поход a", "Анна a"]);
  const whole = Object.values(chats.c1 ?? {}).flatMap(({ messages = [] }) => messages);
  const onDevice = await collectStarredHistory({
    inbox: rows.slice(0, 1),
    clock: () => now,
    // A conversation that is prepared on the device counts as one page, and asking the server for
    // it fails the test.
    readPrepared: async () => new Map([["c1", whole]]),
    readThread: () => expect.fail("the device has it"),
  });
  expect(onDevice).toEqual({ pages: 1, completed: 1, items: items.filter(({ chatId }) => chatId === "c1") });
  now = 1000;
  expect((await search(() => true)).items).toHaveLength(3);
  chats.c1 = {};
  // Emptied in place, because `onProgress` pushes to this same array.
  steps.length = 0;
  // the hits of one conversation are shown although another one can't be read
  await expect(search(() => true)).rejects.toThrow("Нет связи");
  expect(steps).toEqual([1]);
  await expect(search(() => false)).rejects.toMatchObject({ name: "AbortError" });
});
