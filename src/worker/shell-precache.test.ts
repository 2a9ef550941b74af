/*
 * Runs `precacheRequired` on a real cache with a fresh random name, while a table of replies takes
 * the place of the network. One test checks what is kept, the others that a refused path rejects
 * and leaves the cache empty.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { precacheRequired } from "./shell-precache";

const { origin } = location;
let name: string;
let cache: Cache;

beforeEach(async () => {
  name = uuid();
  cache = await caches.open(name);
});
afterEach(() => caches.delete(name));

/** `/late.js` never comes; the others are what their reply says. */
const replies: Record<string, () => Response | Promise<Response>> = {
  "/a.js": () => new Response("код", { headers: { "content-type": "text/javascript", etag: "1" } }),
  "/a.css": () => new Response("", { headers: { "content-type": "text/plain" } }),
  "/late.js": () => new Promise(() => undefined),
};

const keep = (...paths: string[]) =>
  precacheRequired({
    paths,
    cache,
    origin,
    timeoutMs: 50,
    // A path that is not in the table, such as `/gone.js`, gets a 404.
    fetcher: async ({ url }) => (await replies[url.replace(origin, "")]?.()) ?? new Response("", { status: 404 }),
  });

test("a file is kept as the server sends it", async () => {
  await keep("/a.js", "/a.js");
  const entry = await cache.match("/a.js");
  expect([await entry?.text(), entry?.headers.get("etag")]).toEqual(["код", "1"]);
});

test.each([
  ["/api/me", "Unsafe shell path"],
  ["/gone.js", "Missing shell asset /gone.js"],
  ["/a.css", "Invalid shell MIME /a.css"],
  ["/late.js", "Shell timeout /late.js"],
])("%s fails: %s", async (path, message) => {
  await expect(keep(path)).rejects.toThrow(message);
  // `/api/me` is refused before the fetcher runs; the others fail before `cache.put` is reached.
  expect(await cache.keys()).toEqual([]);
});
