/*
 * Tests the encrypted repository against a real browser store, from the first byte saved to the
 * last part removed. Each test opens one or more repositories over a shared store, so that they
 * act like separate windows that know of each other only through what is stored. Interruptions,
 * cancellations and account changes are started from `onProgress`, in the middle of a save. The
 * tests then check what a later call finds: the stored bytes, the recorded digest, the index of
 * slots, or a refusal with its status.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { bytesDigest } from "../kit/text-digest";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createEncryptedUploadRepository, type UploadRepositoryOptions } from "./encrypted-upload-repository";

/**
 * Parts of 64 KiB give a file of a few hundred kilobytes several parts. The repository refuses to
 * start with a size outside `smallestPart` and `largestPart`.
 */
const partBytes = 65_536;
const id = `large-${"a".repeat(64)}`;
let name = "";
let store: OfflineStore;
let epoch = 0;

/**
 * `epoch` is read at the moment of the call. After a change of account, a test has to pass the new
 * one itself.
 */
const openWindow = (more: Partial<UploadRepositoryOptions> = {}) =>
  createEncryptedUploadRepository({ store, owner: "anna", epoch, partBytes, ...more });

/** Bytes that differ from part to part, and from one seed to another. */
function fileOf(size: number, seed = 1, fileName = "Поход.mp4"): File {
  // The seed shows from byte 256 on: there `256 * 31` adds 0 modulo 256 and `256 >> 8` is 1, so
  // the byte is 1 for seed 1 and 2 for seed 2. Two files of equal size can thus be told apart only
  // by their contents.
  const bytes = new Uint8Array(size).map((_, at) => (at * 31 + (at >> 8) * seed) & 255);
  return new File([bytes], fileName, { type: "video/mp4" });
}

// A random name keeps the tests apart. The epoch is read only after the account is active, since
// the repository is bound to both.
beforeEach(async () => {
  name = `large-files-${crypto.randomUUID()}`;
  store = createOfflineStore({ name, ownerStorageKey: name });
  await store.activateOfflineOwner("anna");
  epoch = await store.offlineEpoch();
});
afterEach(() => {
  // Not awaited, because IndexedDB holds a deletion back for as long as a connection to the
  // database is open.
  void deleteDB(name);
  localStorage.clear();
});

test("a file is read once, and given back range by range", async () => {
  const file = fileOf(2.5 * partBytes);
  let read = 0;
  // Bound before `slice` is replaced, as the counting version would otherwise call itself without
  // end.
  const slice = file.slice.bind(file);
  file.slice = (start = 0, end = file.size) => {
    read += end - start;
    return slice(start, end);
  };
  const repository = openWindow();
  const stored = await repository.saveFile(id, file);
  // Storing and hashing must share one pass: a second one would make this twice the size.
  expect(read).toBe(file.size);
  const bytes = await file.arrayBuffer();
  expect(await repository.digest(id)).toBe(await bytesDigest(bytes));
  // The ranges cover the inside of a part, the border between two parts, the whole file, its last
  // byte and an empty range.
  for (const [start, end] of [
    [0, 10],
    [partBytes - 5, partBytes + 5],
    [0, file.size],
    [file.size - 1, file.size],
    [7, 7],
  ] as const)
    expect(new Uint8Array(await stored.slice(start, end).arrayBuffer())).toEqual(
      new Uint8Array(bytes.slice(start, end)),
    );
  expect([stored.name, stored.type, stored.size]).toEqual(["Поход.mp4", "video/mp4", file.size]);
});

test("an interrupted save goes on with the same file, and with no other", async () => {
  const file = fileOf(4 * partBytes);
  const stop = new AbortController();
  // Stops after two of the four parts, at 131072 bytes, so that half of the file is already
  // stored.
  const onProgress = (bytes: number) => bytes === 2 * partBytes && stop.abort();
  const interrupted = openWindow().saveFile(id, file, { signal: stop.signal, onProgress });
  await expect(interrupted).rejects.toMatchObject({ name: "AbortError" });
  await expect(openWindow().file(id)).rejects.toThrow("Файл ещё не сохранён полностью. Выберите тот же файл.");

  const otherFile = "В черновике уже выбран другой файл";
  // This file has the same size and differs only in its bytes, while the next one already differs
  // in size.
  await expect(openWindow().saveFile(id, fileOf(4 * partBytes, 2))).rejects.toThrow(otherFile);
  await expect(openWindow().saveFile(id, fileOf(3 * partBytes))).rejects.toThrow(otherFile);

  let written = 0;
  const counting: OfflineStore = {
    ...store,
    saveBlobSnapshotGuarded(...record) {
      written += 1;
      return store.saveBlobSnapshotGuarded(...record);
    },
  };
  const repository = openWindow({ store: counting });
  await repository.saveFile(id, file);
  // Two of four parts were there, so only the other two are written. The refused save below must
  // not raise the count.
  expect(written).toBe(2);
  expect(await repository.digest(id)).toBe(await bytesDigest(await file.arrayBuffer()));
  await expect(repository.saveFile(id, fileOf(4 * partBytes, 2))).rejects.toThrow(otherFile);
  expect(written).toBe(2);
});

test("two windows that store different files under one id do not mix them", async () => {
  const results = await Promise.allSettled(
    [fileOf(5 * partBytes, 1), fileOf(5 * partBytes, 2)].map((file) => openWindow().saveFile(id, file)),
  );
  // Sorted, because either window may be the first to get the lock.
  expect(results.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  const stored = await openWindow().file(id);
  const bytes = await stored.slice(0, stored.size).arrayBuffer();
  // Parts from both files would give bytes that don't match the recorded digest.
  expect(await bytesDigest(bytes)).toBe(await openWindow().digest(id));
});

test("what was given up elsewhere takes no more parts, and frees its room", async () => {
  const file = fileOf(3 * partBytes);
  const there = openWindow();
  let cancelling: Promise<unknown> = Promise.resolve();
  const onProgress = () => {
    // The callback can't wait for the cancellation, so the promise is kept and awaited after the
    // save has failed.
    cancelling = there.requestCancellation("anna", id);
  };
  await expect(openWindow().saveFile(id, file, { onProgress })).rejects.toThrow("Загрузка отменяется");
  await cancelling;
  const job = { owner: "anna", requestId: null, state: "cancelled" } as const;
  // The clean-up below is for the state `cancelled`, and asking for cancellation alone doesn't end
  // the job.
  await there.save("anna", id, job);
  expect(await there.cleanupCancelled(id, { confirm: true })).toEqual({ releasedReservedBytes: file.size });
  expect(await there.cleanupCancelled(id, { confirm: true })).toEqual({
    releasedReservedBytes: 0,
    alreadyRemoved: true,
  });
  expect(await there.slots()).toEqual({});
  // The job record outlives the parts and the slot. It is what makes the next save under this id
  // fail.
  expect((await store.listSnapshots("anna", "resumable-files/")).filter((path) => path.includes(id))).toEqual([
    `resumable-files/${id}/job`,
  ]);
  await expect(there.saveFile(id, file)).rejects.toMatchObject({ status: 409, message: "Загрузка отменена" });
});

test("a file stays while somebody needs it, also through an interrupted clean-up", async () => {
  const repository = openWindow();
  const source = await repository.saveFile(id, fileOf(2 * partBytes));
  await repository.retainFile(id, "draft:1");
  await expect(repository.requestCancellation("anna", id)).rejects.toMatchObject({ code: "FILE_REFERENCED" });
  // The guards are taken while `draft:1` is in the slot. Releasing it changes the index, so the
  // same commit then writes nothing and gives null.
  const guards = await repository.queueCommitGuards(id, "draft:1");
  const commit = () => store.updateSnapshotGuarded("anna", "draft", () => "named", guards, epoch);
  expect(await commit()).toBe("named");
  await repository.releaseFile(id, "draft:1");
  expect(await commit()).toBeNull();

  await repository.requestCancellation("anna", id);
  await repository.save("anna", id, { owner: "anna", requestId: null, state: "cancelled" });
  const failing: OfflineStore = {
    ...store,
    async removeSnapshotGuarded(owner, path, ...rest) {
      // Fails after the slot was claimed for deletion but before it is dropped. The file must then
      // be unusable, also through a source opened earlier, while a second clean-up can still
      // finish.
      if (path.endsWith("/part/1")) throw new Error("killed");
      return store.removeSnapshotGuarded(owner, path, ...rest);
    },
  };
  await expect(openWindow({ store: failing }).cleanupCancelled(id, { confirm: true })).rejects.toThrow("killed");
  await expect(repository.retainFile(id, "draft:1")).rejects.toMatchObject({ status: 410 });
  await expect(source.slice(0, 1).arrayBuffer()).rejects.toMatchObject({ status: 410 });
  expect(await repository.cleanupCancelled(id, { confirm: true })).toEqual({ releasedReservedBytes: 2 * partBytes });
});

test("the room is shared by all files, and the name loses half an emoji", async () => {
  const repository = openWindow({ maxBytes: 3 * partBytes });
  // The emoji takes two UTF-16 units, the first of them at position 180. The stored name ends
  // before it, not in its middle.
  const stored = await repository.saveFile(id, fileOf(2 * partBytes, 1, `${"я".repeat(179)}🎿/лыжи`));
  expect(stored.name).toBe("я".repeat(179));
  // Two of three parts are taken, so one part and one byte are too many together, though not for a
  // single file. Four parts exceed the limit for one file and get 413 instead.
  const second = repository.saveFile(`${id}-2`, fileOf(partBytes + 1));
  await expect(second).rejects.toMatchObject({ status: 507, message: "Лимит локальных вложений исчерпан" });
  await expect(repository.saveFile(id, fileOf(4 * partBytes))).rejects.toMatchObject({ status: 413 });
});

test("another account in the middle stops the save and sees nothing of it", async () => {
  const onProgress = () => void store.activateOfflineOwner("boris", undefined, true);
  const save = openWindow().saveFile(id, fileOf(6 * partBytes), { onProgress });
  await expect(save).rejects.toMatchObject({ status: 409, message: "Аккаунт изменился. Черновик сохранён." });
  // The outer `epoch` still belongs to the first account, so the new one is read here.
  const boris = openWindow({ owner: "boris", epoch: await store.offlineEpoch() });
  expect(await boris.slots()).toEqual({});
  await expect(boris.load("anna", id)).rejects.toMatchObject({ status: 403 });
});
