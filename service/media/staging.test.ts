/*
 * Sends a random file of 2,500,000 bytes in pieces through the upload routes and compares the
 * replies with what lies on the disk. The usual path is start, pieces, seal, publish, and
 * uploadAll covers the first two; the tests interrupt, repeat or reorder these steps. Each test
 * gets a service of its own, so a request id can recur from test to test, while within a test it
 * leads back to the same upload. Waiting is done by moving the service's clock and running the
 * hourly work by hand.
 */
import { createHash, randomBytes } from "node:crypto";
import { existsSync, rmSync, statSync } from "node:fs";
import { beforeEach, expect, test, vi } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";
import { pathOf } from "./files";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
/**
 * Pieces of 1,048,576 bytes make three of this: they start at 0, 1,048,576 and 2,097,152, and the
 * last one has 402,848 bytes.
 */
const bytes = randomBytes(2_500_000);
const sha = (part: Uint8Array) => createHash("sha256").update(part).digest("hex");
const form = {
  requestId: "request-0123456789",
  filename: "Поход.mp4",
  mime: "video/mp4",
  size: bytes.length,
  sha256: sha(bytes),
};

beforeEach(() => {
  world = openTestService();
  anna = world.person("Анна");
});

/**
 * The digest is a parameter of its own so that a test can announce one that doesn't fit the piece.
 * At the end of the file subarray stops at the last byte, so the last piece comes out shorter
 * without a special case.
 */
async function chunk(
  id: string,
  start: number,
  part: Uint8Array = bytes.subarray(start, start + 1024 * 1024),
  digest = sha(part),
) {
  const headers = { "x-quilba-upload-offset": String(start), "x-quilba-chunk-sha256": digest };
  const path = `/api/upload-staging/chunk?id=${id}`;
  const response = await anna.fetch(path, { method: "POST", body: new Uint8Array(part), headers });
  return { status: response.status, body: (await response.json()) as { offset: number } };
}

const step = async (name: string, id: string, who = anna) => {
  const response = await who.fetch(`/api/upload-staging/${name}?id=${id}`, { method: "POST" });
  return { status: response.status, body: await response.json() };
};

async function uploadAll(): Promise<string> {
  const { id } = (await anna.post("/api/upload-staging", form)).body;
  // The next offset comes from the reply and isn't counted here. If the server already has 1 MiB,
  // the piece at 0 is answered with 1,048,576 and the loop goes on from there.
  for (let offset = 0; offset < bytes.length; ) offset = (await chunk(id, offset)).body.offset;
  return id;
}

// An upload reserves its announced size before a byte arrives. Four times 512 MiB is exactly the 2
// GiB of an account, and reaching the limit is still allowed, so four of the twenty pass.
test("files that come at the same time don't go beyond the account's limit together", async () => {
  const start = (number: number) =>
    anna.post("/api/upload-staging", { ...form, requestId: `r${number}`, size: 512 * 1024 ** 2 });
  const replies = await Promise.all(Array.from({ length: 20 }, (_, number) => start(number)));
  expect(replies.map(({ status }) => status).filter((status) => status === 200)).toHaveLength(4);
  // a known upload continues, and a cancelled one makes room
  expect((await start(0)).status).toBe(200);
  // This frees 512 MiB, which r20 takes, so r21 finds the account full again.
  await anna.post("/api/upload-staging/cancel", { requestId: "r0", confirm: true });
  expect([(await start(20)).status, (await start(21)).status]).toEqual([200, 413]);
});

test("a piece that can't be saved leaves the file as it was", async () => {
  const complain = vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { id } = (await anna.post("/api/upload-staging", form)).body;
  const { offset } = (await chunk(id, 0)).body;
  const size = () => statSync(pathOf(world.service, id)).size;
  // The trigger fails the update of the offset, which comes after the bytes have been written. So
  // the route has to cut the file back to its old length.
  world.service.db.exec("create trigger full before update of offset on stages begin select raise(abort, 'full'); end");
  expect([(await chunk(id, offset)).status, size()]).toEqual([500, offset]);
  world.service.db.exec("drop trigger full");
  // The same piece fits now because the row and the file still agree on 1,048,576; afterwards the
  // file has 2,097,152 bytes.
  expect([(await chunk(id, offset)).status, size()]).toEqual([200, 2 * offset]);
  complain.mockRestore();
});

test("who takes a file back while it is checked meets no fault", async () => {
  const piece = Buffer.from("Снег");
  const small = { ...form, size: piece.length, sha256: sha(piece) };
  // Which request gets ahead isn't fixed, so the race is run forty times, with a new request id
  // each time because a cancelled one can't be started again.
  for (let turn = 0; turn < 40; turn += 1) {
    const requestId = `r${turn}`;
    const { id } = (await anna.post("/api/upload-staging", { ...small, requestId })).body;
    await chunk(id, 0, piece);
    // Not awaited yet, so that the cancellation and the seal are under way together.
    const takenBack = anna.post("/api/upload-staging/cancel", { requestId, confirm: true });
    // 410 means that the seal found the upload cancelled already, 200 that it had passed this
    // check before. The cancellation has to succeed in both cases.
    expect([200, 410]).toContain((await step("seal", id)).status);
    expect((await takenBack).body.state).toBe("cancelled");
  }
});

test("a large file goes on where it stopped and becomes one file", async () => {
  const { body: stage } = await anna.post("/api/upload-staging", form);
  await chunk(stage.id, 0);
  // a lost reply, a damaged piece, and a piece that comes too early
  expect((await chunk(stage.id, 0)).body.offset).toBe(1024 * 1024);
  expect((await chunk(stage.id, 1024 * 1024, bytes.subarray(0, 10), sha(bytes))).status).toBe(400);
  expect((await chunk(stage.id, 2 * 1024 * 1024)).status).toBe(409);
  expect((await step("seal", stage.id)).status).toBe(409);
  // Starting again with the same request is how a device learns where to continue.
  expect((await anna.post("/api/upload-staging", form)).body).toEqual({ ...stage, offset: 1024 * 1024 });

  const id = await uploadAll();
  expect(id).toBe(stage.id);
  expect((await step("publish", id)).status).toBe(409);
  // The second publish must succeed without adding the file twice, since a device repeats it when
  // a reply is lost.
  for (const name of ["seal", "publish", "publish"]) expect((await step(name, id)).status).toBe(200);
  const published = (await step("publish", id)).body;
  expect(published).toEqual({ id, bytes: bytes.length, sha256: form.sha256, stagingOnly: false });
  const file = await anna.fetch(`/api/files/${id}`);
  expect(sha(new Uint8Array(await file.arrayBuffer()))).toBe(form.sha256);
  expect((await step("publish", id, world.person("Борис"))).status).toBe(404);
});

test("a file that is not what was announced is not published", async () => {
  // The size fits the four bytes sent below, but the digest belongs to the large file, so nothing
  // before the seal can notice the difference.
  const { id } = (await anna.post("/api/upload-staging", { ...form, size: 4 })).body;
  await chunk(id, 0, Buffer.from("fake"));
  expect((await step("seal", id)).status).toBe(409);
  expect((await anna.post("/api/upload-staging", { ...form, size: 4 })).body.offset).toBe(0);
});

test("a file in use cannot be discarded, a free one can, twice", async () => {
  const id = await uploadAll();
  for (const name of ["seal", "publish"]) await step(name, id);
  const target = (await anna.post("/api/chats", { peer: world.person("Борис").account })).body.id;
  await anna.post("/api/thread", { scope: "chat", target, id: "m1", body: "", media: id });
  const discard = () => anna.post(`/api/upload-staging/discard?id=${id}`, { confirm: true });
  const refused = await discard();
  expect([refused.status, refused.body.code, refused.body.fileId]).toEqual([409, "FILE_REFERENCED", id]);
  await anna.post("/api/message-cancel", { scope: "chat", target, id: "m1" });
  // The row of the upload outlives the file, so the second discard still finds it and gives the
  // same answer.
  for (let tries = 0; tries < 2; tries++) expect((await discard()).body).toEqual({ id, state: "removed" });
  expect((await step("publish", id)).status).toBe(410);
});

test("a file that the disk has lost is asked for once more, or can be given up", async () => {
  const id = await uploadAll();
  for (const name of ["seal", "publish"]) await step(name, id);
  // Takes away the bytes alone: the database still says that the file is published.
  rmSync(pathOf(world.service, id));
  expect((await step("publish", id)).status).toBe(410);
  expect((await anna.post("/api/upload-staging", form)).body.code).toBe("UPLOAD_EXPIRED");
  const { requestId } = form;
  expect((await anna.post("/api/upload-staging/cancel", { confirm: true, requestId })).body.state).toBe("cancelled");
});

test("a file stays as long as a device tries to send its message, and a week more", async () => {
  const id = await uploadAll();
  await step("seal", id);
  const day = 86_400_000;
  // The clock moves on to day 0, 6, 12 and 20. Each successful publish renews the upload, so gaps
  // of six days do no harm even when twelve have passed in all, and the gap of eight ends it.
  for (const [days, status] of [
    [0, 200],
    [6, 200],
    [6, 200],
    [8, 410],
  ] as const) {
    world.clock.now += days * day;
    runHourly(world.service);
    expect((await step("publish", id)).status).toBe(status);
  }
  expect(existsSync(pathOf(world.service, id))).toBe(false);
  expect((await anna.post("/api/upload-staging", form)).body.code).toBe("UPLOAD_EXPIRED");
});

test("a file stays as long as something shows it", async () => {
  const id = await uploadAll();
  await step("seal", id);
  await step("publish", id);
  const post = { kind: "post", client_id: "post-1", body: "Поход", audience: "all", media: id, country: "", city: "" };
  expect((await anna.post("/api/posts", post)).status).toBe(200);
  world.clock.now += 30 * 86_400_000;
  runHourly(world.service);
  expect(existsSync(pathOf(world.service, id))).toBe(true);
});

test("who takes a message back takes no room any more with what has arrived of its file", async () => {
  const { id } = (await anna.post("/api/upload-staging", form)).body;
  await chunk(id, 0);
  // The message has the same id as the request of the upload, which is how the service finds the
  // pieces to drop.
  await anna.post("/api/message-cancel", { scope: "chat", target: "boris", id: form.requestId });
  expect(existsSync(pathOf(world.service, id))).toBe(false);
  expect((await chunk(id, 1024 * 1024)).status).toBe(410);
});

test("a file that came in pieces for a message that was taken back can be deleted at once, and goes by itself", async () => {
  const id = await uploadAll();
  for (const name of ["seal", "publish"]) await step(name, id);
  const remove = async () => (await anna.post("/api/storage/delete", { id, confirm: true })).status;
  // The file is less than a week old and its message could still come, so deleting is refused
  // until that message is cancelled.
  expect(await remove()).toBe(409);
  await anna.post("/api/message-cancel", { scope: "chat", target: "boris", id: form.requestId });
  expect((await anna.get("/api/storage")).body.files).toMatchObject([{ id, referenced: false }]);
  runHourly(world.service);
  expect([existsSync(pathOf(world.service, id)), await remove()]).toEqual([false, 404]);
});

test("cancelled, published and expired stages say what they are", async () => {
  const cancel = (requestId: string) => anna.post("/api/upload-staging/cancel", { confirm: true, requestId });
  // A cancellation may overtake the start of its upload. It leaves a cancelled row behind, which
  // then refuses the late start.
  const early = await cancel("never-seen-before");
  expect(early.body).toEqual({ id: expect.stringMatching(/^[-a-f0-9]{36}$/), state: "cancelled" });
  const late = await anna.post("/api/upload-staging", { ...form, requestId: "never-seen-before" });
  expect([late.status, late.body.code]).toEqual([410, "UPLOAD_CANCELLED"]);

  await anna.post("/api/upload-staging", { ...form, requestId: "forgotten-upload" });
  world.clock.now += 8 * 86_400_000;
  runHourly(world.service);
  const expired = await anna.post("/api/upload-staging", { ...form, requestId: "forgotten-upload" });
  expect([expired.status, expired.body.code]).toEqual([410, "UPLOAD_EXPIRED"]);

  const id = await uploadAll();
  for (const name of ["seal", "publish"]) await step(name, id);
  const published = await cancel(form.requestId);
  expect([published.status, published.body.code, published.body.fileId]).toEqual([410, "UPLOAD_PUBLISHED", id]);
});
