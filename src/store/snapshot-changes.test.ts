/*
 * Checks how the offline store changes records when another writer may come between reading and
 * writing. Two stores opened under one name act as two windows: one reads, the other writes, and
 * the first must then retry, throw or refuse. Plain changes retry with fresh data, whereas guarded
 * calls try once and answer false or null. Besides the values, the tests compare etags, which show
 * whether a record was written or exists at all.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createOfflineStore, type OfflineStore } from "./offline-store";

const owner = "anna";
const pair = ["draft/chat/1", "draft/versions-v1/chat/1"] as const;
let name = "";
let store: OfflineStore;
let otherWindow: OfflineStore;

beforeEach(() => {
  name = `changes-${crypto.randomUUID()}`;
  [store, otherWindow] = [createOfflineStore({ name }), createOfflineStore({ name })];
});
// The deletion isn't waited for, as it can't finish while a connection is open. The next test has
// a database name of its own anyway.
afterEach(() => {
  void deleteDB(name);
});

const etagOf = async (path: string) => (await store.loadSnapshot(owner, path))?.etag ?? null;

describe("a changed record", () => {
  test("goes from nothing to a value, and stays when the change gives none", async () => {
    const seen: unknown[] = [];
    const change = (value: unknown) => {
      seen.push(value);
      return { count: 1 };
    };
    expect(await store.updateSnapshot(owner, "a", change)).toEqual({ count: 1 });
    const etag = await etagOf("a");
    // With `undefined` nothing is sealed or committed, and the answer is the old value. That is
    // why the etag below must be the same one.
    expect(await store.updateSnapshot(owner, "a", () => undefined)).toEqual({ count: 1 });
    expect(await etagOf("a")).toBe(etag);
    await store.saveSnapshot(owner, "a", false);
    await store.updateSnapshot(owner, "a", change);
    expect(seen).toEqual([null, null]);
  });

  test("a change that throws writes nothing and holds up nobody", async () => {
    await store.saveSnapshot(owner, "a", 1);
    const fail = () => {
      throw new Error("нет");
    };
    // A throw on remembered data only leads to another run on freshly loaded data. The error of
    // that second run is the one that reaches the caller.
    await expect(store.updateSnapshot(owner, "a", fail)).rejects.toThrow("нет");
    expect((await store.loadSnapshot(owner, "a"))?.value).toBe(1);
  });

  test("on a held device the change sees nothing and nothing is written", async () => {
    await store.saveSnapshot(owner, "a", 1);
    await store.suspendSnapshots();
    const seen: unknown[] = [];
    // `push` returns the new length, 1, so this change does ask for a write. The null answer is
    // therefore a refusal and not a change that left the record alone.
    expect(await store.updateSnapshot(owner, "a", (value) => seen.push(value))).toBe(null);
    expect(seen).toEqual([null]);
  });

  // There are four attempts in all. After three lost ones the fourth commits "mine"; when the
  // fourth is lost too, the update throws and "other" stays.
  for (const [lost, outcome] of [
    [3, "mine"],
    [4, "other"],
  ] as const) {
    test(`after ${lost} lost races the value is the ${outcome} one`, async () => {
      await store.saveSnapshot(owner, "a", "start");
      const { encrypt } = SubtleCrypto.prototype;
      let left: number = lost;
      let isOther = false;
      // the other window writes while this one seals; it waits for no turn, like older releases
      SubtleCrypto.prototype.encrypt = async function (...args) {
        // Saving in the other window seals as well and comes back through this function. Without
        // `isOther` that inner call would start yet another save and use up the races.
        if (left > 0 && !isOther) {
          left -= 1;
          isOther = true;
          await otherWindow.saveSnapshot(owner, "a", "other");
          isOther = false;
        }
        return encrypt.apply(this, args);
      };
      const update = store.updateSnapshot(owner, "a", () => "mine");
      try {
        if (outcome === "mine") expect(await update).toBe("mine");
        else await expect(update).rejects.toThrow("Черновик изменился в другом окне. Повторите.");
      } finally {
        // The replaced method belongs to the prototype that all stores share, so it must be put
        // back even when an expectation fails.
        SubtleCrypto.prototype.encrypt = encrypt;
      }
      expect((await store.loadSnapshot(owner, "a"))?.value).toBe(outcome);
    });
  }
});

describe("a pair", () => {
  test("is read and written together", async () => {
    // Two nulls in a list mean that both records are absent. A device closed to this owner would
    // give null in place of the list.
    expect(await store.loadSnapshotPair(owner, pair)).toEqual([null, null]);
    expect(await store.updateSnapshotPair(owner, pair, () => [{ body: "a" }, null])).toEqual([{ body: "a" }, null]);
    expect(await otherWindow.loadSnapshotPair(owner, pair)).toEqual([{ body: "a" }, null]);
    // null is a value: the record exists
    expect(await etagOf(pair[1])).not.toBe(null);
    expect(await store.updateSnapshotPair(owner, pair, () => undefined)).toEqual([{ body: "a" }, null]);
  });

  test("a value that cannot be stored leaves both records as they were", async () => {
    await store.updateSnapshotPair(owner, pair, () => [1, 2]);
    // The step rejects a pair containing `undefined` before anything is sealed, so the valid 3
    // isn't written either.
    await expect(store.updateSnapshotPair(owner, pair, () => [3, undefined])).rejects.toThrow();
    expect(await store.loadSnapshotPair(owner, pair)).toEqual([1, 2]);
  });

  // The cases are a path used twice, an empty path, too few, too many, and a path one character
  // over the limit of 1200.
  for (const bad of [["a", "a"], ["", "b"], ["a"], ["a", "b", "c"], ["a", "b".repeat(1201)]]) {
    test(`refuses ${bad.map((path) => path.slice(0, 3)).join()}`, async () => {
      const paths = bad as unknown as [string, string];
      await expect(store.loadSnapshotPair(owner, paths)).rejects.toThrow("Некорректные записи черновика");
      await expect(store.updateSnapshotPair(owner, paths, () => [1, 2])).rejects.toThrow("Некорректные записи");
    });
  }
});

describe("a guarded write", () => {
  const epoch = 0;
  const part = new Blob(["part"]);

  test("happens only while the control record is as it was read", async () => {
    await store.saveSnapshot(owner, "job", { state: "running" });
    const guards = [
      { path: "job", etag: await etagOf("job") },
      { path: "claim", etag: null },
    ];
    // Writing the part touches neither guarded record, so the same guards still hold for the
    // index.
    expect(await store.saveBlobSnapshotGuarded(owner, "part/1", part, guards, epoch)).toBe(true);
    expect(await store.updateSnapshotGuarded(owner, "index", () => ["part/1"], guards, epoch)).toEqual(["part/1"]);
    // the other window claims the job for deletion: late parts may not come back
    await otherWindow.saveSnapshot(owner, "job", { state: "deleting" });
    // The save of "deleting" gave the job a new etag. The commit compares it with the one in
    // `guards` inside its own transaction and writes nothing.
    expect(await store.saveBlobSnapshotGuarded(owner, "part/2", part, guards, epoch)).toBe(false);
    expect(await store.updateSnapshotGuarded(owner, "index", () => [], guards, epoch)).toBe(null);
    expect(await store.removeSnapshotGuarded(owner, "part/1", guards, epoch)).toBe(false);
    expect(await store.loadSnapshot(owner, "part/2")).toBe(null);
    const fresh = [{ path: "job", etag: await etagOf("job") }];
    expect(await store.removeSnapshotGuarded(owner, "part/1", fresh, epoch)).toBe(true);
    // Deleting an absent record also answers true, as the answer tells only that the epoch and the
    // guards held.
    expect(await store.removeSnapshotGuarded(owner, "part/1", fresh, epoch)).toBe(true);
    expect(await store.loadSnapshot(owner, "part/1")).toBe(null);
  });

  test("shows an old epoch nothing, even when there is nothing to write", async () => {
    await store.saveSnapshot(owner, "index", ["part/1"]);
    const guards = [{ path: "claim", etag: null }];
    expect(await store.updateSnapshotGuarded(owner, "index", () => undefined, guards, epoch)).toEqual(["part/1"]);
    await store.activateOfflineOwner(owner);
    await store.activateOfflineOwner("boris", undefined, true);
    await store.activateOfflineOwner(owner, undefined, true);
    // Going to another owner and back has moved the epoch on from 0. It is compared before the
    // change runs, so the call that gave the list above now gives null.
    expect(await store.updateSnapshotGuarded(owner, "index", () => undefined, guards, epoch)).toBe(null);
  });

  const guard = { path: "g", etag: null };
  for (const [label, guards] of [
    ["no guard", []],
    ["four guards", [guard, guard, guard, guard]],
    ["a guard on the record itself", [{ path: "a", etag: null }]],
    ["a guard without a path", [{ path: "", etag: null }]],
  ] as const) {
    test(`${label} is an error`, async () => {
      // These are functions, so each call starts only after the one before it has been rejected.
      for (const attempt of [
        () => store.saveBlobSnapshotGuarded(owner, "a", part, guards, epoch),
        () => store.updateSnapshotGuarded(owner, "a", () => 1, guards, epoch),
        () => store.removeSnapshotGuarded(owner, "a", guards, epoch),
      ])
        await expect(attempt()).rejects.toThrow("Invalid draft guards");
      // The guards are checked before any commit, so none of the three calls leaves a record
      // behind.
      expect(await store.loadSnapshot(owner, "a")).toBe(null);
    });
  }
});
