/*
 * Reads one group's thread through the whole service to check the three ways in which a JSON reply
 * gets smaller: no body, only a difference, or compression. Each test starts with a new service,
 * one person and one group, and sends the request headers that ask for the saving. Wherever a
 * reply is shortened, the test also checks that the client can still arrive at the full answer.
 */
import { brotliDecompressSync } from "node:zlib";
import { beforeEach, expect, test } from "vitest";
import { applyDifference } from "../src/kit/answer-difference";
import { openTestService, type TestBrowser } from "./test-service";

let world: ReturnType<typeof openTestService>;
let anna: TestBrowser;
let group: string;

beforeEach(async () => {
  world = openTestService();
  anna = world.person("Анна");
  const form = { requestId: "r1", title: "Лыжи", topic: "Спорт", format: "Чат", access: "open", radius: "5" };
  const place = { country: "Россия", city: "Казань", district: "", lat: null, lng: null };
  group = (await anna.post("/api/groups", { ...form, ...place, description: "Собираемся", rules: "" })).body.id;
});

/**
 * Only the headers vary between reads, so differences between replies come from them, the clock or
 * the thread itself.
 */
const read = (headers: Record<string, string>) =>
  anna.fetch(`/api/thread?scope=group&target=${group}&window=1`, { headers });
const say = (id: string, body: string) =>
  anna.post("/api/thread", { scope: "group", target: group, id, body, media: null });

test("who has the newest answer gets only its headers, until something changes", async () => {
  const tag = (await read({})).headers.get("etag") ?? "";
  // The clock moves to show that the 304 carries a fresh check time, although the data and the tag
  // are the same.
  world.clock.now += 3000;
  const same = await read({ "if-none-match": tag });
  expect([same.status, await same.text()]).toEqual([304, ""]);
  expect(Object.fromEntries(same.headers)).toMatchObject({
    etag: tag,
    "cache-control": "no-store",
    "x-quilba-group": group,
    "x-quilba-access-checked-at": String(world.clock.now),
    "x-quilba-access-expires-at": "none",
  });
  // a proxy may have compressed the answer
  expect((await read({ "if-none-match": `W/${tag}` })).status).toBe(304);
  await say("m1", "Привет");
  expect((await read({ "if-none-match": tag })).status).toBe(200);
});

test("who has an older answer gets the rows that are new, and ends up with the whole answer", async () => {
  for (const id of ["m1", "m2", "m3"]) await say(id, `Запись ${id}`);
  const wish = { "a-im": "rows" };
  // The first read already carries the wish, because the service hands an answer to the comparison
  // only for such requests; without it there would be no base for the first difference.
  let known = await read(wish);
  let data: unknown = await known.json();
  // One row added, one deleted for everybody and one hidden for the reader: each must be
  // expressible as a difference.
  const changes = [
    () => say("m4", "Ещё одна"),
    () => anna.post("/api/message-action", { scope: "group", target: group, message: "m2", action: "delete" }),
    () => anna.post("/api/message-action", { scope: "group", target: group, message: "m1", action: "hide" }),
  ];
  for (const change of changes) {
    await change();
    const news = await read({ ...wish, "if-none-match": known.headers.get("etag") ?? "" });
    // 226 says that the body is a difference, and `delta-base` names the answer to apply it to,
    // which must be the one the client holds.
    expect([news.status, news.headers.get("delta-base")]).toEqual([226, known.headers.get("etag")]);
    const difference = await news.json();
    // Parts that aren't arrays are limited to one, so a reply that repeated the whole thread would
    // fail.
    expect(difference.rows.filter((part: unknown) => !Array.isArray(part)).length).toBeLessThan(2);
    data = applyDifference(data, difference);
    // Read without the wish, so this is the whole answer. The patched data must equal it, and the
    // difference must have carried its tag, which then serves as the base of the next round.
    known = await read({});
    expect(data).toEqual(await known.json());
    expect(news.headers.get("etag")).toBe(known.headers.get("etag"));
  }
  // an answer that the service doesn't know, and a reader that can't put answers together
  expect((await read({ ...wish, "if-none-match": '"older"' })).status).toBe(200);
  // Without a change the known tag would bring a 304. The new message forces a body, and without
  // the wish that must be the whole answer.
  await say("m5", "И последняя");
  expect((await read({ "if-none-match": known.headers.get("etag") ?? "" })).status).toBe(200);
});

test("a long answer is compressed for a browser that can read it; a short one and a sent file are not", async () => {
  const packed = { "accept-encoding": "gzip, deflate, br" };
  expect((await read(packed)).headers.has("content-encoding")).toBe(false);
  // The repeated text takes 14 bytes in UTF-8, so 400 of them make 5600, well over the 1024 from
  // which replies are compressed.
  await say("m1", "Привет! ".repeat(400));
  const long = await read(packed);
  expect(long.headers.get("content-type")).toBe("application/json");
  const bytes = Buffer.from(await long.arrayBuffer());
  expect(bytes.length).toBeLessThan(1024);
  expect(brotliDecompressSync(bytes).toString()).toBe(await (await read({})).text());

  // Just as long and also JSON, so only its length header keeps the file from being compressed: it
  // must come back byte for byte.
  const file = JSON.stringify({ text: "Привет! ".repeat(400) });
  const headers = { "content-type": "application/json", "x-file-name": "notes.json", "x-quilba-upload-id": "u1" };
  const { id } = await (await anna.fetch("/api/upload", { method: "POST", body: file, headers })).json();
  const sent = await anna.fetch(`/api/files/${id}`, { headers: packed });
  expect([sent.headers.has("content-encoding"), await sent.text()]).toEqual([false, file]);
});
