/*
 * Drives `readShell` with a real cache and a made-up fetcher, and checks which bytes reach the
 * page, which stay saved and how often `onOffline` ran. A test that needs a saved copy puts it in
 * first, then calls `read`, whose last argument overrides the options given to `readShell`. The
 * cache and the `offline` count are renewed before each test.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import { preferCachedNative } from "./native-shell-version";
import { offlineCacheKey } from "./offline-policy";
import { readShell, type ShellReadOptions } from "./shell-read";

let name: string;
let cache: Cache;
let offline: number;

beforeEach(async () => {
  name = uuid();
  cache = await caches.open(name);
  offline = 0;
});
afterEach(() => caches.delete(name));

interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** The address after a redirect. */
  url?: string;
  delayMs?: number;
}

async function read(path: string, body: string | null, reply: Reply = {}, options: Partial<ShellReadOptions> = {}) {
  const request = new Request(path);
  const url = new URL(request.url);
  const answer = await readShell({
    request,
    url,
    cache,
    key: offlineCacheKey(url),
    onOffline: () => {
      offline += 1;
    },
    async fetcher() {
      if (body === null) throw new TypeError("Failed to fetch");
      await new Promise((resolve) => setTimeout(resolve, reply.delayMs ?? 0));
      const response = new Response(body, reply);
      const address = reply.url && new URL(reply.url, location.origin).href;
      // A Response made by hand has an empty `url` and a false `redirected`, both read-only. Own
      // properties cover them, so that `take` can compare the final address with the asked one.
      return Object.defineProperties(response, {
        url: { value: address ?? request.url },
        redirected: { value: address !== undefined },
      });
    },
    ...options,
  });
  return { status: answer.status, text: await answer.text() };
}

const savedText = async (key: string) => (await cache.match(key))?.text();

test("a fresh file wins and is kept under its path and sorted query", async () => {
  await cache.put("/terms.html", new Response("старое"));
  expect(await read("/terms.html?b=1&a=2", "новое")).toEqual({ status: 200, text: "новое" });
  // The key sorts the query, so `?b=1&a=2` is saved as `?a=2&b=1`. The copy under the bare path is
  // only a fallback for reading and stays as it was.
  expect([await savedText("/terms.html?a=2&b=1"), await savedText("/terms.html")]).toEqual(["новое", "старое"]);
  expect(offline).toBe(0);
});

test.each<[string, string | null, Reply]>([
  ["no network", null, {}],
  ["a slow one", "новое", { delayMs: 80 }],
  ["a missing file", "нет", { status: 404 }],
  ["a part", "но", { status: 206 }],
  ["a page from elsewhere", "портал", { url: "/portal.html" }],
])("%s gives the saved file, and the pages learn of it", async (_, body, reply) => {
  await cache.put("/live.js", new Response("старое"));
  // A saved copy makes `cachedTimeoutMs` the limit, so a reply after 80 ms misses the 40 ms. The
  // 404, the 206 and the other address are refused in `take`.
  expect(await read("/live.js", body, reply, { cachedTimeoutMs: 40 })).toEqual({ status: 200, text: "старое" });
  expect([offline, await savedText("/live.js")]).toEqual([1, "старое"]);
});

test("without a saved file there is a page that says so", async () => {
  const { status, text } = await read("/live.js", null);
  expect(status).toBe(503);
  expect(text).toContain("QUILBA · без связи");
  expect(offline).toBe(0);
});

for (const [network, body] of [
  ["no network", null],
  ["the next release on the network", "новое"],
] as const) {
  test(`a busy phone with ${network} finds the installed file late, but finds it`, async () => {
    await cache.put("/live.js", new Response("старое"));
    const openCache = async () => {
      await new Promise((resolve) => setTimeout(resolve, 100));
      return cache;
    };
    // `cache: undefined` cancels the cache that `read` passes, otherwise `openCache` would not be
    // called. Opening takes 100 ms but both waits end after 10 ms, so `saved` is undefined at
    // first. The search goes on, and `findLate` gets its result once the fetch has failed or the
    // digest differs.
    const options = { cache: undefined, openCache, cacheOpenTimeoutMs: 10, cacheReadTimeoutMs: 10 };
    const digest = await textDigest("старое");
    expect(await read("/live.js", body, {}, { ...options, digest })).toEqual({ status: 200, text: "старое" });
  });
}

test("a cache that does not open is done without", async () => {
  const never = () => new Promise<Cache>(() => undefined);
  const options = { cache: undefined, openCache: never, cacheOpenTimeoutMs: 10 };
  expect(await read("/live.js", "новое", {}, options)).toEqual({ status: 200, text: "новое" });
});

test("files of two releases never meet: the page stays with the one that is installed", async () => {
  const digest = await textDigest("старое");
  await cache.put("/live.js", new Response("старое"));
  expect((await read("/live.js", "новое", {}, { digest })).text).toBe("старое");
  // the network isn't asked, so its failure doesn't matter
  expect((await read("/live.js", null, {}, { digest })).text).toBe("старое");
  expect([offline, await savedText("/live.js")]).toEqual([0, "старое"]);
  await cache.delete("/live.js");
  expect((await read("/live.js", "новое", {}, { digest })).text).toBe("новое");
  // These bytes do not match the digest, so they are shown for want of a saved copy but not
  // stored.
  expect(await savedText("/live.js")).toBeUndefined();
  // the file was lost, and the server still has it
  await read("/live.js", "старое", {}, { digest });
  expect(await savedText("/live.js")).toBe("старое");
});

const current = "quilba-shell-20261103-343-ice-retry";
// The last column tells whether the saved copy wins. A revision is the date followed by the
// serial, so 20261102999 is older than 20261103343 despite its serial 999. A serial of 1000 in the
// name outweighs the 001 in the revision.
test.each([
  ["an older form of marks", { shell: "1", revision: "20991231999" }, true],
  ["no revision", { shell: "2" }, true],
  ["the same release", { shell: "2", revision: "20261103343" }, false],
  ["an older serial", { shell: "2", revision: "20261103342" }, true],
  ["an earlier date with a higher serial", { shell: "2", revision: "20261102999" }, true],
  [
    "a long serial in the name",
    { shell: "2", revision: "20261103001", "shell-name": "quilba-shell-20261103-1000" },
    false,
  ],
  ["a name of another form", { shell: "2", revision: "20991231999", "shell-name": "quilba-shell-20991231" }, true],
])("the saved file wins over a packaged one with %s: %o %s", async (_, marks, isSaved) => {
  const headers = Object.fromEntries(Object.entries(marks).map(([mark, value]) => [`x-quilba-native-${mark}`, value]));
  const preferNative = (received: Headers) => preferCachedNative(current, received);
  const digest = await textDigest("старое");
  await cache.put("/live.js", new Response("старое"));
  const { text } = await read("/live.js", "из пакета", { headers }, { preferNative, digest });
  expect(text).toBe(isSaved ? "старое" : "из пакета");
  // A packaged file that wins replaces the saved copy, although its bytes do not match the digest:
  // the native mark exempts it from that check.
  expect(await savedText("/live.js")).toBe(text);
});
