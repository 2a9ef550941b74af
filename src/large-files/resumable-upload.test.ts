/*
 * Tries the resumable upload of a large file against a staging server in memory and a real
 * encrypted repository in the browser's database. Nearly all tests open pages with `openPage`,
 * which share the repository, the server and the account but no memory, so a second page shows
 * what survives the first. Troubles are queued on the server before a call, and its log tells
 * which pieces went out and in what order. One test asks the piece size alone, without any upload.
 */
import { deleteDB } from "idb";
import { afterEach, beforeEach, expect, test } from "vitest";
import { pause } from "../kit/pause";
import { bytesDigest } from "../kit/text-digest";
import { createOfflineStore } from "../store/offline-store";
import { createEncryptedUploadRepository } from "./encrypted-upload-repository";
import type { EncryptedUploadRepository, UploadJob } from "./large-files";
import type { PieceSender } from "./piece-sending";
import { createPieceSize } from "./piece-size";
import { createResumableUploader, type ResumableUploaderOptions } from "./resumable-upload";
import { createStagingServer } from "./staging-testing";

const kibibyte = 1024;
const id = `large-${"a".repeat(64)}`;
const file = new File([new Uint8Array(600 * kibibyte).map((_, at) => (at * 31 + (at >> 9)) & 255)], "Поход.mp4");

let name = "";
let server: ReturnType<typeof createStagingServer>;
let repository: EncryptedUploadRepository;
let account: string;
let requests = 0;

/** Opens a page. Its memory is lost when it ends. */
const openPage = (more: Partial<ResumableUploaderOptions> = {}) =>
  createResumableUploader({
    owner: "anna",
    // Read at each call, so a test can change the account in the middle of an upload.
    currentOwner: () => account,
    ...repository,
    fetcher: server.fetcher,
    // Counted ids can be foretold: the first upload of a test has `request-1-0123456789`.
    requestId() {
      requests += 1;
      return `request-${requests}-0123456789`;
    },
    ...more,
  });

const sendFile = async (page = openPage()) => page.upload(id, await repository.file(id), { verifyPublished: true });
/**
 * The third word of a logged call is `start+bytes`, such as `0+262144`.
 */
const pieces = () => server.calls.filter((call) => call.startsWith("POST /chunk")).map((call) => call.split(" ")[2]);
const arrived = async () => {
  const stage = [...server.stages.values()].at(-1);
  return bytesDigest(await new Blob(stage?.pieces).arrayBuffer());
};
const job = () => repository.load("anna", id) as Promise<UploadJob>;

beforeEach(async () => {
  [server, account, requests] = [createStagingServer(), "anna", 0];
  name = `uploads-${crypto.randomUUID()}`;
  const store = createOfflineStore({ name, ownerStorageKey: name });
  await store.activateOfflineOwner("anna");
  const epoch = await store.offlineEpoch();
  // Stored parts of 200 KiB don't end where pieces of 256 KiB do: the first piece needs bytes of
  // two parts.
  repository = createEncryptedUploadRepository({ store, owner: "anna", epoch, partBytes: 200 * kibibyte });
  await repository.saveFile(id, file);
});
afterEach(() => {
  // Not awaited, as a database is deleted only after its open connections have closed. Each test
  // has a database name of its own and needn't wait.
  void deleteDB(name);
  localStorage.clear();
});

test("a file arrives in pieces, is confirmed, and is not sent again", async () => {
  const phases: string[] = [];
  const page = openPage({ onProgress: ({ phase, bytes }) => phases.push(`${phase} ${bytes / kibibyte}`) });
  const fileId = await sendFile(page);
  // 600 KiB go out as 256, 256 and 88 KiB.
  expect(pieces()).toEqual(["0+262144", "262144+262144", "524288+90112"]);
  expect(await arrived()).toBe(await repository.digest(id));
  expect(phases).toEqual([
    "checking 0",
    "uploading 0",
    "uploading 256",
    "uploading 512",
    "uploading 600",
    "publishing 600",
    "complete 600",
  ]);
  // With an empty log, the next lines prove that a finished file costs two requests and no piece.
  server.calls.length = 0;
  expect(await sendFile(page)).toBe(fileId);
  expect(server.calls).toEqual(["GET ", "POST /publish"]);
  expect(phases.slice(-2)).toEqual(["checking 0", "complete 600"]);
});

test("a short break is waited for; after a longer one another page goes on where the server stopped", async () => {
  server.next("POST /chunk", "lost");
  server.next("GET ", async () => undefined, "down");
  server.next("POST /seal", "down");
  await expect(sendFile()).rejects.toThrow("Failed to fetch");
  expect(await sendFile()).toBe((await job()).fileId);
  // The first piece arrived though its answer was lost, so the next begins at 262144. The loss
  // halves the size to 128 KiB, and the rest is too short for the four quick pieces that would
  // double it. No start appears twice: all the pieces had arrived before the seal failed.
  expect(pieces()).toEqual(["0+262144", "262144+131072", "393216+131072", "524288+90112"]);
  expect(server.stages.size).toBe(1);
  expect(server.calls.filter((call) => call === "GET ")).toHaveLength(4);
});

test.each([
  ["is refused", { status: 413 }, "refused"],
  ["finds no connection", "down", "uploading"],
] as const)("who sends a file that %s is told so only when waiting doesn't help", async (_, trouble, last) => {
  const phases: string[] = [];
  server.next("POST /seal", trouble);
  await expect(sendFile(openPage({ onProgress: ({ phase }) => phases.push(phase) }))).rejects.toThrow();
  expect(phases.at(-1)).toBe(last);
});

test("a piece that comes too late makes the next ones smaller, down to 64 KiB", async () => {
  // Two pieces run into the timeout, and each halves the size: 256, 128, then 64 KiB, which gets
  // an answer.
  server.next("POST /chunk", "silence", "silence");
  await sendFile(openPage({ timeoutMs: 400 }));
  const sizes = pieces().map((piece) => Number(piece?.split("+")[1]) / kibibyte);
  expect(sizes.slice(0, 3)).toEqual([256, 128, 64]);
  expect(await arrived()).toBe(await repository.digest(id));

  server = createStagingServer();
  // The first piece now has the smallest size already and none has arrived before it, so a loss
  // leaves nothing to try and the error goes out.
  server.chunkBytes = 64 * kibibyte;
  server.next("POST /chunk", "silence");
  await repository.saveFile(`${id}-2`, file);
  const late = openPage({ timeoutMs: 400 }).upload(`${id}-2`, await repository.file(`${id}-2`));
  await expect(late).rejects.toThrow("Нет ответа сервера");
});

/** A line that carries so much in 100 ms, and tells when it moves if it `isHeard`. */
const lineOf =
  (bytes: number, isHeard: boolean): PieceSender =>
  async (url, options, onSent) => {
    // A piece that is given up stops at the next step of 100 ms and doesn't reach the server.
    for (let left = (options.body as Blob).size; left > 0; left -= bytes) {
      await pause(100);
      options.signal?.throwIfAborted();
      if (isHeard) onSent();
    }
    return server.fetcher(url, options);
  };

test.each([
  // in one piece it would take 1.2 s
  ["a new page throws no piece away", 3072, 800, lineOf(256 * kibibyte, false)],
  // each piece takes 1.6 s
  ["a piece that moves isn't given up", 256, 600, lineOf(16 * kibibyte, true)],
])("on a slow line %s", async (_, size, timeoutMs, sender) => {
  // The server would take 4 MiB at once, so only the page's own first size of 256 KiB keeps the
  // film from going out whole.
  server.chunkBytes = 4096 * kibibyte;
  const film = new File([new Uint8Array(size * kibibyte)], "Поход.mp4");
  await openPage({ timeoutMs, sender }).upload(`${id}-2`, film);
  const sent = pieces().map((piece) => Number(piece?.split("+")[1]));
  expect(sent.reduce((sum, bytes) => sum + bytes)).toBe(film.size);
});

test("pieces grow again only after several for which twice as much would arrive in good time", () => {
  // With 30 s, a piece is quick below 3.75 s and slow above 15 s.
  const size = createPieceSize(30_000);
  const lose = (bytes: number, tookMs = 100) => [
    size.lost(bytes * kibibyte, tookMs),
    size.atMost(1024 * kibibyte) / kibibyte,
  ];
  expect(lose(1024)).toEqual([true, 512]);
  const arrive = (count: number, bytes: number, tookMs: number) => {
    for (let piece = 0; piece < count; piece += 1) size.arrived(bytes * kibibyte, tookMs);
    return size.atMost(1024 * kibibyte) / kibibyte;
  };
  // 9 s is neither quick nor slow, so the size stays. Pieces of 100 KiB are smaller than the size
  // and don't count, and of the quick ones only the fourth doubles it.
  expect(arrive(9, 512, 9000)).toBe(512);
  expect(arrive(9, 100, 10)).toBe(512);
  expect(arrive(3, 512, 3000)).toBe(512);
  expect(arrive(1, 512, 3000)).toBe(1024);
  // a single break doesn't change a size that has just arrived, but a silent line does
  expect([arrive(2, 1024, 100), lose(1024), lose(1024)]).toEqual([1024, [true, 1024], [true, 512]]);
  expect([arrive(2, 512, 100), lose(512, 30_000)]).toEqual([512, [true, 256]]);
  // At 64 KiB a loss is hopeless at first. One piece that arrives makes the next loss worth
  // another try, though the size can't shrink.
  expect([lose(64), arrive(1, 64, 100), lose(64)]).toEqual([[false, 64], 64, [true, 64]]);
});

test("an expired staging and a lost file are sent anew, once", async () => {
  const expired = { status: 410, code: "UPLOAD_EXPIRED" };
  // The expired staging is replaced under a second request id, and the job remembers the first.
  server.next("POST /chunk", expired);
  const fileId = await sendFile();
  expect(await job()).toMatchObject({ state: "complete", previousRequestId: "request-1-0123456789" });
  server.next("POST /publish", { status: 404 });
  expect(await sendFile()).not.toBe(fileId);
  expect(await job()).toMatchObject({ state: "complete", previousFileId: fileId });

  await repository.saveFile(`${id}-2`, file);
  // The upload starts anew once. The second refusal goes to the caller.
  server.next("POST ", expired, expired);
  const twice = openPage().upload(`${id}-2`, await repository.file(`${id}-2`));
  await expect(twice).rejects.toMatchObject({ status: 410, code: "UPLOAD_EXPIRED" });
});

test("another account, a cancellation elsewhere and a doubtful answer stop the upload", async () => {
  const stop = (during: () => unknown) => openPage({ onProgress: ({ phase }) => phase === "uploading" && during() });
  await expect(
    sendFile(
      stop(() => {
        account = "boris";
      }),
    ),
  ).rejects.toMatchObject({ status: 409, message: "Аккаунт изменился. Загрузка сохранена." });
  account = "anna";

  const stage = [...server.stages.values()][0];
  // The server now describes another content under the same request, so its position must not be
  // trusted.
  if (stage) stage.sha256 = "0".repeat(64);
  await expect(sendFile()).rejects.toThrow("Позиция загрузки не подтверждена");

  let cancelling: Promise<unknown> | undefined;
  if (stage) stage.sha256 = await repository.digest(id);
  const cancelled = stop(() => {
    // The phase is told more than once, but the cancellation may start only once. Its promise is
    // kept and awaited after the upload has failed.
    cancelling ??= openPage().cancel(id, { confirm: true });
  });
  await expect(sendFile(cancelled)).rejects.toMatchObject({ status: 409 });
  expect(await cancelling).toEqual({ cancelled: true });
  await expect(sendFile()).rejects.toThrow("Загрузка отменена");
});

test("what was never sent is cancelled without a word, what was published is told", async () => {
  expect(await openPage().cancel(id, { confirm: true })).toEqual({ cancelled: true });
  expect(server.calls).toEqual([]);

  const other = `${id}-2`;
  await repository.saveFile(other, file);
  // The file is published, but the page doesn't learn of it. The cancellation then finds out from
  // the server's refusal and tells the file's id.
  server.next("POST /publish", "lost");
  await expect(openPage().upload(other, await repository.file(other))).rejects.toThrow();
  const fileId = [...server.stages.values()][0]?.id;
  server.next("POST /cancel", { status: 410, code: "UPLOAD_PUBLISHED" });
  expect(await openPage().cancel(other, { confirm: true })).toEqual({ alreadyPublished: true, fileId });
  // While something refers to the file, discarding leaves it published. The same call succeeds
  // once the server no longer objects.
  server.next("POST /discard", { status: 409, code: "FILE_REFERENCED" });
  expect(await openPage().discard(other, { confirm: true })).toMatchObject({ retainedPublished: true });
  expect(await openPage().discard(other, { confirm: true })).toEqual({ cancelled: true, serverRemoved: true });
  expect((await repository.load("anna", other))?.state).toBe("cancelled");
});
