/*
 * Checks how a release's files get into a cache and when older shell caches may go. Before each
 * test the digests, a cache with a random name and the list of requested paths are made anew, and
 * afterwards the caches are deleted. A fake fetcher notes each path it is asked for and can spoil
 * single replies, so the tests see both what was stored and what was requested. Real Cache storage
 * is used, so the code needs an environment that has it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { uuid } from "../kit/ids";
import { textDigest } from "../kit/text-digest";
import { precacheReleaseShell } from "./release-shell-precache";
import { cleanOldShellCaches } from "./shell-cache-cleanup";

const { origin } = location;
const files: Record<string, string> = { "/index.html": "страница", "/live.js": "код", "/img/a.png": "точки" };
/**
 * The image has no entry, so its reply carries an empty content type and must still be accepted.
 */
const types: Record<string, string> = { "/index.html": "text/html", "/live.js": "text/javascript; charset=utf-8" };
let hashes: Record<string, string>;
let name: string;
let cache: Cache;
/**
 * Paths in the order the fetcher received them. Files taken from an older cache never appear here.
 */
let asked: string[];

beforeEach(async () => {
  hashes = {};
  for (const [path, text] of Object.entries(files)) hashes[path] = await textDigest(text);
  name = uuid();
  cache = await caches.open(name);
  asked = [];
});

afterEach(async () => {
  // Cache storage outlives a test, so a shell cache left behind would change the counts of the
  // cleanup test.
  for (const used of await caches.keys())
    if (used === name || used.startsWith("quilba-shell-")) await caches.delete(used);
});

/**
 * Overrides for one reply; a field left out keeps the value of a good reply.
 */
interface Fault {
  body?: string;
  status?: number;
  type?: string;
  redirected?: boolean;
  url?: string;
  delayMs?: number;
}

/** Serves the release; `faults` changes single replies. */
const serve =
  (faults: Record<string, Fault> = {}) =>
  async ({ url }: Request): Promise<Response> => {
    const path = url.replace(`${origin}/release-assets/301`, "");
    asked.push(path);
    const fault = faults[path] ?? {};
    if (fault.delayMs) await new Promise((resolve) => setTimeout(resolve, fault.delayMs));
    const headers = { "content-type": fault.type ?? types[path] ?? "", "content-encoding": "br", etag: "1" };
    const response = new Response(fault.body ?? files[path], { status: fault.status ?? 200, headers });
    // A Response built by a script has an empty, read-only url. The precache compares it with the
    // requested address, so without these own properties even good replies would fail as a source
    // mismatch.
    return Object.defineProperties(response, {
      url: { value: fault.url ?? url },
      redirected: { value: fault.redirected ?? false },
    });
  };

const install = (faults?: Record<string, Fault>, paths = Object.keys(files)) =>
  precacheReleaseShell({ paths, hashes, cache, origin, fetcher: serve(faults), timeoutMs: 100 });

test("every file of the release lies in the cache under its plain path", async () => {
  // The path given twice must lead to one request. The files load side by side, hence the sorted
  // comparison.
  await install({}, [...Object.keys(files), "/live.js"]);
  expect(asked.toSorted()).toEqual(Object.keys(files).toSorted());
  const entry = await cache.match("/live.js");
  expect(await entry?.text()).toBe("код");
  // The body is stored after decoding, so a kept content-encoding would describe it wrongly.
  expect([entry?.headers.get("etag"), entry?.headers.get("content-encoding")]).toEqual(["1", null]);
});

test("what lies on the device already is not fetched again, unless it has changed", async () => {
  const older = await caches.open("quilba-shell-20261103-342");
  const headers = { "content-type": "text/javascript" };
  await older.put("/live.js", new Response("код", { headers }));
  await older.put("/img/a.png", new Response("старые точки"));
  // The text matches the hash, but a copy with status 404 isn't ok and is fetched again.
  await older.put("/index.html", new Response("страница", { status: 404 }));
  const paths = Object.keys(files);
  await precacheReleaseShell({ paths, hashes, cache, kept: [older], origin, fetcher: serve() });
  expect(asked.toSorted()).toEqual(["/img/a.png", "/index.html"]);
  for (const path of paths) expect(await (await cache.match(path))?.text()).toBe(files[path]);
});

// Each fault hits one check. Status 206 counts as ok, so it needs a test of its own, and a delay
// of 150 ms exceeds the 100 ms that install allows.
test.each<[string, Fault, string]>([
  ["a changed byte", { body: "кот" }, "Public shell hash mismatch"],
  ["a missing file", { status: 404 }, "Public shell source mismatch"],
  ["a part of a file", { status: 206 }, "Public shell source mismatch"],
  ["a redirect", { redirected: true }, "Public shell source mismatch"],
  ["another address", { url: `${origin}/live.js` }, "Public shell source mismatch"],
  ["a script of a wrong type", { type: "text/plain" }, "Invalid public shell MIME"],
  ["a file that comes too late", { delayMs: 150 }, "Public shell timeout"],
])("%s fails the release", async (_, fault, message) => {
  await expect(install({ "/live.js": fault })).rejects.toThrow(message);
  // A file is put only after its checks. Others may already be stored, as a failure doesn't empty
  // the cache.
  expect(await cache.match("/live.js")).toBeUndefined();
});

test("after a failure no further file is asked for", async () => {
  // With one file at a time the first failure comes before the second request; with three at once,
  // all would already be asked for.
  const options = { paths: Object.keys(files), hashes, cache, origin, concurrency: 1 };
  await expect(
    precacheReleaseShell({ ...options, fetcher: serve({ "/index.html": { status: 404 } }) }),
  ).rejects.toThrow();
  expect(asked).toEqual(["/index.html"]);
});

test.each(["/a.js?v=1", "/a.js#b", "//evil.example/a.js", "/api/me", "/auth", "/../a.js", "/unknown.js"])(
  "%s stops the release before the first request",
  async (path) => {
    // A well-formed hash leaves only the path itself as a reason to refuse. The unknown file is
    // refused for having no hash.
    if (path !== "/unknown.js") hashes[path] = "0".repeat(64);
    await expect(install({}, ["/live.js", path])).rejects.toThrow("Unreviewed public shell path");
    // The valid first path isn't requested either, since all paths are checked before any fetch.
    expect(asked).toEqual([]);
  },
);

test("older caches go once the current one is whole, and only if they hold nothing but public files", async () => {
  const current = "quilba-shell-20261103-343-now";
  const clean = () => cleanOldShellCaches({ storage: caches, current, required: Object.keys(files), origin });
  const fill = async (shell: string, ...paths: string[]) => {
    const old = await caches.open(shell);
    for (const path of paths) await old.put(path, new Response("", { headers: { "content-type": "text/javascript" } }));
  };
  // The day counts before the build: 99999999 of the day before is still older than 343.
  await fill("quilba-shell-20261102-99999999-old", "/live.js?v=1", "/app");
  await fill("quilba-shell-20261103", "/live.js", "/img/of-another-day.webp");
  await fill("quilba-shell-20261103-343-before", "/live.js");
  await fill("quilba-shell-20261103-342", "/api/me");
  // These must stay: a newer build, a name of another form and a cache that isn't a shell.
  const kept = ["quilba-shell-20261103-344", "quilba-shell-2026-1", name];
  for (const other of kept) await fill(other, "/live.js");
  await fill(current, "/index.html", "/live.js");
  // The image is still missing from the current cache, so nothing is deleted yet.
  expect(await clean()).toEqual({ deleted: 0, skipped: 0, failed: 0, complete: false });
  await fill(current, "/img/a.png");
  // The three deleted are the earlier day, the name without a build and the other cache of build
  // 343. Build 342 is skipped because it holds an account path.
  expect(await clean()).toEqual({ deleted: 3, skipped: 1, failed: 0, complete: true });
  expect(await caches.keys()).toEqual(expect.arrayContaining([...kept, current, "quilba-shell-20261103-342"]));
});
