/*
 * Tests copies that grow by additions: they are folded, they end when the copy changes, and an
 * update races with one. `begin` saves a one-row copy for anna and returns helpers tied to it.
 */
import { expect, test, vi } from "vitest";
import type { GrowingCopy } from "./offline-store";
import { useDevice } from "./store-testing";

const path = "/api/inbox";
const openWindow = useDevice();

async function begin() {
  const store = openWindow();
  const epoch = await store.offlineEpoch();
  const copy = (await store.saveCopy("anna", path, [{ id: 0 }], epoch)) as GrowingCopy;
  // Puts the new row first and keeps only the first older one, so the list never exceeds two rows.
  const add = (id: number) => store.extendCopy(copy, { rows: [{ id }, [0, 1]] });
  const read = async () => (await openWindow().loadSnapshot("anna", path))?.value;
  return { store, epoch, copy, add, read };
}

test("a copy with many additions becomes one record again, and loses nothing", async () => {
  const { copy, add, read } = await begin();
  for (let id = 1; id <= 205; id += 1) expect(await add(id)).toBe(true);
  // The 200th addition queues a fold that resets the count to 0; 201 to 205 then make it 5.
  expect(copy.additions).toBeLessThan(10);
  expect(await read()).toEqual([{ id: 205 }, { id: 204 }]);
});

test("whoever changes or deletes a copy ends its growth, also between two additions", async () => {
  const changes = {
    update: (store: ReturnType<typeof openWindow>) => store.updateSnapshot("anna", path, () => [{ id: "anew" }]),
    remove: (store: ReturnType<typeof openWindow>) => store.removeSnapshot("anna", path),
    "another account": (store: ReturnType<typeof openWindow>) => store.activateOfflineOwner("boris", undefined, true),
  };
  for (const [name, change] of Object.entries(changes))
    for (const before of [0, 1]) {
      // Without additions the store compares the record's etag; after one it looks for that
      // addition's key. Both checks must fail here.
      const { store, add, read } = await begin();
      if (before > 0) await add(1);
      await change(openWindow());
      const left = await read();
      expect([name, await add(2), await read()]).toEqual([name, false, left]);
      // The next round can save for anna only once she is the owner again.
      await store.activateOfflineOwner("anna", undefined, true);
    }
});

test("a change on the basis of an older state of the copy is made again", async () => {
  const { add, read } = await begin();
  let isFirst = true;
  const other = openWindow();
  // The first run sees only row 0. The addition changes the version, so the guarded write fails
  // and the callback runs again with rows 1 and 0.
  const change = vi.fn((value: unknown) => {
    // an addition comes while the change is on its way
    if (isFirst) void add(1);
    isFirst = false;
    return [...(value as unknown[]), { id: "own" }];
  });
  await other.updateSnapshot("anna", path, change);
  expect(await read()).toEqual([{ id: 1 }, { id: 0 }, { id: "own" }]);
});
