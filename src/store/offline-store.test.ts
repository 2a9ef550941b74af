/*
 * Checks the offline store through its public methods: which account may use the device, how
 * records are sealed, kept and deleted, and what happens when several windows work at once. The
 * tests share one variable, the database name. freshDevice sets it, and openWindow and rawDatabase
 * read it when called, so freshDevice has to come first in a test. rawDatabase goes past the store
 * to the entries themselves, which lets a test compare an answer with what was written, or plant
 * entries of its own.
 */
import { deleteDB, openDB } from "idb";
import { afterEach, describe, expect, test } from "vitest";
import { createOfflineStore, type OfflineStore } from "./offline-store";

let name = "";

/** One more window on the same device: it shares nothing with the others but the database and the browser storage. */
const openWindow = () => createOfflineStore({ name, ownerStorageKey: `${name}-owner` });

/**
 * A random name gives a database without accounts or records, so the epoch starts at 0 and nothing
 * left by an earlier test can be seen.
 */
function freshDevice(): OfflineStore {
  name = `store-${crypto.randomUUID()}`;
  return openWindow();
}

/** The database as it lies on the disk. */
async function rawDatabase() {
  // Without a version number idb opens the database as it stands. The store must have opened it
  // before, or the two object stores read below wouldn't exist.
  const database = await openDB(name);
  const records = await database.getAll("snapshots");
  const keys = (await database.getAllKeys("snapshots")).map(String);
  const accounts = (await database.getAllKeys("accounts")).map(String);
  return { database, records, keys, accounts };
}

// The deletion isn't awaited, because an open connection can hold it up. The next test doesn't
// depend on it, as it takes another name.
afterEach(() => {
  void deleteDB(name);
  localStorage.clear();
});

/**
 * Anything but a number counts as 0, so the first update of a missing record gives 1.
 */
const increment = (value: unknown) => (typeof value === "number" ? value : 0) + 1;

describe("who may use the device", () => {
  // The names are also the vocabulary of stateOf: a starting state and an expected one are written
  // in the same words.
  const setUps: Record<string, (store: OfflineStore) => Promise<unknown>> = {
    free: async () => undefined,
    "active for anna": (store) => store.activateOfflineOwner("anna"),
    "held for anna": async (store) => {
      await store.activateOfflineOwner("anna");
      // Parking raises the epoch from 0 to 1, so this set-up doesn't start at 0 like the active
      // one.
      await store.parkOfflineOwner();
    },
    "held for nobody": (store) => store.suspendSnapshots(),
  };
  // The third argument of an activation says that the server has named the account. "Returns" and
  // "appears" go without it, and so can neither end a hold nor replace another account.
  const operations: Record<string, (store: OfflineStore) => Promise<unknown>> = {
    "anna returns": (store) => store.activateOfflineOwner("anna"),
    "anna signs in": (store) => store.activateOfflineOwner("anna", undefined, true),
    "boris appears": (store) => store.activateOfflineOwner("boris"),
    "boris signs in": (store) => store.activateOfflineOwner("boris", undefined, true),
    park: (store) => store.parkOfflineOwner(),
    suspend: (store) => store.suspendSnapshots(),
    "anna signs out": (store) => store.clearOfflineOwner("anna"),
    "boris signs out": (store) => store.clearOfflineOwner("boris"),
    "anna is forgotten": (store) => store.forgetOfflineOwner("anna"),
    "boris is forgotten": (store) => store.forgetOfflineOwner("boris"),
    "wipe all": (store) => store.clearSnapshots(),
  };

  // The public methods tell only whether somebody is active, so the rest comes from the raw
  // "$suspended" entry: absent means free, a string names the owner who can come back, and true
  // means that no such owner is known.
  async function stateOf(store: OfflineStore): Promise<string> {
    const owner = await store.offlineOwner();
    if (owner) return `active for ${owner}`;
    const { database } = await rawDatabase();
    const held: unknown = await database.get("accounts", "$suspended");
    database.close();
    if (held === undefined) return "free";
    return typeof held === "string" ? `held for ${held}` : "held for nobody";
  }

  // from, operation, to, how far the epoch rises, answer
  for (const [from, operation, to, rise, answer] of [
    ["free", "anna returns", "active for anna", 0, "epoch"],
    ["free", "boris signs in", "active for boris", 0, "epoch"],
    ["free", "park", "free", 1, true],
    ["free", "suspend", "held for nobody", 1, true],
    ["free", "anna signs out", "held for nobody", 1, true],
    ["active for anna", "anna returns", "active for anna", 0, "epoch"],
    ["active for anna", "boris appears", "active for anna", 0, null],
    ["active for anna", "boris signs in", "active for boris", 1, "epoch"],
    ["active for anna", "park", "held for anna", 1, true],
    ["active for anna", "suspend", "held for anna", 1, true],
    ["active for anna", "anna signs out", "held for nobody", 1, true],
    ["active for anna", "boris signs out", "active for anna", 0, false],
    ["active for anna", "anna is forgotten", "held for nobody", 1, undefined],
    ["active for anna", "boris is forgotten", "active for anna", 0, undefined],
    ["active for anna", "wipe all", "free", 1, true],
    ["held for anna", "anna returns", "held for anna", 0, null],
    ["held for anna", "anna signs in", "active for anna", 0, "epoch"],
    ["held for anna", "boris signs in", "active for boris", 1, "epoch"],
    ["held for anna", "park", "held for anna", 1, true],
    ["held for anna", "suspend", "held for anna", 1, true],
    ["held for anna", "boris signs out", "held for nobody", 1, true],
    ["held for nobody", "anna returns", "held for nobody", 0, null],
    ["held for nobody", "anna signs in", "active for anna", 1, "epoch"],
    ["held for nobody", "wipe all", "free", 1, true],
  ] as const) {
    // A sign-in raises the epoch only if the holder changes. From "held for anna", anna keeps
    // epoch 1 (rise 0), while boris gets 2 (rise 1). From "held for nobody" the holder is true,
    // which differs from every name, so even anna gets a rise of 1.
    test(`${from}: ${operation} → ${to}`, async () => {
      const store = freshDevice();
      await setUps[from]?.(store);
      // Read after the set-up, so that the rise measures the operation alone.
      const before = await store.offlineEpoch();
      const result = await operations[operation]?.(store);
      const epoch = await store.offlineEpoch();
      expect(await stateOf(store)).toBe(to);
      expect(epoch - before).toBe(rise);
      // A successful activation answers the epoch itself, which may be 0. The exact comparison
      // keeps that 0 apart from null, the refusal.
      expect(result).toBe(answer === "epoch" ? epoch : answer);
    });
  }

  test("a moved epoch stops every transition", async () => {
    const store = freshDevice();
    await store.activateOfflineOwner("anna");
    const old = await store.offlineEpoch();
    await store.parkOfflineOwner();
    // Anna is held and authenticated, so under the present epoch this would succeed. Only the old
    // epoch, 0 against 1, makes it refuse.
    expect(await store.activateOfflineOwner("anna", old, true)).toBe(null);
    expect(await store.parkOfflineOwner(old)).toBe(false);
    expect(await store.suspendSnapshots(old)).toBe(false);
    expect(await store.clearOfflineOwner("anna", old)).toBe(false);
    expect(await store.clearSnapshots(old)).toBe(false);
    // The one step comes from parking. A refused transition writes no state, so the four calls
    // above add nothing.
    expect(await store.offlineEpoch()).toBe(old + 1);
  });

  test("names that would collide with the store's own entries are no owners", async () => {
    const store = freshDevice();
    expect(await store.activateOfflineOwner("$epoch")).toBe(null);
    expect(await store.clearOfflineOwner("")).toBe(false);
    // Unlike the transitions, a save throws for such a name. With no epoch given it reads the
    // present one first, which also opens the database for the raw look below.
    await expect(store.saveSnapshot("$active", "draft/x", 1)).rejects.toThrow("Invalid owner");
    // Not even "$epoch" is there, since it is written only together with a transition that goes
    // through.
    expect((await rawDatabase()).accounts).toEqual([]);
  });

  test("other windows learn of an account change from the browser storage", async () => {
    const store = freshDevice();
    // A storage event isn't sent to the window that made the change. The frame has the same origin
    // and storage, so it hears what another window would.
    const other = document.createElement("iframe");
    document.body.append(other);
    const heard: (string | null)[] = [];
    const next = (): Promise<void> =>
      new Promise((resolve) =>
        other.contentWindow?.addEventListener(
          "storage",
          (event) => {
            if (event.key === `${name}-owner`) heard.push(event.newValue);
            resolve();
          },
          { once: true },
        ),
      );
    // Each step changes the stored value, from nothing to anna, to boris, to nothing. Writing an
    // equal value would fire no event, and the wait would not end.
    for (const change of [
      () => store.activateOfflineOwner("anna"),
      () => store.activateOfflineOwner("boris", undefined, true),
      () => store.suspendSnapshots(),
    ]) {
      // The listener has to be in place before the change, or the event could pass unheard.
      const event = next();
      await change();
      await event;
    }
    expect(heard).toEqual(["anna", "boris", null]);
    other.remove();
  });
});

describe("records", () => {
  test("come back as they were", async () => {
    const store = freshDevice();
    // The lone surrogate can't be expressed in UTF-8: encoded directly it would come back as a
    // replacement character, so this value shows that the text survives sealing exactly.
    expect(await store.saveSnapshot("anna", "/api/me", { id: "anna", я: [1, null, "\ud800"] })).toBe(true);
    const file = new File(["%PDF"], "Договор/1.pdf", { type: "application/pdf" });
    expect(await store.saveBlobSnapshot("anna", "file", file)).toBe(true);
    // A new window has no key in memory, so it must get it from the database.
    const me = await openWindow().loadSnapshot("anna", "/api/me");
    expect(me?.value).toEqual({ id: "anna", я: [1, null, "\ud800"] });
    expect(me?.epoch).toBe(0);
    const opened = (await store.loadSnapshot("anna", "file"))?.value as File;
    expect([opened.name, opened.type, await opened.text()]).toEqual(["Договор_1.pdf", "application/pdf", "%PDF"]);
    await store.removeSnapshot("anna", "file");
    expect(await store.loadSnapshot("anna", "file")).toBe(null);
  });

  test("nothing readable lies on the disk", async () => {
    const store = freshDevice();
    await store.saveSnapshot("anna", "draft/chat/1", { body: "Встретимся у фонтана" });
    await store.saveBlobSnapshot("anna", "file", new File(["Секретный план"], "план.txt", { type: "text/plain" }));
    const { records } = await rawDatabase();
    const written: string[] = [];
    // Walks nested values and decodes byte arrays as text, so that plain text stored as bytes
    // would be found too. Keys aren't collected; they carry the owner and the path.
    const collect = (value: unknown): void => {
      if (value instanceof Uint8Array) written.push(new TextDecoder().decode(value));
      else if (typeof value === "object" && value !== null) Object.values(value).forEach(collect);
      else written.push(String(value));
    };
    records.forEach(collect);
    // Without this, a walk that found nothing would pass the next check.
    expect(written.length).toBeGreaterThan(10);
    expect(written.join("\n")).not.toMatch(/фонтан|план/i);
  });

  test("a key of the first releases still opens its records and takes the present form", async () => {
    const store = freshDevice();
    await store.saveSnapshot("anna", "old", 1);
    const { database } = await rawDatabase();
    const key = await database.get("accounts", "anna");
    // Puts the same key back in the older form, wrapped in an object, under the owner's name.
    await database.put("accounts", { key }, "anna");
    const later = openWindow();
    expect((await later.loadSnapshot("anna", "old"))?.value).toBe(1);
    await later.saveSnapshot("anna", "new", 2);
    expect(await database.get("accounts", "anna")).toBeInstanceOf(CryptoKey);
    // The old record still opens after the entry was rewritten, so the key was carried over and
    // not replaced by a new one.
    expect((await openWindow().loadSnapshot("anna", "old"))?.value).toBe(1);
    database.close();
  });

  test("a damaged or misplaced record fails instead of showing something else", async () => {
    const store = freshDevice();
    await store.saveSnapshot("anna", "secret", "Анна");
    await store.saveSnapshot("boris", "secret", "Борис");
    const { database } = await rawDatabase();
    const key = (owner: string, path: string) => JSON.stringify([owner, path]);
    const record = await database.get("snapshots", key("anna", "secret"));
    await database.put("snapshots", record, key("boris", "secret"));
    // Same owner and so the same key: this copy can fail only if the record is bound to its path
    // as well.
    await database.put("snapshots", record, key("anna", "elsewhere"));
    // Flips one bit after the two copies were stored. IndexedDB clones a value when it is put, so
    // the copies keep the intact data and fail only for their place.
    record.data[3] ^= 1;
    await database.put("snapshots", record, key("anna", "secret"));
    database.close();
    await expect(store.loadSnapshot("boris", "secret")).rejects.toThrow();
    await expect(store.loadSnapshot("anna", "elsewhere")).rejects.toThrow();
    await expect(store.loadSnapshot("anna", "secret")).rejects.toThrow();
    // later writes work in spite of the failure
    expect(await store.saveSnapshot("anna", "secret", "снова")).toBe(true);
  });

  // The name here hides the database name inside this loop only; freshDevice and rawDatabase go on
  // using the shared one. With nobody active, signing out leaves a hold. Forgetting u1 while u10
  // is active leaves the state as it was.
  for (const [name, user, state, exit] of [
    ["signing out", null, "$suspended", (store: OfflineStore) => store.clearOfflineOwner("u1")],
    ["forgetting a saved account", "u10", "$active", (store: OfflineStore) => store.forgetOfflineOwner("u1")],
  ] as const) {
    test(`${name} takes all of one owner and nothing of another`, async () => {
      const store = freshDevice();
      // The first name is the beginning of the second, and the third contains the signs that
      // separate the parts of a JSON key. Matching keys by their beginning would delete too much.
      for (const owner of ["u1", "u10", 'u1","']) await store.saveSnapshot(owner, "draft/chat/1", owner);
      if (user) await store.activateOfflineOwner(user);
      await exit(store);
      const { keys, accounts, database } = await rawDatabase();
      database.close();
      expect(keys).toHaveLength(2);
      expect(accounts.sort()).toEqual([state, "$epoch", 'u1","', "u10"].sort());
      // Signing out has left a hold, which only an authenticated activation ends.
      await store.activateOfflineOwner("u10", undefined, true);
      expect((await store.loadSnapshot("u10", "draft/chat/1"))?.value).toBe("u10");
    });
  }
});

describe("two windows", () => {
  test("change one record 200 times each and lose no write", async () => {
    const windows = [freshDevice(), openWindow()];
    await Promise.all(
      windows.map(async (store) => {
        // Each window awaits its own updates, so the contest is between the windows. Had both read
        // 7 and written 8, one step would be lost and the sum would fall short of 400.
        for (let count = 0; count < 200; count += 1) await store.updateSnapshot("anna", "counter", increment);
      }),
    );
    expect((await windows[0]?.loadSnapshot("anna", "counter"))?.value).toBe(400);
  });

  // If each window stored a key of its own, the last would replace the others, and their records
  // would no longer open. Reading through new windows rules out keys that are merely remembered.
  test("write the first record of an owner at once and share one key", async () => {
    const windows = [freshDevice(), openWindow(), openWindow(), openWindow()];
    await Promise.all(windows.map((store, index) => store.saveSnapshot("anna", `first/${index}`, index)));
    for (const [index] of windows.entries())
      expect((await openWindow().loadSnapshot("anna", `first/${index}`))?.value).toBe(index);
  });

  for (const [event, change] of [
    ["a switch", (store: OfflineStore) => store.activateOfflineOwner("boris", undefined, true)],
    ["a suspension", (store: OfflineStore) => store.suspendSnapshots()],
    ["a sign-out", (store: OfflineStore) => store.clearOfflineOwner("anna")],
  ] as const) {
    test(`${event} in one stops what the other had begun`, async () => {
      const store = freshDevice();
      // The first epoch is 0, a valid answer, hence ?? and not ||. A refusal becomes -1, which no
      // epoch equals.
      const epoch = (await store.activateOfflineOwner("anna")) ?? -1;
      await store.saveSnapshot("anna", "known", "Анна", epoch);
      // A true etag makes the guards below hold for the record, so what refuses those calls is the
      // change of account.
      const etag = (await store.loadSnapshot("anna", "known"))?.etag ?? null;
      const blob = new Blob([new Uint8Array(2_000_000)]);
      // many writes are under way when the account changes
      const running = Array.from({ length: 30 }, (_, index) => store.saveBlobSnapshot("anna", `late/${index}`, blob));
      // One write is finished and the others are queued behind it, so the change falls in the
      // middle.
      await running[0];
      await change(openWindow());
      const results = await Promise.all(running);
      expect(results.at(-1)).toBe(false);
      // whatever was sealed before the change may not land after it
      const { keys, database } = await rawDatabase();
      database.close();
      // A switch or a suspension keeps the records already written, one for each true answer. A
      // sign-out deletes these too.
      expect(keys.filter((key) => key.includes("late/"))).toHaveLength(
        event === "a sign-out" ? 0 : results.filter(Boolean).length,
      );

      const guards = [{ path: "known", etag }];
      expect(await store.loadSnapshot("anna", "known")).toBe(null);
      expect(await store.loadSnapshotPair("anna", ["known", "b"])).toBe(null);
      expect(await store.saveSnapshot("anna", "x", 1, epoch)).toBe(false);
      expect(await store.updateSnapshot("anna", "x", increment, epoch)).toBe(null);
      expect(await store.updateSnapshotPair("anna", ["x", "y"], () => [1, 2], epoch)).toBe(null);
      expect(await store.saveBlobSnapshotGuarded("anna", "x", blob, guards, epoch)).toBe(false);
      expect(await store.updateSnapshotGuarded("anna", "x", increment, guards, epoch)).toBe(null);
      expect(await store.removeSnapshotGuarded("anna", "x", guards, epoch)).toBe(false);
      // the owner can't write under the new epoch either
      expect(await store.saveSnapshot("anna", "x", 1)).toBe(false);
      const after = await rawDatabase();
      after.database.close();
      expect(after.keys.some((key) => key.includes('"x"') || key.includes("boris"))).toBe(false);
    });
  }
});

describe("the database", () => {
  test("makes way for a newer release", async () => {
    const store = freshDevice();
    await store.saveSnapshot("anna", "a", 1);
    // A higher version can open only when older connections are closed, so this would hang if the
    // store held on to its own.
    const newer = await openDB(name, 3);
    expect(newer.objectStoreNames).toContain("snapshots");
    newer.close();
  });

  test("says which window is in the way, and opens when that one is gone", async () => {
    const store = freshDevice();
    // This plain connection doesn't close itself when asked to, and so blocks the upgrade that the
    // store needs.
    const old = await openDB(name, 1);
    await expect(store.offlineEpoch()).rejects.toThrow("Закройте другое окно QUILBA и повторите");
    old.close();
    // Calls may still fail for a moment after the closing. Null stands for such a failure and lets
    // the poll try again until the epoch, 0, is read.
    await expect.poll(() => store.offlineEpoch().catch(() => null)).toBe(0);
  });
});

test("other windows learn when the account changes, and only then", async () => {
  const store = freshDevice();
  const heard: unknown[] = [];
  // A channel doesn't hear its own messages but does hear those of another channel object in the
  // same window, so no second window is needed.
  const channel = new BroadcastChannel(`${name}-owner`);
  channel.onmessage = ({ data }) => heard.push(data);
  // each read of the account activates it anew
  for (const owner of ["anna", "anna", "boris", "boris"]) await store.activateOfflineOwner(owner, undefined, true);
  // Boris is active, so the state and its epoch stay as they are and nothing is sent.
  await store.forgetOfflineOwner("anna");
  await store.suspendSnapshots();
  // A message follows a raised epoch only: anna takes a free device at epoch 0 unheard, boris
  // raises it to 1, his repeat adds nothing, and the suspension raises it to 2 with nobody active,
  // hence null.
  await expect.poll(() => heard).toEqual(["boris", null]);
  channel.close();
});
