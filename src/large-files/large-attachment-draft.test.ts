/*
 * Tests the list of large files chosen for a message, together with the real repository and store
 * beneath it. The server is replaced by two functions, one that cancels an upload and one that
 * discards a published file, and each test can supply its own. The tests follow a file from being
 * chosen to being removed, with several windows, failures and a change of account in between. They
 * check the visible list and, where room matters, the repository's slots, since a file can leave
 * the one and stay in the other.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { largeFileKey } from "../outbox/large-file-binding";
import { createAttachmentDraftStore } from "../store/attachment-draft";
import { createOfflineStore, type OfflineStore } from "../store/offline-store";
import { createEncryptedUploadRepository } from "./encrypted-upload-repository";
import { createLargeAttachmentDraft } from "./large-attachment-draft";
import type { DraftRemoval, EncryptedUploadRepository, UploadCancelled, UploadDiscarded } from "./large-files";

const partBytes = 65_536;
const me = "anna";
/**
 * The space and the slash show that such text may be part of a place without disturbing the keys
 * made from it.
 */
const place = ["chat", "с мамой/1"] as const;
/**
 * `as const` keeps the type at `true`, and the repository's clean-up refuses any other value.
 */
const confirmed = { confirm: true } as const;

let name = "";
let store: OfflineStore;

/** A server that has no part of a file yet. */
async function cancelLocally(repository: EncryptedUploadRepository, id: string): Promise<UploadCancelled> {
  // The job is marked first and its state read from the answer. A complete one can't be cancelled
  // and is reported with its file id; any other is saved as `cancelled`, the state that the local
  // clean-up works on.
  const job = await repository.requestCancellation(me, id);
  if (job.state === "complete") return { alreadyPublished: true, fileId: job.fileId ?? "" };
  await repository.save(me, id, { ...job, state: "cancelled" });
  return { cancelled: true };
}

async function openWindow(
  server: {
    cancel?: (id: string) => Promise<UploadCancelled>;
    /**
     * By default a discard fails the test, because it makes sense only for a published file.
     */
    discard?: (id: string) => Promise<UploadDiscarded>;
  } = {},
) {
  // Read anew for each window, so that one opened after a change of account belongs to the account
  // that is active then.
  const epoch = await store.offlineEpoch();
  const repository = createEncryptedUploadRepository({ store, owner: me, epoch, partBytes });
  const draft = createLargeAttachmentDraft({
    store,
    repository,
    owner: me,
    epoch,
    cancelUpload: server.cancel ?? ((id) => cancelLocally(repository, id)),
    discardUpload: server.discard ?? (async () => expect.fail("nothing was published")),
  });
  return { repository, ...draft };
}

/**
 * Three parts make 196608 bytes. All films have the same contents, so only their title, length and
 * revision tell them apart.
 */
const film = (title: string, parts = 3) => new File([new Uint8Array(parts * partBytes).fill(7)], title);
const names = async ({ list }: Awaited<ReturnType<typeof openWindow>>) =>
  (await list(...place)).map(({ file, selected }) => `${selected ? "→ " : ""}${file.name}`);

beforeEach(async () => {
  name = `large-drafts-${crypto.randomUUID()}`;
  store = createOfflineStore({ name, ownerStorageKey: name });
  await store.activateOfflineOwner(me);
});
afterEach(() => {
  void deleteDB(name);
  localStorage.clear();
});

test("the last one chosen goes with the message, and all of them stay until somebody removes them", async () => {
  const page = await openWindow();
  await page.save(...place, film("Поход.mp4"), "r1");
  await page.save(...place, film("Юбилей.mp4"), "r2");
  const other = await openWindow();
  expect(await names(other)).toEqual(["Поход.mp4", "→ Юбилей.mp4"]);
  // A choice made in one window shows in the other, as both read it from the store.
  await other.select(...place, "r1");
  expect(await names(page)).toEqual(["→ Поход.mp4", "Юбилей.mp4"]);
  // its message is in the queue
  expect(await createAttachmentDraftStore(store).clear(me, ...place, "r1")).toBe(true);
  // Once the message is queued, no file is chosen any more, but both stay in the list.
  expect(await names(page)).toEqual(["Поход.mp4", "Юбилей.mp4"]);
  expect(await page.list("group", place[1])).toEqual([]);
});

// Each window has its own repository, so the three saves meet only in the store. An entry written
// from an outdated list would drop another one, and fewer than three would remain.
test("files that are chosen at the same moment don't push each other out", async () => {
  const windows = await Promise.all([openWindow(), openWindow(), openWindow()]);
  await Promise.all(windows.map(({ save }, index) => save(...place, film(`${index}.mp4`), `r${index}`)));
  expect(await windows[0]?.list(...place)).toHaveLength(3);
});

test("a file is chosen although another window changes its own all the time", async () => {
  const other = await openWindow();
  const id = `large-${"a".repeat(64)}`;
  await other.repository.saveFile(id, film("Юбилей.mp4", 1));
  let writes = 0;
  // Taken from the original store, which `other` also keeps using. Its changes therefore don't
  // pass through the wrapper and aren't counted.
  const { updateSnapshotGuarded } = store;
  store = {
    ...store,
    async updateSnapshotGuarded(...wanted) {
      writes += 1;
      const change = writes % 2 ? other.repository.retainFile : other.repository.releaseFile;
      // Odd calls add the reference and even calls remove it, just before the page's own write.
      // The first seven calls are disturbed in this way and the eighth is not, so a save that
      // gives up after a few attempts would fail.
      if (writes % 8 > 0) await change(id, "queue:m1");
      return updateSnapshotGuarded(...wanted);
    },
  };
  const page = await openWindow();
  await page.save(...place, film("Поход.mp4", 1), "r1");
  expect(await names(page)).toEqual(["→ Поход.mp4"]);
});

test("the 21st is refused before a byte of it is stored; those that are there can be chosen", async () => {
  const page = await openWindow();
  for (let count = 0; count < 20; count += 1) await page.save(...place, film(`${count}.mp4`, 1), `r${count}`);
  await expect(page.save(...place, film("Юбилей.mp4"), "r20")).rejects.toMatchObject({
    message: "Сохранено 20 вложений. Сначала разберите прежние версии.",
    status: 429,
  });
  // Still 20 slots: the refused file didn't even reserve room.
  expect(Object.keys(await page.repository.slots())).toHaveLength(20);
  // Revision `r3` is already among the 20, so saving it again adds nothing. It is allowed at the
  // limit and becomes the chosen one.
  await page.save(...place, film("3.mp4", 1), "r3");
  expect((await page.list(...place)).find(({ selected }) => selected)?.revision).toBe("r3");
});

test("one that is called off, or fails, leaves nothing behind", async () => {
  const page = await openWindow();
  const changed = Object.assign(film("Юбилей.mp4"), {
    // Reading from the start gives a single byte, and reading further on fails, as with a file
    // that is no longer what was chosen.
    slice: (start: number) => (start > 0 ? { arrayBuffer: () => Promise.reject(new Error()) } : new Blob(["x"])),
  });
  await expect(page.save(...place, changed, "r0")).rejects.toThrow("Файл изменился. Выберите его снова.");
  const stopping = new AbortController();
  // Stops at the first sign of progress, when room is already reserved. The slots below must be
  // empty all the same.
  const storing = { signal: stopping.signal, onProgress: () => stopping.abort() };
  await expect(page.save(...place, film("Поход.mp4"), "r1", storing)).rejects.toMatchObject({ name: "AbortError" });
  expect([await names(page), await page.repository.slots()]).toEqual([[], {}]);
});

const size = 3 * partBytes;
/**
 * Has the 36 characters, hex digits and hyphens, that `isLongId` asks for.
 */
const published = "0a0a0a0a-0a0a-0a0a-0a0a-0a0a0a0a0a0a";

// Each row holds the end of the test's title, a step before the removal, the expected outcome, and
// the number of slots left.
for (const [what, prepare, outcome, slots] of [
  ["that never went up goes at once", null, { cacheRemoved: true, releasedReservedBytes: size }, 0],
  [
    "that a waiting message needs stays for it",
    (repository: EncryptedUploadRepository, id: string) => repository.retainFile(id, "queue:m1"),
    { cacheRemoved: false, retainedForReferences: true },
    1,
  ],
  [
    "that the server keeps for others goes from here",
    async (repository: EncryptedUploadRepository, id: string) => {
      // `offset` equals `size`, as for a file that went up whole. With the state `complete`,
      // `cancelLocally` answers that the file is already published, and the removal turns to the
      // discard.
      const job = { owner: me, requestId: crypto.randomUUID(), filename: "Поход.mp4", mime: "", size, offset: size };
      const sha256 = await repository.digest(id);
      await repository.save(me, id, { ...job, sha256, state: "complete", serverId: published, fileId: published });
    },
    { cacheRemoved: true, releasedReservedBytes: size, serverFileRetained: true },
    0,
  ],
] as const)
  test(`a removed file ${what}`, async () => {
    // A separate repository, because `discard` needs one before the page that is given it exists.
    const { repository } = await openWindow();
    const page = await openWindow({
      async discard(id) {
        // The discard is first asked for and then confirmed with the id of the published file,
        // which stays on the server. Only after that may the local copy go.
        await repository.requestDiscard(me, id);
        await repository.confirmRetainedDiscard(me, id, published);
        return { retainedPublished: true, localCacheCleanupAllowed: true };
      },
    });
    await page.save(...place, film("Поход.mp4"), "r1");
    // The repository knows the file by a key made from account, place and revision, not by the
    // revision alone.
    await prepare?.(repository, await largeFileKey(me, ...place, "r1"));
    expect(await page.remove(...place, "r1", confirmed)).toEqual({ archiveRemoved: true, ...outcome });
    // The file leaves the list in all three cases, also where a waiting message still holds its
    // slot.
    expect([await names(page), await page.pendingRemovals(...place)]).toEqual([[], []]);
    expect(Object.keys(await repository.slots())).toHaveLength(slots);
  });

test("a removal that was interrupted is finished later", async () => {
  const offline = await openWindow({ cancel: async () => Promise.reject(new Error("Нет связи")) });
  await offline.save(...place, film("Поход.mp4"), "r1");
  await expect(offline.remove(...place, "r1", confirmed)).rejects.toThrow("Нет связи");
  // The removal is recorded before the server is asked. When that fails, the file is gone from the
  // list but its revision is kept as pending, and can't be saved again until the removal is
  // finished.
  expect([await names(offline), await offline.pendingRemovals(...place)]).toEqual([[], ["r1"]]);
  await expect(offline.save(...place, film("Поход.mp4"), "r1")).rejects.toThrow("Сначала завершите удаление");

  const page = await openWindow();
  const done: DraftRemoval = { archiveRemoved: true, cacheRemoved: true };
  expect(await page.remove(...place, "r1", confirmed)).toMatchObject(done);
  // A finished removal can be repeated and says so, while a revision that was never saved is an
  // error.
  expect(await page.remove(...place, "r1", confirmed)).toEqual({ ...done, alreadyRemoved: true });
  await expect(page.remove(...place, "r2", confirmed)).rejects.toThrow("Сохранённое вложение не найдено");
});

test("another account neither sees nor loses anything", async () => {
  const page = await openWindow();
  await page.save(...place, film("Поход.mp4"), "r1");
  // Switches the account during the save. Twenty parts leave enough of it to come when the change
  // takes effect.
  const onProgress = () => void store.activateOfflineOwner("boris", undefined, true);
  await expect(page.save(...place, film("Юбилей.mp4", 20), "r2", { onProgress })).rejects.toThrow("Аккаунт изменился");
  await expect(page.list(...place)).rejects.toThrow("Аккаунт изменился. Вложение сохранено.");
  await store.activateOfflineOwner(me, undefined, true);
  // A new window is needed, since the old one keeps the epoch it was opened with. The save that
  // was broken off has left no entry, and the first film is still chosen.
  expect(await names(await openWindow())).toEqual(["→ Поход.mp4"]);
});
