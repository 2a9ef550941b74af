/*
 * Drives the message queue and the large-file service together, from choosing a file to its
 * arrival with a message, through broken uploads, withdrawals and changes of account. The pages
 * that openPage makes within a test share one device name and two test servers, so a second page
 * carries on from what the first one left behind. A test plans trouble by calling next on a server
 * before the request that should meet it. It then compares what the servers received with what the
 * queue and the file slots still hold.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { uuid } from "../kit/ids";
import { bytesDigest } from "../kit/text-digest";
import { fileIndexPath } from "../outbox/large-file-binding";
import { createTestServer } from "../outbox/outbox-testing";
import type { OutgoingMessage } from "../outbox/outgoing-message";
import { createOfflineStore } from "../store/offline-store";
import { createLargeAttachmentSupport } from "./large-attachment-support";
import { storingLock } from "./large-file-sweep";
import type { LargeUploadProgress } from "./large-files";
import { createStagingServer } from "./staging-testing";

/**
 * The second term shifts the pattern by one with every 512 bytes; without it the content would
 * repeat after 256. At 0 the value is 0, while at 512 it is (15872 + 1) & 255 = 1.
 */
const bytes = Uint8Array.from({ length: 700 * 1024 }, (_, at) => (at * 31 + (at >> 9)) & 255);
const film = new File([bytes], "Юбилей.mp4", { type: "video/mp4" });
const anna = { scope: "chat", target: "anna" } as const;

let owner: string;
/**
 * The account that the page shows, as getOwner reports it. It starts equal to owner, and a test
 * changes it to act out a switch of accounts while owner stays the same.
 */
let account: string;
/**
 * Names the store, so every page opened within a test finds the same saved data, and the next test
 * starts with an empty device.
 */
let device: string;
let server: ReturnType<typeof createTestServer>;
let staging: ReturnType<typeof createStagingServer>;

beforeEach(() => {
  owner = uuid();
  account = owner;
  device = uuid();
  server = createTestServer(owner);
  staging = createStagingServer();
});

afterEach(() => {
  vi.useRealTimers();
  // Takes back the Date.now spy of the last test, which would otherwise leave the clock two hours
  // ahead.
  vi.restoreAllMocks();
});

/** Opens a page on the device. Its memory is lost when it ends. */
async function openPage() {
  const store = createOfflineStore({ name: device, ownerStorageKey: device });
  await store.activateOfflineOwner(owner);
  const progress: LargeUploadProgress[] = [];
  const { controller, forOwner } = createLargeAttachmentSupport({
    getOwner: () => account,
    store,
    // Pieces and the other upload steps go to the staging server, everything else to the message
    // server. Both keep their own list of planned answers, so a test must call next on the right
    // one.
    fetcher: (url, options) => (url.startsWith("/api/upload-staging") ? staging : server).fetcher(url, options),
    onProgress: (one) => progress.push(one),
  });
  const files = await forOwner(owner);
  return {
    store,
    controller,
    progress,
    files,
    sync: () => controller.sync(owner),
    entries: () => controller.queue.read(owner),
    // Joins the holders of all files into one list: a file held by its draft and by one message
    // gives two entries.
    references: async () => Object.values(await files.repository.slots()).flatMap(({ references }) => references),
    choose: (revision = "film") => files.draft.save("chat", "anna", film, revision),
    async send(body: string, more: Partial<OutgoingMessage> = {}) {
      // The body doubles as the revision, so messages in one test need different bodies. The
      // attachment revision matches the default of choose, which must have run before.
      await files.enqueueCached({ owner, ...anna, body, revision: body, attachmentRevision: "film", ...more });
      return (await controller.queue.read(owner)).at(-1) ?? expect.fail();
    },
    async saveHistory() {
      const messages = [...server.messages.values()];
      // Saves the server's messages as the device's copy of the conversation. The next sync can
      // then find the sent message in the history and let its queue entry go.
      await store.saveSnapshot(owner, "/api/thread?scope=chat&target=anna", { messages });
    },
  };
}

const stageOf = () => [...staging.stages.values()];
const pieces = () => staging.calls.filter((call) => call.startsWith("POST /chunk"));

test.each([
  ["the upload begins", () => staging.next("POST ", "lost")],
  ["a piece has arrived", () => staging.next("POST /chunk", async () => undefined, { status: 500 })],
  ["the file is whole", () => staging.next("POST /seal", "lost")],
  ["the file is published", () => staging.next("POST /publish", "lost")],
  ["the message is sent", () => server.next("POST /api/thread", "lost")],
])("a large file arrives once, and no piece twice, although the page is killed when %s", async (_, breakOff) => {
  const page = await openPage();
  await page.choose();
  const { id } = await page.send("Смотрите");
  // A second text in the same conversation shows that order is kept: it must not arrive while the
  // message with the film before it is unsent.
  await page.controller.enqueue({ owner, ...anna, body: "Следом", revision: "later" });
  breakOff();
  await expect(page.sync()).rejects.toThrow();
  expect(server.bodies()).not.toContain("Следом");

  const next = await openPage();
  expect(await next.sync()).toMatchObject({ pending: 0 });
  expect(server.bodies()).toEqual(["Смотрите", "Следом"]);
  expect(server.messages.get(id)?.media).toBe(stageOf()[0]?.id);
  // One stage means that the second page continued the upload of the first instead of starting
  // another. The film makes three different piece requests.
  expect([stageOf().length, new Set(pieces()).size]).toEqual([1, 3]);
  expect(await bytesDigest(await new Blob(stageOf()[0]?.pieces).arrayBuffer())).toBe(await bytesDigest(bytes.buffer));

  await next.saveHistory();
  await next.sync();
  expect(await next.entries()).toEqual([]);
  // The reference of the queue is gone by now. The draft and the history each hold the file on
  // their own, so the local copy stays readable.
  expect((await next.references()).map((one) => one.split(":")[0]).sort()).toEqual(["draft", "history"]);
  const copy = await next.files.history.source("chat", "anna", id);
  expect(new Uint8Array((await copy?.slice(5, 15).arrayBuffer()) ?? [])).toEqual(bytes.slice(5, 15));
});

test("a page that was killed while it stored a file takes no room from the next one; a page that stores one does", async () => {
  const page = await openPage();
  const id = "killed-0123456789abcdef";
  // The slot claims 512 MiB and has just been changed, so its age gives no reason to drop it. What
  // decides is whether a page holds its storing lock.
  const slot = { generation: uuid(), size: 512 * 1024 * 1024, references: [], changed: Date.now() };
  await page.store.saveSnapshot(owner, fileIndexPath, { version: 1, files: { [id]: slot } });
  // Holding the lock plays a page that is still storing: its reserved room counts, and the new
  // file is refused with 507.
  await navigator.locks.request(storingLock(id), async () => {
    await expect(page.choose("early")).rejects.toMatchObject({ status: 507 });
  });
  // The lock is free again, so the abandoned slot gives way, and only the film's own slot is left.
  await page.choose();
  expect(Object.keys(await page.files.repository.slots())).toHaveLength(1);
});

test("texts of other conversations pass a large file, in its own window too", async () => {
  const page = await openPage();
  await page.choose();
  await page.send("Смотрите");
  let goOn = () => {};
  const pause = new Promise<void>((resolve) => {
    // The executor runs at once, so goOn already releases the pause when the planned answer is
    // registered below.
    goOn = resolve;
  });
  staging.next("POST /chunk", () => pause);
  const run = page.sync();
  // Waits until the first piece is really on its way; otherwise the text to the other conversation
  // might go out before the upload begins and prove nothing.
  await expect.poll(() => pieces().length).toBe(1);
  await page.controller.enqueue({ owner, ...anna, target: "boris", body: "Борису", revision: "1" });
  await page.controller.send(owner);
  expect(server.bodies()).toEqual(["Борису"]);
  goOn();
  await run;
  expect(server.bodies()).toEqual(["Борису", "Смотрите"]);
  expect(page.progress.map(({ phase }) => phase)).toEqual(
    "checking uploading uploading uploading uploading publishing complete".split(" "),
  );
});

test.each([
  ["frees its place", false, { cacheRemoved: true }],
  ["keeps it for its draft", true, { cacheRemoved: false, retainedForReferences: true }],
])("a message that is taken back while its file goes up %s", async (_, isDraft, outcome) => {
  const page = await openPage();
  const { file } = await page.choose();
  const entry = await page.send("Смотрите");
  // Without the draft's reference the queue is the only holder, so taking the message back can
  // free the file.
  if (!isDraft) await page.files.repository.releaseFile(file.id, `draft:${file.id}`);
  staging.next("POST /chunk", "silence");
  const run = page.sync();
  await expect.poll(() => pieces().length).toBe(1);
  expect(await page.files.cancelMessage(entry, { confirm: true })).toMatchObject({ cancelled: true, ...outcome });
  // The interrupted run has to end without an error, since withdrawing a message is no failure of
  // the sync.
  await run;
  expect([server.bodies(), await page.entries()]).toEqual([[], []]);
  expect(await page.references()).toEqual(isDraft ? [`draft:${file.id}`] : []);
  // the call is repeated, as after a lost answer
  expect(await page.files.cancelMessage(entry, { confirm: true })).toMatchObject(outcome);
});

test("of two messages with the same file one is taken back, and the other one arrives with it", async () => {
  const page = await openPage();
  const { file } = await page.choose();
  const first = await page.send("Первое");
  await page.send("Второе");
  // Leaves the two queued messages as the only holders. Taking back the first one lowers the count
  // from two to one, so the bytes must stay for the second.
  await page.files.repository.releaseFile(file.id, `draft:${file.id}`);
  expect(await page.references()).toHaveLength(2);
  expect(await page.files.cancelMessage(first, { confirm: true })).toMatchObject({ retainedForReferences: true });
  await page.sync();
  expect(server.bodies()).toEqual(["Второе"]);
  expect(stageOf()).toHaveLength(1);
});

test("what was taken back without a network lets go of its file when the queue has told the server", async () => {
  const page = await openPage();
  const { file } = await page.choose();
  const entry = await page.send("Смотрите");
  await page.files.repository.releaseFile(file.id, `draft:${file.id}`);
  server.next("POST /api/message-cancel", "down");
  await expect(page.files.cancelMessage(entry, { confirm: true })).rejects.toThrow();
  // The wish to cancel outlives the failed request, which lets the later sync repeat it.
  expect(await page.entries()).toMatchObject([{ status: "cancel_requested" }]);
  await page.sync();
  // The queue starts letting go of the file without waiting for it, so the slot may vanish only
  // after sync has returned. That is why this polls.
  await expect.poll(async () => Object.keys(await page.files.repository.slots())).toEqual([]);
  expect(await page.entries()).toEqual([]);
});

test("another account stops an upload; its own one finds everything as it was", async () => {
  const page = await openPage();
  await page.choose();
  await page.send("Смотрите");
  // Switches the account in the middle of the first piece, both in the page and in the store, so
  // the upload has to stop after that one request.
  staging.next("POST /chunk", async () => {
    account = "boris";
    await page.store.activateOfflineOwner("boris", undefined, true);
  });
  // How the run ends doesn't matter here; the next line checks what reached the servers.
  await page.sync().catch(() => undefined);
  expect([pieces().length, server.bodies()]).toEqual([1, []]);
  await expect(page.controller.enqueue({ owner, ...anna, body: "Нет", revision: "1" })).rejects.toThrow(
    "Аккаунт изменился",
  );

  account = owner;
  await page.store.activateOfflineOwner(owner, undefined, true);
  const next = await openPage();
  await next.sync();
  expect([server.bodies(), new Set(pieces()).size]).toEqual([["Смотрите"], 3]);
});

test("a file that was held for a message which was never written goes; one that waits with its message stays", async () => {
  const page = await openPage();
  const { file } = await page.choose();
  await page.send("Смотрите");
  const lost = "large-0123456789abcdef";
  await page.files.repository.saveFile(lost, film);
  // Imitates a page that ended between holding the file and writing its message: the reference
  // names a queue entry that doesn't exist.
  await page.files.repository.retainFile(lost, "queue:never-written");
  const now = Date.now();
  // Moves the clock on by 7,200,000 ms, so that both files are two hours old when the next page
  // opens. Only the missing message tells them apart.
  vi.spyOn(Date, "now").mockReturnValue(now + 2 * 3_600_000);
  const { files } = await openPage();
  await expect.poll(async () => Object.keys(await files.repository.slots())).toEqual([file.id]);
  expect(await page.references()).toHaveLength(2);
});
