/*
 * Runs the media routes against a service built afresh for each test, with two people and a chat
 * between them. The usual path is to upload some bytes, hang the returned id on a message of that
 * chat and check what the other person gets, or what is left in the folder and the tables. Where
 * requests alone can't bring about a state, a test replaces a method of the service, harms a
 * stored file or moves the clock. One test opens a real port, so that a client can break off in
 * the middle of a body.
 */
import { once } from "node:events";
import { existsSync, readdirSync, rmSync, truncateSync } from "node:fs";
import { request } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { serve } from "@hono/node-server";
import { beforeEach, expect, test, vi } from "vitest";
import { runHourly } from "../server";
import { openTestService, type TestBrowser } from "../test-service";
import { pathOf } from "./files";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let boris: TestBrowser;
let target: string;

beforeEach(async () => {
  world = openTestService();
  [anna, boris] = [world.person("Анна"), world.person("Борис")];
  target = (await anna.post("/api/chats", { peer: boris.account })).body.id;
});

/**
 * The name travels percent-encoded, because a header can't carry Cyrillic letters. Its space and
 * parentheses matter to the test of the disposition header. The extra headers come last, so they
 * win over the two set here.
 */
async function upload(who: TestBrowser, body: BodyInit, mime: string, headers: Record<string, string> = {}) {
  const name = encodeURIComponent("Отчёт (1).txt");
  const all = { "content-type": mime, "x-file-name": name, ...headers };
  const response = await who.fetch("/api/upload", { method: "POST", body, headers: all });
  return { status: response.status, body: (await response.json()) as { id: string; error?: string } };
}

/**
 * The default id is the one that chatFile asks for, so a test with a single message needn't name
 * it. Both read the target when they are called, after beforeEach has set it.
 */
const send = (media: string, id = "m1") => anna.post("/api/thread", { scope: "chat", target, id, body: "", media });
const chatFile = (who: TestBrowser, more = "", headers = {}) =>
  who.fetch(`/api/chat-file?scope=chat&target=${target}&message=m1${more}`, { headers });

// The key belongs to an account: Anna's repeat with the same bytes gets the same reply, other
// bytes under it get 403, and Boris may use the same key for a file of his own. Without a key the
// same bytes become a new file.
test("an upload with an id is one file, and the id takes no other bytes", async () => {
  const key = { "x-quilba-upload-id": "u1" };
  const first = await upload(anna, "привет", "text/plain", key);
  expect(await upload(anna, "привет", "text/plain", key)).toEqual(first);
  expect((await upload(anna, "другое", "text/plain", key)).status).toBe(403);
  expect((await upload(boris, "другое", "text/plain", key)).body.id).not.toBe(first.body.id);
  expect((await upload(anna, "привет", "text/plain")).body.id).not.toBe(first.body.id);
});

// The two rounds fail at different depths. In the first the row of the file is refused when its
// bytes are already written; in the second that row is in too, and only the record of the call
// fails. Both times the removal that writeBytes leaves for a rollback has to clear the folder.
test("an upload that the disk refuses leaves nothing there", async () => {
  const complain = vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { run, settings } = world.service;
  const files = () => readdirSync(join(settings.data, "files"));
  // with an id, the last row is written after the file's own one
  for (const [table, headers] of [
    ["files", {}],
    ["calls_done", { "x-quilba-upload-id": "u1" }],
  ] as const) {
    // Only the insert into the chosen table fails; other statements reach the real method. That
    // one was taken out before the loop, so the second replacement doesn't wrap the first.
    world.service.run = (sql, ...values) => {
      if (sql.includes(`into ${table}`)) throw Object.assign(new Error(), { code: "SQLITE_FULL" });
      return run(sql, ...values);
    };
    const { status, body } = await upload(anna, "привет", "text/plain", headers);
    expect([status, body.error]).toEqual([500, "На сервере нет места для новых данных. Повторите позже."]);
    expect(files()).toEqual([]);
  }
  world.service.run = run;
  // The same key works now, so the failed attempt left no record under it.
  expect((await upload(anna, "привет", "text/plain", { "x-quilba-upload-id": "u1" })).status).toBe(200);
  expect(files()).toHaveLength(1);
  complain.mockRestore();
});

test.each([
  ["in the middle of a file", false],
  ["while it waits for its turn", true],
])("a line that breaks %s leaves nothing behind, and is no fault of the service", async (_, isWaiting) => {
  // The spy still prints. It is there for the last check: a client that goes away must not be
  // logged as an error.
  const complain = vi.spyOn(console, "error");
  const statuses: number[] = [];
  const server = serve({
    port: 0,
    hostname: "127.0.0.1",
    async fetch(request, env) {
      // Holds the request until its connection has closed, so the app starts with a body that is
      // already broken. The wait rejects if an error event comes before the close, and that is
      // expected here.
      if (isWaiting) await once(env.incoming, "close").catch(() => {});
      const response = await world.app.fetch(request, env);
      statuses.push(response.status);
      return response;
    },
  });
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  for (const path of ["/api/upload", "/api/avatar"]) {
    // The length promises 1000 bytes but three follow, so the body stays incomplete until the line
    // breaks. The three are the start of a JPEG, in line with the declared type.
    const headers = { cookie: anna.cookie, "content-type": "image/jpeg", "content-length": 1000 };
    // Destroying the request makes it emit an error, which would be thrown if nobody listened.
    const sending = request({ port, path, method: "POST", headers }).on("error", () => undefined);
    sending.write(Buffer.from("\xff\xd8\xff", "latin1"));
    // The server must have taken the request before the line breaks, or the app might never see it
    // and the list of statuses would stay short.
    await once(server, "request");
    sending.destroy();
  }
  // The client is gone and can't read a reply, so the statuses are collected on the server's side.
  // They arrive some time after the break, hence the polling.
  await expect.poll(() => statuses).toEqual([408, 408]);
  server.close();
  expect(readdirSync(join(world.service.settings.data, "files"))).toEqual([]);
  // One query covers both tables: no avatar was set and no event was counted.
  expect(world.service.all("select account from avatars union all select kind from event_counts")).toEqual([]);
  expect(complain).not.toHaveBeenCalled();
});

test("too large is 413, a text as a story 415", async () => {
  // One byte more than 15 MiB.
  expect((await upload(anna, new Uint8Array(15 * 1024 * 1024 + 1), "image/png")).status).toBe(413);
  const story = await anna.fetch("/api/upload?purpose=story", {
    method: "POST",
    body: "x",
    headers: { "content-type": "text/plain" },
  });
  expect(story.status).toBe(415);
});

test("a file goes to those who see its message", async () => {
  const { id } = (await upload(anna, "привет", "text/plain")).body;
  const stranger = world.person("Вера");
  // Until a message carries the file, only its owner may open it by id.
  expect((await boris.fetch(`/api/files/${id}`)).status).toBe(404);
  await send(id);
  expect(await (await chatFile(boris)).text()).toBe("привет");
  expect((await boris.fetch(`/api/files/${id}`)).status).toBe(200);
  // The two routes refuse differently. This one names a chat that the stranger isn't in and gives
  // 403; the one by id gives 404, the same as for a file that doesn't exist.
  expect((await chatFile(stranger)).status).toBe(403);
  expect((await stranger.fetch(`/api/files/${id}`)).status).toBe(404);
  // knowing the id of a file isn't enough for sending it
  const own = (await stranger.post("/api/chats", { peer: boris.account })).body.id;
  const stolen = await stranger.post("/api/thread", { scope: "chat", target: own, id: "m2", body: "", media: id });
  expect(stolen.status).toBe(410);

  await anna.post("/api/message-action", { scope: "chat", target, message: "m1", action: "delete" });
  expect((await chatFile(boris)).status).toBe(404);
  expect((await boris.fetch(`/api/files/${id}`)).status).toBe(404);
});

test("a file leaves the disk with the last message or note that has it, and waits for its first one", async () => {
  // Each file meets another fate: the first is forwarded, the second kept in a note, the third
  // sent with a lifetime, the fourth never sent and the fifth cancelled. The keys are the texts
  // themselves, so "5" below means the last one.
  const [shared, noted, expired, waiting, cancelled] = (await Promise.all(
    ["1", "2", "3", "4", "5"].map((text) => upload(anna, text, "text/plain", { "x-quilba-upload-id": text })),
  ).then((all) => all.map(({ body }) => body.id))) as [string, string, string, string, string];
  // Runs the hourly cleanup first, so each call shows the state after it. A file counts as there
  // only with both its bytes and its row.
  const left = () => {
    runHourly(world.service);
    const isThere = (id: string) =>
      existsSync(pathOf(world.service, id)) && !!world.service.one("select 1 from files where id = ?", id);
    return [shared, noted, expired, waiting, cancelled].map((id) => isThere(id));
  };
  const act = (message: string, more: object, who = anna) =>
    who.post("/api/message-action", { scope: "chat", target, message, ...more });
  await send(shared, "m1");
  await send(noted, "m2");
  await act("m1", { action: "forward", destination: target, destinationScope: "chat", requestId: "f1" });
  await act("m2", { action: "important" }, boris);
  // One hour, set only now, so that it applies to m3. The forwarded copy was sent earlier and must
  // outlive the jump of the clock below.
  world.service.run("update chats set ttl = 3600000 where id = ?", target);
  await send(expired, "m3");
  expect(left()).toEqual([true, true, true, true, true]);

  for (const message of ["m1", "m2"]) await act(message, { action: "delete" });
  await anna.post("/api/message-cancel", { id: "5" });
  world.clock.now += 7_200_000;
  // Two hours later the copy holds the first file and Boris's note the second, though both
  // original messages are deleted. The third went with its message and the fifth with the
  // cancellation, while the fourth still waits.
  expect(left()).toEqual([true, true, false, true, false]);

  const copies = world.service.all<{ id: string }>("select id from messages where forwarded = 1");
  for (const { id } of copies) await act(id, { action: "delete" });
  const note = world.service.one<{ id: string; notebook: string }>("select id, notebook from notes");
  // Saving the note without media takes away the last holder of the second file.
  await boris.post("/api/notes", { ...note, revision: 0, body: "Только текст", media: "" });
  expect(left()).toEqual([false, false, false, true, false]);
});

test("a file that waits for its message can't be deleted as an unused one", async () => {
  // The keys of the first two equal the ids of the messages they are meant for, so cancelling m2
  // frees the second. The third has no key and waits for nothing.
  const [waiting, cancelled, plain] = [
    (await upload(anna, "1", "text/plain", { "x-quilba-upload-id": "m1" })).body.id,
    (await upload(anna, "2", "text/plain", { "x-quilba-upload-id": "m2" })).body.id,
    (await upload(anna, "3", "text/plain")).body.id,
  ];
  await anna.post("/api/message-cancel", { id: "m2" });
  const remove = async (id: string) => (await anna.post("/api/storage/delete", { id, confirm: true })).status;
  expect(await Promise.all([waiting, cancelled, plain].map(remove))).toEqual([409, 200, 200]);
  // The waiting file counts as referenced although no message has it yet.
  expect((await anna.get("/api/storage")).body.files).toMatchObject([{ id: waiting, referenced: true }]);

  // the device that was to send the message may be lost
  world.clock.now += 8 * 86_400_000;
  // After eight days the wait no longer protects the file, though its message was neither sent nor
  // cancelled.
  expect(await remove(waiting)).toBe(200);
});

// The two ways to fail isKept, which wants both the row and the bytes.
for (const [loss, lose] of [
  ["deleted", (id: string) => world.service.run("delete from files where id = ?", id)],
  ["left without its bytes", (id: string) => rmSync(pathOf(world.service, id))],
] as const)
  test(`a file that was ${loss} is refused as lost, and its device can upload it again`, async () => {
    const key = { "x-quilba-upload-id": "m1" };
    const first = (await upload(anna, "привет", "text/plain", key)).body.id;
    lose(first);
    expect(await send(first)).toMatchObject({ status: 410, body: { code: "file-lost" } });
    // The stored reply to this key names the lost file. It has to be forgotten, as
    // forgetLostUpload does, or the repeat would return an id that can't be sent.
    const again = (await upload(anna, "привет", "text/plain", key)).body.id;
    expect((await send(again)).status).toBe(200);
    expect(await (await chatFile(boris)).text()).toBe("привет");
    // The new reply is now the one kept under the key.
    expect((await upload(anna, "привет", "text/plain", key)).body.id).toBe(again);
  });

test("after a block only what hangs in a common group stays open", async () => {
  const [own, common] = [
    (await upload(anna, "1", "text/plain")).body.id,
    (await upload(anna, "2", "text/plain")).body.id,
  ];
  const form = { title: "Поход", topic: "Лес", format: "Чат", access: "open", description: "Палатки" };
  const group = (await anna.post("/api/groups", { ...form, requestId: "g1" })).body.id;
  await boris.post("/api/groups/join", { group });
  await send(own);
  await anna.post("/api/thread", { scope: "group", target: group, id: "m2", body: "", media: common });
  const opened = async (who: TestBrowser) => [
    (await who.fetch(`/api/files/${own}`)).status,
    (await who.fetch(`/api/files/${common}`)).status,
  ];
  expect(await opened(boris)).toEqual([200, 200]);
  // The block is tried from either side, since each must cut both people off. Boris loses the file
  // of the direct chat both times, and Anna keeps it as its owner. Lifting the block at the end
  // lets the second round start from the open state.
  for (const [by, other] of [
    [anna, boris],
    [boris, anna],
  ] as const) {
    await by.post("/api/privacy", { kind: "blocks", peer: other.account, active: true });
    expect(await opened(boris)).toEqual([404, 200]);
    expect(await opened(anna)).toEqual([200, 200]);
    await by.post("/api/privacy", { kind: "blocks", peer: other.account, active: false });
  }
});

test.each([
  ["gone", (path: string) => rmSync(path)],
  ["cut short", (path: string) => truncateSync(path, 3)],
])("a file that is %s on the disk says so", async (_, harm) => {
  const { id } = (await upload(anna, "0123456789", "video/mp4")).body;
  await send(id);
  harm(join(world.service.settings.data, "files", id));
  // The part 2-4 must fail too: the size on the disk is compared with the row, 3 against 10 in the
  // second case, before any range is read. The JSON type shows that no film headers were sent.
  for (const reply of [await chatFile(boris), await chatFile(boris, "", { range: "bytes=2-4" })]) {
    expect([reply.status, reply.headers.get("content-type")]).toEqual([410, "application/json"]);
  }
});

// The file has ten bytes, 0 to 9. A tail of 3 starts at 10 - 3 = 7, and an end of 99 is cut to 9,
// which leaves two bytes. A start at 10 lies past the end and gives 416, while the backwards 5-2
// is ignored and the whole file comes with 200.
test.each([
  [undefined, 200, "0123456789", null],
  ["bytes=2-4", 206, "234", "bytes 2-4/10"],
  ["bytes=7-", 206, "789", "bytes 7-9/10"],
  ["bytes=-3", 206, "789", "bytes 7-9/10"],
  ["bytes=8-99", 206, "89", "bytes 8-9/10"],
  ["bytes=10-", 416, null, "bytes */10"],
  ["bytes=5-2", 200, "0123456789", null],
])("range %s gives %i", async (range, status, text, contentRange) => {
  await send((await upload(anna, "0123456789", "video/mp4")).body.id);
  const response = await chatFile(boris, "", range ? { range } : {});
  expect(response.status).toBe(status);
  expect(response.headers.get("content-range")).toBe(contentRange);
  // The reply to 416 is a JSON error and has no part of the file to compare.
  if (text === null) return;
  expect(await response.text()).toBe(text);
  expect(response.headers.get("content-length")).toBe(String(text.length));
});

const png = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1]);
const docx = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
// Each row gives the bytes, the declared type, and the disposition and type expected back. Types
// are lowercased and searched as a whole, so neither capitals nor a script behind "video/mp4;" get
// through. A picture must begin with its signature, which "<script>" lacks. A drawing keeps its
// type but is offered only as a download.
test.each([
  ["a picture", png, "image/png", "inline", "image/png"],
  ["a page", "<script>", "text/html", "attachment", "application/octet-stream"],
  ["a script", "alert()", "Text/JavaScript", "attachment", "application/octet-stream"],
  [
    "an old name of scripts",
    "alert()",
    "application/x-ecmascript; charset=utf-8",
    "attachment",
    "application/octet-stream",
  ],
  [
    "a script among the details of a film",
    "alert()",
    "video/mp4;,text/javascript",
    "attachment",
    "application/octet-stream",
  ],
  ["a style", "a{}", "text/css", "attachment", "application/octet-stream"],
  ["a program", "\0asm", "application/wasm", "attachment", "application/octet-stream"],
  ["a page in XML", "<x/>", "application/xhtml+xml", "attachment", "application/octet-stream"],
  ["XML", "<x/>", "text/xml", "attachment", "application/octet-stream"],
  ["a recorded film", "x", "video/webm;codecs=vp8,opus", "inline", "video/webm;codecs=vp8,opus"],
  ["a sound", "x", "audio/mpeg", "inline", "audio/mpeg"],
  ["a text", "x", "text/plain", "attachment", "text/plain"],
  ["a document", "x", docx, "attachment", docx],
  ["a drawing with scripts", "<svg>", "image/svg+xml", "attachment", "image/svg+xml"],
  ["a page that says it is a picture", "<script>", "image/png", "attachment", "application/octet-stream"],
  ["no type at all", "x", "nonsense", "attachment", "application/octet-stream"],
])("%s is served safely", async (_, body, mime, disposition, type) => {
  await send((await upload(anna, body, mime)).body.id);
  const { headers } = await chatFile(boris);
  // encodeURIComponent leaves parentheses as they are, so their codes are spelled out here.
  expect(headers.get("content-disposition")).toBe(
    `${disposition}; filename*=UTF-8''${encodeURIComponent("Отчёт ")}%281%29.txt`,
  );
  expect(headers.get("content-type")).toBe(type);
  expect(headers.get("x-content-type-options")).toBe("nosniff");
  expect(headers.get("content-security-policy")).toBe("sandbox");
  expect((await chatFile(boris, "&download=1")).headers.get("content-disposition")).toMatch(/^attachment/);
});
