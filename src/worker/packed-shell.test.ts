/*
 * Keeps a small pack in a real cache and reads its files back through a shell. `keep` plays the
 * server: it hands over a ready reply together with the digest of the expected text. The tests
 * then look at the files that come out and at the entries that the cache has gained.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import { keepPackedShell, openShell } from "./packed-shell";

const files = { "/index.html": "страница", "/live.js": "код", "/mark.svg": "<svg/>" };
const paths = Object.keys(files);
/**
 * Bytes, not letters: the Cyrillic texts take two bytes a letter, so the sizes are 16, 6 and 6,
 * and "/live.js" lies at bytes 16 to 22 of the pack. Text lengths would cut the files in the wrong
 * places.
 */
const sizes = Object.values(files).map((text) => new TextEncoder().encode(text).length);
const packed = Object.values(files).join("");

let name: string;
let cache: Cache;

beforeEach(async () => {
  name = uuid();
  cache = await caches.open(name);
});
afterEach(() => caches.delete(name));

async function keep(reply: Response, text = packed): Promise<void> {
  const digest = await textDigest(text);
  await keepPackedShell({ cache, paths, sizes, digest, origin: "https://app", fetcher: async () => reply });
}

const ownEntries = async () =>
  (await cache.keys()).map(({ url }) => new URL(url).pathname).filter((path) => path !== "/shell.pack");

test("each file comes out of the pack as the server would have sent it", async () => {
  const headers = { "content-type": "application/octet-stream", etag: "pack", "x-content-type-options": "nosniff" };
  await keep(new Response(packed, { headers }));
  const shell = openShell(cache);
  const file = await shell.match("/live.js");
  expect(await file?.text()).toBe("код");
  // The type follows from the path, the tag of the pack is gone, and so is the header with the
  // sizes. Other headers pass through.
  expect([...(file?.headers ?? [])]).toEqual([
    ["content-type", "text/javascript; charset=utf-8"],
    ["x-content-type-options", "nosniff"],
  ]);
  expect(await (await shell.match("/mark.svg"))?.text()).toBe("<svg/>");
  expect(await shell.match("/other.js")).toBeUndefined();
  expect(await ownEntries()).toEqual([]);
});

test("what is used gets an entry of its own, which then counts", async () => {
  await keep(new Response(packed));
  const shell = openShell(cache, true);
  expect(await (await shell.match("/live.js"))?.text()).toBe("код");
  // `match` doesn't wait for the entry to be written, so the test has to poll.
  await expect.poll(ownEntries).toEqual(["/live.js"]);
  // A text that differs from the pack shows which of the two was read.
  await cache.put("/live.js", new Response("новее"));
  expect(await (await shell.match("/live.js"))?.text()).toBe("новее");
});

test("a shell whose files lie there one by one has no pack", async () => {
  await cache.put("/live.js", new Response("код"));
  const shell = openShell(cache, true);
  expect(await (await shell.match("/live.js"))?.text()).toBe("код");
  expect(await shell.match("/mark.svg")).toBeUndefined();
});

test.each([
  ["a server without a pack", new Response("", { status: 404 }), "No packed shell"],
  ["a server with the next release", new Response("другое"), "Packed shell of another release"],
])("%s has none to keep", async (_, reply, message) => {
  await expect(keep(reply)).rejects.toThrow(message);
  // The digest is compared before anything is written, so a refused pack leaves no entry behind.
  expect(await cache.keys()).toEqual([]);
});
