/*
 * Checks which records count as downloaded chat files and what listing and removing them does, on
 * a real database with a random name. Setup puts two matching copies among near misses: a
 * thumbnail path, a draft attachment, another account's copy and two plain snapshots. The owner is
 * activated last, which gives the epoch that the inspections and removals must name.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { downloadedChatFile } from "./downloaded-files";
import { createOfflineStore, type OfflineStore } from "./offline-store";

const owner = "anna";
const file = "/api/chat-file?message=m1&scope=chat&target=c1";
const other = "/api/chat-file?scope=group&target=g1&message=m2";
const large = "large-history/api/chat-file?scope=chat&target=c1&message=m3";
const photo = new Blob(["photo"], { type: "image/jpeg" });
/** The cipher adds 16 bytes. */
const sealedBytes = photo.size + 16;

let name = "";
let store: OfflineStore;
let epoch = 0;

beforeEach(async () => {
  name = `files-${crypto.randomUUID()}`;
  store = createOfflineStore({ name });
  for (const path of [file, other, `${file}&thumb=1`, "draft-attachment/1"])
    await store.saveBlobSnapshot(owner, path, photo);
  await store.saveBlobSnapshot("boris", file, photo);
  await store.saveSnapshot(owner, large, { job: 1 });
  // The path passes `downloadedChatFile`, so what keeps this record out of the list is its
  // version: `saveSnapshot` doesn't store a version 2 record.
  await store.saveSnapshot(owner, "/api/chat-file?scope=chat&target=c1&message=json", {});
  epoch = (await store.activateOfflineOwner(owner)) ?? -1;
});
afterEach(() => {
  void deleteDB(name);
});

for (const [path, isFile] of [
  [file, true],
  [other, true],
  ["/api/chat-file?scope=chat&target=c1&message=", false],
  ["/api/chat-file?scope=story&target=c1&message=m1", false],
  [`${file}&v=1`, false],
  [`https://elsewhere.example${file}`, false],
  ["/api/chat-files?scope=chat&target=c1&message=m1", false],
  ["http://[", false],
  [7, false],
] as const) {
  test(`${path} ${isFile ? "is" : "is not"} a downloaded file`, () => expect(downloadedChatFile(path)).toBe(isFile));
}

test("only downloaded files of this account are listed and removed", async () => {
  const files = await store.inspectDownloadedChatFiles(owner, epoch);
  expect(files?.map(({ path, bytes }) => [path, bytes])).toEqual([
    [file, sealedBytes],
    [other, sealedBytes],
  ]);
  expect((await store.inspectLargeHistoryFiles(owner, epoch))?.map(({ path }) => path)).toEqual([large]);

  // downloaded again after the inspection: the new copy stays
  await store.saveBlobSnapshot(owner, other, photo);
  // Both entries are passed, but the etag of `other` is outdated by now, so one copy of 5 + 16 =
  // 21 bytes goes.
  expect(await store.removeDownloadedChatFiles(owner, files ?? [], epoch)).toEqual({ removed: 1, bytes: sealedBytes });
  expect(await store.loadSnapshot(owner, file)).toBe(null);
  expect(await store.loadSnapshot(owner, other)).not.toBe(null);
});

test("a list that names anything else removes nothing", async () => {
  const [first] = (await store.inspectDownloadedChatFiles(owner, epoch)) ?? [];
  if (!first) throw new Error("no file");
  const [history] = (await store.inspectLargeHistoryFiles(owner, epoch)) ?? [];
  // One bad entry rejects the whole list before a transaction opens, so the valid `first` beside
  // it isn't removed either.
  for (const list of [[first, history], "files", [{ path: file }]]) {
    const remove = store.removeDownloadedChatFiles(owner, list as [], epoch);
    await expect(remove).rejects.toThrow("Неверный список кэша");
  }
  // of two entries for one path the later one counts
  const twice = [first, { path: first.path, etag: "older" }];
  expect(await store.removeDownloadedChatFiles(owner, twice, epoch)).toEqual({ removed: 0, bytes: 0 });
});

test("another account, epoch or a hold gives nothing", async () => {
  // An empty list is valid and would give zero counts for the active account, so null here can
  // come only from the account check.
  const ask = (who: string, at: number) =>
    Promise.all([
      store.inspectDownloadedChatFiles(who, at),
      store.inspectLargeHistoryFiles(who, at),
      store.removeDownloadedChatFiles(who, [], at),
    ]);
  const nothing = [null, null, null];
  expect(await ask("boris", epoch)).toEqual(nothing);
  expect(await ask(owner, epoch + 1)).toEqual(nothing);
  // An outdated epoch alone would give null, so the number asked for rises with each of the next
  // two steps.
  await store.parkOfflineOwner();
  expect(await ask(owner, epoch + 1)).toEqual(nothing);
  await store.clearSnapshots();
  expect(await ask(owner, epoch + 2)).toEqual(nothing);
});
