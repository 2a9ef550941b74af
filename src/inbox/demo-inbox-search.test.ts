/*
 * Runs searchInboxHistory over invented conversations held in memory and checks what it finds, how
 * many requests it makes and how it ends. setUp turns lists of pages into inbox rows and a read
 * function that answers page by page and notes each path in asked. Tests search through find,
 * which fills in these parts and lets a test replace any option. The length of asked then tells
 * whether an answer cost a request or came from memory.
 */
import { expect, test } from "vitest";
import { chatMessage } from "../chats/chat-testing";
import { createReadHistories } from "../chats/read-histories";
import { ApiError } from "../kit/request-json";
import type { InboxRow } from "../model/chat-records";
import { type InboxHistoryOptions, searchInboxHistory } from "./demo-inbox-search";

/**
 * Local time with the month counted from zero: 15 December 2025, 09:05. The few milliseconds that
 * tests add order the messages without leaving that minute.
 */
const monday = new Date(2025, 11, 15, 9, 5).getTime();

/** Conversations with a page of messages for each list; the last page is the oldest. */
function setUp(chats: Record<string, object[][]>, revision = 1) {
  const rows = Object.keys(chats).map(
    (id): InboxRow => ({ id, scope: "chat", name: `Чат ${id}`, unread: 0, updated: 0, revision }),
  );
  const asked: string[] = [];
  // The cursor is the index of the next page. With two pages, a path without "before" gives page 0
  // and nextCursor "1", and before=1 gives page 1 and null, which ends the history.
  const read = async (path: string): Promise<unknown> => {
    asked.push(path);
    const fields = new URLSearchParams(path.slice("thread?".length));
    const [pages = [], place] = [chats[fields.get("target") ?? ""], Number(fields.get("before") ?? 0)];
    // An id joins conversation, page and index, so "b02" is the third message on the first page of
    // b. The given fields are spread last and replace the defaults.
    const messages = (pages[place] ?? []).map((message, index) => ({
      id: `${fields.get("target")}${place}${index}`,
      body: "",
      created: monday + index,
      ...message,
    }));
    return { messages, nextCursor: place + 1 < pages.length ? String(place + 1) : null };
  };
  // Without histories among the options, each search starts with an empty store and has to read
  // everything again.
  const find = (query: string, more: Partial<InboxHistoryOptions> = {}) =>
    searchInboxHistory({ chats: rows, query, read, isCurrent: () => true, ...more });
  return { rows, asked, read, find };
}

test("texts and the words of a date are found everywhere, the newest first, and nothing that is gone", async () => {
  const { find } = setUp({
    a: [
      [
        { body: "Билеты", created: monday + 5 },
        { body: "билет", deleted: 1 },
      ],
      [{ body: "старый БИЛЕТ", created: 7 }],
    ],
    b: [
      [
        { body: "билет", expires: 1 },
        { media: "f", body: "" },
        { body: "Нет билета?", created: monday + 9 },
      ],
    ],
  });
  const ids = async (query: string) => (await find(query))?.hits.map(({ messageId }) => messageId);
  // The hit a01 is missing because it is deleted, and b00 because it expired at millisecond 1. The
  // message a10 was created at millisecond 7, so it comes last here and matches none of the Monday
  // queries below.
  expect(await ids(" билет")).toEqual(["b02", "a00", "a10"]);
  expect(await ids("понедельник")).toEqual(["b02", "a00", "b01"]);
  expect(await ids("15.12.2025 понед")).toEqual(["b02", "a00", "b01"]);
  expect(await ids("09:05")).toEqual(["b02", "a00", "b01"]);
  expect(await ids("09:06")).toEqual([]);
  // the word "Вложение" is shown for a file, but isn't searched
  expect((await find("пн 09"))?.hits.at(-1)?.body).toBe("Вложение");
  expect(await ids("вложение")).toEqual([]);
});

test("what is found is told before the last conversation is read, and only a few are read at a time", async () => {
  const chats = Object.fromEntries(Array.from({ length: 20 }, (_, number) => [`c${number}`, [[{ body: "да" }]]]));
  const { find, read } = setUp(chats);
  let running = 0;
  let most = 0;
  let release = () => {};
  // The read of c0 waits for this promise, which is released only at the 19th hit. A search that
  // reported nothing until all conversations were read would never finish.
  const last = new Promise<void>((resolve) => (release = resolve));
  const seen: number[] = [];
  const result = await find("да", {
    async read(path) {
      running += 1;
      most = Math.max(most, running);
      if (path.endsWith("=c0")) await last;
      const page = await read(path);
      running -= 1;
      return page;
    },
    onProgress(_, hits) {
      seen.push(hits.length);
      if (hits.length === 19) release();
    },
  });
  // The same growing array is passed each time, so its length is noted during the call. One
  // message per conversation gives 1, 2 and so on up to 20.
  expect(seen).toEqual(Array.from({ length: 20 }, (_, number) => number + 1));
  expect(result).toMatchObject({ pages: 20, complete: true, offline: false });
  expect(most).toBeGreaterThan(1);
  expect(most).toBeLessThan(6);
});

test("whoever has gone on stops it at the next page", async () => {
  const { find, asked } = setUp({ a: [[], [], []], b: [[], [], []], c: [[]], d: [[]], e: [[]], f: [[]] });
  expect(await find("да", { isCurrent: () => asked.length < 5 })).toBeUndefined();
  // Reading everything would take ten requests: three each for a and b, and one for each of the
  // other four.
  expect(asked.length).toBeLessThan(9);
});

test("the next text costs no request where nothing has changed", async () => {
  const { find, asked, rows } = setUp({ a: [[{ body: "поезд" }], [{ body: "поел" }]], b: [[{ body: "поэт" }]] });
  const histories = createReadHistories();
  expect((await find("по", { histories }))?.hits).toHaveLength(3);
  expect(asked).toHaveLength(3);
  expect((await find("пое", { histories }))?.hits).toHaveLength(2);
  expect(asked).toHaveLength(3);
  // A new revision makes the kept history of b outdated, so b is read again, while a still comes
  // from memory: three requests become four.
  const chats = rows.map((row) => (row.id === "b" ? { ...row, revision: 2 } : row));
  await find("поэ", { histories, chats });
  expect(asked).toHaveLength(4);
});

test("what lies on the device costs no request", async () => {
  const { find, asked } = setUp({ a: [[{ body: "да" }]], b: [[{ body: "да" }]] });
  const message = chatMessage({ id: "m", body: "Да!" });
  const result = await find("да", {
    readPrepared: async () => new Map([["a", [message, { ...message, id: "gone", deleted: 1 }]]]),
  });
  expect(asked).toEqual(["thread?scope=chat&target=b"]);
  // The match requires exactly two hits, so the deleted message must be absent. The device is
  // searched before the server, so b comes first only through the sorting by time.
  expect(result).toMatchObject({ complete: true, hits: [{ chatId: "b" }, { messageId: "m" }] });
});

for (const [name, failure, outcome] of [
  ["a page that does not come leaves the rest", new Error("Нет связи"), { complete: false, hits: 1 }],
  ["a closed conversation is told when the others are read", new ApiError("Доступ закрыт", 403), "Доступ закрыт"],
  ["an ended session ends the search", new ApiError("Войдите", 401), "Войдите"],
] as const)
  test(name, async () => {
    const { find, read } = setUp({ a: [[]], b: [[{ body: "да" }]] });
    let found = 0;
    // Both endings become plain values, so one comparison serves a result as well as a thrown
    // error.
    const run = find("да", {
      read: async (path) => (path.endsWith("=a") ? Promise.reject(failure) : read(path)),
      onProgress(_, hits) {
        found = hits.length;
      },
    }).then(
      (result) => ({ complete: result?.complete, hits: result?.hits.length }),
      (error: Error) => error.message,
    );
    expect(await run).toEqual(outcome);
    // Even an ended session leaves this hit, because b is read beside a. The 401 only keeps
    // further conversations from being started.
    expect(found).toBe(1);
  });

test("copies of this device are searched, and never taken for the whole", async () => {
  const { find, read } = setUp({ a: [[{ body: "да" }]] });
  const histories = createReadHistories();
  const copy = { histories, read: async (path: string) => ({ ...((await read(path)) as object), offlineCache: true }) };
  expect(await find("да", copy)).toMatchObject({ complete: false, offline: true, hits: [{ chatName: "Чат a" }] });
  // A history with a copied page isn't kept in histories, so this search reads the conversation
  // again.
  expect(await find("да", { histories })).toMatchObject({ complete: true, offline: false });
});
