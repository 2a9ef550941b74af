/*
 * Tries the upload of a message's photo in pieces, through the transport of the queue. `server`
 * stands for the message API and `staging` for the place where pieces are gathered. Each attempt
 * opens a queue of its own, so only the upload's id and what the staging server holds can join one
 * attempt to the next. The log of the staging server shows how much was sent.
 */
import { beforeEach, expect, test } from "vitest";
import { bytesDigest } from "../kit/text-digest";
import { createTestServer } from "../outbox/outbox-testing";
import { createQueuedMessageTransport } from "../outbox/queued-message-transport";
import { uploadMessageFile } from "./message-file-upload";
import { createStagingServer } from "./staging-testing";

const owner = "anna";
const size = 5 * 1024 * 1024;
/**
 * The second term moves the pattern on by one every 512 bytes: byte 0 is 0 and byte 512 is 1.
 * Without it the bytes would repeat every 256.
 */
const bytes = Uint8Array.from({ length: size }, (_, at) => (at * 31 + (at >> 9)) & 255);
const photo = new Blob([bytes], { type: "image/jpeg" });
const message = { uploadId: "message-0123456789", name: "Ладога.jpg" };

let server: ReturnType<typeof createTestServer>;
let staging: ReturnType<typeof createStagingServer>;

beforeEach(() => {
  server = createTestServer(owner);
  staging = createStagingServer();
  staging.chunkBytes = 1024 * 1024;
});

/** The queue of a page or a service worker, which knows nothing of the one before it. */
const openQueue = () =>
  createQueuedMessageTransport({
    owner,
    fetcher: server.fetcher,
    uploadInPieces: async (file, upload) => uploadMessageFile(file, { ...upload, owner, fetcher: staging.fetcher }),
  });

/**
 * A logged piece ends in `start+bytes`. A piece sent twice counts twice, and the sum is then
 * larger than the photo.
 */
const sentBytes = () =>
  staging.calls
    .filter((call) => call.startsWith("POST /chunk"))
    .reduce((sum, call) => sum + Number(call.split("+")[1]), 0);

test("a photo of which a page has sent a part goes on there, and arrives as it was", async () => {
  const stopped = new AbortController();
  // The first two pieces pass, and the stop comes while the third is on its way.
  staging.next(
    "POST /chunk",
    async () => undefined,
    async () => undefined,
    async () => stopped.abort(),
  );
  await expect(openQueue().upload(photo, message, stopped.signal)).rejects.toThrow();
  const before = sentBytes();
  expect(before).toBeGreaterThan(0);

  const id = await openQueue().upload(photo, message);
  const [stage] = [...staging.stages.values()];
  expect([staging.stages.size, stage?.id, sentBytes()]).toEqual([1, id, size]);
  expect(await bytesDigest(await new Blob(stage?.pieces).arrayBuffer())).toBe(await bytesDigest(bytes));
  expect(server.calls).not.toContain("POST /api/upload");
});

test("a photo that the server has dropped is sent anew", async () => {
  // The plain id and the one with `-1` are refused, so the third attempt goes under `-2`.
  staging.next("POST ", { status: 410, code: "UPLOAD_EXPIRED" }, { status: 410, code: "UPLOAD_EXPIRED" });
  const id = await openQueue().upload(photo, message);
  expect([[...staging.stages.keys()], id]).toEqual([[`${message.uploadId}-2`], [...staging.stages.values()][0]?.id]);
  expect(sentBytes()).toBe(size);
});

test("a lost connection is no refusal, after which the photo would have to pause", async () => {
  staging.next("POST ", "down");
  const error: unknown = await openQueue()
    .upload(photo, message)
    .catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(Error);
  expect(error).not.toHaveProperty("status");
});
