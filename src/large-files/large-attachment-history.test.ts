/*
 * Follows the local copy of a sent large file through reading, hiding, eviction and release by the
 * queue. `openDevice` prepares a device that has sent message m1 and binds the steps to it, so a
 * test mainly chooses their order. Sending alone makes no copy readable: `remember` has to write
 * the note first. The store and the repository are then checked directly, to see which note and
 * which references are left.
 */
import { expect, test } from "vitest";
import { noteExpiringFiles } from "../worker/expiring-files";
import { rememberMessageAction } from "../worker/offline-message-marks";
import { largeBytes as bytes, createLargeFileDevice } from "./large-files-testing";

const conversation = { owner: "anna", epoch: 0, scope: "chat", target: "boris" };
/**
 * This string is the address to read and also the end of the note's path, so the order of its
 * parameters matters.
 */
const address = "/api/chat-file?message=m1&scope=chat&target=boris";

/** A device whose queue has just sent a large file. */
async function openDevice(name?: string, type?: string) {
  const device = await createLargeFileDevice();
  const { store, history, send } = device;
  const entry = await send("m1", name, type);
  const id = entry.externalFile?.id ?? "";
  const read = (more = "", range?: string) => history.response(new URL(address + more, location.origin), { range });
  const note = () => store.loadSnapshot("anna", `large-history${address}`);
  // By default the etag is read at the time of the call, like a caller who has just seen the note.
  // A test passes an older one to play a caller who is behind.
  const evict = async (etag = note().then((record) => record?.etag ?? null)) =>
    history.evictLocal("chat", "boris", "m1", await etag, { confirm: true });
  // The spread comes first, so that this `release` replaces the device's own and needs no
  // argument.
  return { ...device, id, entry, release: () => device.release(entry), read, note, evict };
}

test("a file that was sent is read from the parts that it was sent from, for as long as they are needed", async () => {
  const { history, repository, entry, release, read, evict, id } = await openDevice("it's.mp4");
  expect(await read()).toBeNull();
  expect(await history.remember(entry)).toBe(true);
  // The queue gives up its reference only after `remember` has taken one for the history. With no
  // note, the release would delete the parts.
  expect(await release()).toBe(true);
  const reply = await read();
  expect(new Uint8Array((await reply?.arrayBuffer()) ?? [])).toEqual(bytes);
  // An apostrophe separates the parts of `filename*`, so the one in the name has to arrive as %27.
  expect(Object.fromEntries(reply?.headers ?? [])).toEqual({
    "accept-ranges": "bytes",
    "cache-control": "no-store",
    "content-disposition": "inline; filename*=UTF-8''it%27s.mp4",
    "content-length": String(bytes.length),
    "content-security-policy": "sandbox",
    "content-type": "video/mp4",
    "x-content-type-options": "nosniff",
    "x-quilba-offline": "1",
  });

  expect(await evict()).toMatchObject({ removed: 1, releasedReservedBytes: bytes.length });
  expect([await read(), await repository.slots()]).toEqual([null, {}]);
  // The note is gone by now, so the second call has nothing to compare an etag with and reports
  // success with 0 removed.
  expect(await evict()).toMatchObject({ removed: 0, alreadyRemoved: true });
  // after a crash the queue may ask again: then it has nothing to wait for
  expect(await history.remember(entry)).toBe(true);
  // The true answer above didn't bring the file back: its job is complete and notes that the local
  // file was removed.
  await expect(repository.file(id)).rejects.toThrow();
});

// Both ends are inclusive, and an end beyond the file would be cut to its last byte. "bytes=-1"
// counts from the end and asks for the last byte alone.
test.each<[range: string, first: number, last: number]>([
  ["bytes=0-0", 0, 0],
  ["bytes=131000-132000", 131_000, bytes.length - 1],
  ["bytes=65530-65540", 65_530, 65_540],
  ["bytes=-1", bytes.length - 1, bytes.length - 1],
])("a player reads %s", async (range, first, last) => {
  const { history, entry, read } = await openDevice();
  await history.remember(entry);
  const reply = await read("", range);
  expect([reply?.status, reply?.headers.get("content-range")]).toEqual([206, `bytes ${first}-${last}/${bytes.length}`]);
  // `slice` leaves out its end, hence the added one: 65530 to 65540 gives 11 bytes.
  expect(new Uint8Array((await reply?.arrayBuffer()) ?? [])).toEqual(bytes.slice(first, last + 1));
  // Several ranges in one request are refused as a whole, even though each lies within the file.
  expect((await read("", "bytes=0-1,5-6"))?.status).toBe(416);
});

test("a page that was sent never runs with the reader's session", async () => {
  const { history, entry, read } = await openDevice("a.html", "text/html");
  await history.remember(entry);
  // The plain address is read as well, because a page must come as an attachment even when no
  // download was asked for.
  for (const reply of [await read(), await read("&download=1")]) {
    const headers = ["content-disposition", "content-security-policy", "x-content-type-options"];
    expect(headers.map((name) => reply?.headers.get(name))).toEqual([
      "attachment; filename*=UTF-8''a.html",
      "sandbox",
      "nosniff",
    ]);
  }
});

test.each<[what: string, change: (device: Awaited<ReturnType<typeof openDevice>>) => Promise<unknown>]>([
  ["hidden", ({ store }) => rememberMessageAction(store, { ...conversation, message: "m1", action: "hide" })],
  ["deleted", ({ store }) => rememberMessageAction(store, { ...conversation, message: "m1", action: "delete" })],
  ["expired", ({ store }) => noteExpiringFiles(store, conversation, new Map([[address, 1]]))],
  ["taken by another account", ({ store }) => store.activateOfflineOwner("boris", undefined, true)],
])("a message that is %s shows its file no more, not even to who is reading it", async (_, change) => {
  const device = await openDevice();
  await device.history.remember(device.entry);
  const source = await device.history.source("chat", "boris", "m1");
  // One range is read successfully before the change, so the later failure comes from the check
  // made at each range and not from opening the file.
  await source?.slice(0, 10).arrayBuffer();
  await change(device);
  await expect(source?.slice(0, 10).arrayBuffer()).rejects.toMatchObject({ status: 409 });
  // A new read may answer null or fail, as it can after a change of account. Either way no file is
  // shown.
  expect(await device.read().catch(() => null)).toBeNull();
});

test("the queue lets go of the file of a message that nobody can see any more", async () => {
  const { store, history, repository, entry, release } = await openDevice();
  await rememberMessageAction(store, { ...conversation, message: "m1", action: "delete" });
  // The deletion came first, so no note is written. The release must still succeed and free the
  // space, or the file would stay for good.
  expect(await history.remember(entry)).toBe(false);
  expect(await release()).toBe(true);
  expect(await repository.slots()).toEqual({});
});

test("without the proof, or for another file, nothing is let go", async () => {
  const { history, repository, entry, id } = await openDevice();
  expect(await history.releaseQueueReference(entry, "pending-send/message-receipt/none")).toBe(false);
  // The revision is part of the file's id, so another one gives an id that doesn't match, and this
  // throws. A different `deliveredMedia` below only gives false.
  const other = { ...entry, attachmentRevision: "draft-2" };
  await expect(history.remember(other)).rejects.toThrow("Файл относится к другой отправке");
  expect(await history.remember({ ...entry, deliveredMedia: "another" })).toBe(false);
  expect((await repository.slots())[id]?.references).toEqual([`queue:${id}`]);
});

test("a clean-up that a crash has interrupted hides the copy, and is finished by the next one", async () => {
  const { store, history, repository, entry, release, read, note, evict, id } = await openDevice();
  await history.remember(entry);
  await release();
  // As long as no removal is noted, an old etag is refused and the copy stays readable.
  await expect(evict(Promise.resolve("older"))).rejects.toThrow("Список кэша изменился");
  expect(await read()).not.toBeNull();

  // This sets by hand the state that a crash leaves between noting the removal and deleting the
  // copy.
  await store.updateSnapshot("anna", `large-history${address}`, (old) => ({ ...(old as object), evicting: true }));
  expect(await read()).toBeNull();
  await repository.retainFile(id, `draft:${id}`);
  // The same old etag is accepted now, because a noted removal is finished without comparing it.
  // The draft's reference keeps the parts, yet 1 is counted, since the history's note is removed.
  expect(await evict(Promise.resolve("older"))).toMatchObject({ removed: 1, retainedForReferences: true });
  expect([await note(), (await repository.slots())[id]?.references]).toEqual([null, [`draft:${id}`]]);
});
