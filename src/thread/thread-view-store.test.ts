/*
 * Runs the view store on the offline store itself, with cleared snapshots and a new owner for each
 * test. The tests cover saving and reading back, a save with an outdated token, a change of
 * account, and damaged records.
 */
import { beforeEach, expect, test } from "vitest";
import * as offlineStore from "../store/offline-store";
import type { ThreadReadingPosition } from "./reading-position";
import { createThreadViewStore } from "./thread-view-store";

const store = createThreadViewStore();
const target = { scope: "chat", id: "c" } as const;
/**
 * A valid place: the offset may be negative and fractional, and the cursor is a URL-encoded JSON
 * array of a number and an id.
 */
const place: ThreadReadingPosition = {
  top: 120,
  atBottom: false,
  anchors: [{ id: "m1", offset: -12.5 }],
  request: { mode: "before", value: encodeURIComponent('[17,"m1"]') },
};

let owner: string;
let epoch: number;

beforeEach(async () => {
  owner = `reader-${crypto.randomUUID()}`;
  await offlineStore.clearSnapshots();
  epoch = (await offlineStore.activateOfflineOwner(owner)) ?? -1;
});

test("a place survives the page, and an older capture never replaces it", async () => {
  expect(await store.read(owner, target)).toEqual({ epoch, token: null, value: null });
  const first = await store.save(owner, target, place, null, epoch);
  // A second store object finds the same record, so the place isn't kept in the object that saved
  // it.
  expect(await createThreadViewStore().read(owner, target)).toEqual(first);
  const second = await store.save(owner, target, { ...place, top: 5 }, first.token, epoch);
  // The second save replaced `first.token`, so a third save that still names it is refused and the
  // second place stays.
  await expect(store.save(owner, target, place, first.token, epoch)).rejects.toMatchObject({
    message: "Позиция изменена в другом окне",
    code: "THREAD_VIEW_CONFLICT",
  });
  expect(await store.read(owner, target)).toEqual(second);
});

test("another account neither reads nor writes", async () => {
  await store.save(owner, target, place, null, epoch);
  // After this switch the old owner and epoch no longer match the active identity.
  await offlineStore.activateOfflineOwner("other", undefined, true);
  await expect(store.read(owner, target)).rejects.toThrow("Аккаунт изменился");
  await expect(store.save(owner, target, place, null, epoch)).rejects.toThrow("Аккаунт изменился");
});

for (const [name, damage, text] of [
  ["a later version", { version: 2 }, "Сохранённая позиция повреждена"],
  ["an endless offset", { value: { ...place, anchors: [{ id: "m1", offset: 1e9 }] } }, "Некорректная точка чтения"],
  ["a doubled anchor", { value: { ...place, anchors: [place.anchors[0], place.anchors[0]] } }, "Повтор точки чтения"],
  [
    "a false cursor",
    { value: { ...place, request: { mode: "after", value: "[1]" } } },
    "Некорректная страница истории",
  ],
  ["an unknown page", { value: { ...place, request: { mode: "all", value: "" } } }, "Не определена страница истории"],
  ["a foreign field", { value: { ...place, mood: "calm" } }, "Некорректная позиция чтения"],
] as const) {
  test(`a stored place with ${name} is refused`, async () => {
    // `damage` is spread last and replaces one field of a valid record, so the expected error
    // comes from that field alone.
    const record = { version: 1, token: "t", value: place, updated: 1, ...damage };
    // Written past `save`, which would refuse an invalid position itself. The key must equal the
    // one that the store builds from `target`.
    await offlineStore.saveSnapshot(owner, 'thread-view/["chat","c"]', record);
    await expect(store.read(owner, target)).rejects.toThrow(text);
  });
}
