/*
 * Runs the cleanup against a real offline store, with a table of pages playing the server's
 * history. Each test saves copies, lets `plan` work out which may go, and mostly hands that plan
 * to `clear`, which calculates again before it deletes. Database, store and epoch are made anew
 * for each test.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { type CleanupThread, createChatCacheCleanup } from "./chat-cache-cleanup";

const owner = "anna";
const thread: CleanupThread = { scope: "chat", id: "c1" };
/**
 * The cleanup finds the conversation and the message of a copy by these query fields.
 */
const fileOf = (message: string, target = "c1") => `/api/chat-file?message=${message}&scope=chat&target=${target}`;

let name = "";
let store: OfflineStore;
let epoch = 0;

beforeEach(async () => {
  name = `cleanup-${crypto.randomUUID()}`;
  store = createOfflineStore({ name });
  epoch = (await store.activateOfflineOwner(owner)) ?? -1;
});
// The deletion may have to wait for open connections, and nothing depends on its end: the next
// test has a database name of its own.
afterEach(() => {
  void deleteDB(name);
});

/**
 * Every save has new random content, so saving a path twice replaces the copy by a different one.
 */
const keep = (...paths: string[]) =>
  Promise.all(paths.map((path) => store.saveBlobSnapshot(owner, path, new Blob([crypto.randomUUID()]))));
const kept = () => store.listSnapshots(owner, "/api/chat-file?");

type Page = { messages?: unknown; nextCursor?: unknown; offlineCache?: boolean };

/** Pages by their cursor. */
const cleanupOf = (pages: Record<string, Page>) =>
  createChatCacheCleanup({ store, read: async (query) => pages[query.get("before") ?? ""] });

test("only what is surely no favourite may go, and only from the chosen conversation", async () => {
  const messages = ["no", "yes", "odd", "changed", "gone"];
  await keep(...messages.map((id) => fileOf(id)), fileOf("no", "c2"));
  const { plan, clear } = cleanupOf({
    "": {
      messages: [
        { id: "no", favorite: 0 },
        { id: "yes", favorite: true },
        { id: "odd", favorite: "0" },
        { id: "changed", favorite: 1 },
      ],
      nextCursor: "older",
    },
    older: { messages: [{ id: "changed", favorite: 0 }] },
  });
  // "no" may go. "yes" is protected, and so is "changed", since one of its two pages says 1. "odd"
  // has a string as its mark and "gone" is on no page, so both are unknown. The conversation is
  // passed twice to show that its copies are counted once.
  const found = await plan(owner, epoch, [thread, thread]);
  expect(found.entries.map(({ path }) => path)).toEqual([fileOf("no")]);
  expect(found).toMatchObject({ protectedFiles: 2, unknownFiles: 2 });
  expect(await clear(found)).toMatchObject({ removed: 1, bytes: found.bytes });
  // Six copies were saved, one of them in c2, and one was removed.
  expect(await kept()).toHaveLength(5);
});

test("what became a favourite or was downloaded after the calculation stays", async () => {
  await keep(fileOf("starred"), fileOf("again"), fileOf("plain"));
  const starred = { id: "starred", favorite: 0 };
  const others = ["again", "plain", "new"].map((id) => ({ id, favorite: 0 }));
  const { plan, clear } = cleanupOf({ "": { messages: [starred, ...others] } });
  const approved = await plan(owner, epoch, [thread]);
  // "new" is in the history but not yet on the device, so it is no entry.
  expect(approved.entries).toHaveLength(3);
  // The page table holds this same object, so the next read sees the change.
  starred.favorite = 1;
  await keep(fileOf("again"), fileOf("new"));
  // "starred" is now protected, "again" has another etag than the approved one, and "new" was not
  // approved. That leaves "plain".
  expect(await clear(approved)).toMatchObject({ removed: 1, protectedFiles: 1 });
  expect(await kept()).toEqual([fileOf("again"), fileOf("new"), fileOf("starred")]);
});

for (const [what, pages, sentence] of [
  ["a saved page", { "": { messages: [], offlineCache: true } }, "Не удалось проверить избранное. Кэш не очищен."],
  ["a page without messages", { "": {} }, "Не удалось проверить избранное. Кэш не очищен."],
  [
    "a history that goes in circles",
    { "": { messages: [], nextCursor: "a" }, a: { messages: [], nextCursor: "a" } },
    "Не удалось проверить всю переписку. Кэш не очищен.",
  ],
] as const) {
  test(`${what} gives no permission`, async () => {
    // Without a copy `plan` would skip the conversation before reading its history, and nothing
    // would be refused.
    await keep(fileOf("m1"));
    await expect(cleanupOf(pages).plan(owner, epoch, [thread])).rejects.toThrow(sentence);
  });
}

test("another account on the device loses nothing", async () => {
  await keep(fileOf("m1"));
  const { plan, clear } = cleanupOf({ "": { messages: [{ id: "m1", favorite: 0 }] } });
  const approved = await plan(owner, epoch, [thread]);
  await store.activateOfflineOwner("boris", undefined, true);
  // `clear` begins with `plan`, which compares the approved owner and epoch with the device before
  // it reads or deletes anything.
  await expect(clear(approved)).rejects.toThrow("Аккаунт изменился. Откройте настройки заново.");
  expect(await kept()).toHaveLength(1);
});
