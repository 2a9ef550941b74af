/*
 * Checks over HTTP how the site's files and its own pages are served, and calls pagePolicy
 * directly for its exact rules. Before each test a new service is opened and files are written
 * into its folder, so a test may replace or delete them. Requests come from world.browser() for a
 * stranger or world.person() for somebody signed in, and the replies are compared by status,
 * headers and text.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { pagePolicy } from "./site";
import { openTestService } from "./test-service";

let world: ReturnType<typeof openTestService>;

beforeEach(() => {
  world = openTestService();
  const { files } = world.service.settings;
  // The content names its file, so a body shows which file was served. Repeating it also passes
  // the 500 bytes above which text may be compressed: live.js gets 7 * 200 = 1400.
  for (const name of ["index.html", "login.html", "live.js"]) writeFileSync(join(files, name), name.repeat(200));
  // It lies in the served folder, so its 404 below comes from the file type and not from a missing
  // file.
  writeFileSync(join(files, "secret.sqlite"), "secret");
});

test.each([
  ["/", "index.html", "text/html; charset=utf-8"],
  ["/app", "index.html", "text/html; charset=utf-8"],
  ["/release-assets/301/live.js", "live.js", "text/javascript; charset=utf-8"],
])("%s is served without a redirect", async (path, name, type) => {
  const response = await world.browser().fetch(path);
  expect([response.status, response.headers.get("content-type")]).toEqual([200, type]);
  const isPage = name.endsWith(".html");
  expect(response.headers.get("content-security-policy")).toBe(isPage ? pagePolicy({}) : null);
  expect(await response.text()).toBe(name.repeat(200));
});

test("pages run nothing but their own scripts, and the map's where there is one", () => {
  const [scripts, ...rules] = pagePolicy({}).split("; ");
  expect(scripts).toBe("script-src 'self' 'wasm-unsafe-eval'");
  expect(rules).toEqual(["object-src 'none'", "base-uri 'none'", "form-action 'self'", "frame-ancestors 'self'"]);
  const withMap = pagePolicy({ maps: { key: "k", address: "https://maps.example/api" } });
  expect(withMap).toContain(`${scripts} https://maps.example `);
});

test("a changed policy changes the worker, which gives it to the saved pages", async () => {
  const { files } = world.service.settings;
  writeFileSync(join(files, "sw.js"), "go();");
  expect(await (await world.browser().fetch("/sw.js")).text()).toBe(
    `self.pagePolicy=${JSON.stringify(pagePolicy({}))};\ngo();`,
  );
});

test("a file that was replaced is served as it is now", async () => {
  const { files } = world.service.settings;
  const read = async () => (await world.browser().fetch("/live.js")).text();
  expect(await Promise.all([read(), read()])).toEqual(Array(2).fill("live.js".repeat(200)));
  // The size drops from 1400 bytes to 8, so the stamp of the cached copy differs even if both
  // writes get the same time.
  writeFileSync(join(files, "live.js"), "newer();");
  expect(await read()).toBe("newer();");
  rmSync(join(files, "live.js"));
  expect(await read()).toBe("Такой страницы нет.");
});

test.each(["/missing.js", "/..%2f..%2fetc%2fpasswd", "/secret.sqlite", "/%", "/%00.html", "/api%2fme"])(
  "%s is not there",
  async (path) => {
    expect((await world.browser().fetch(path)).status).toBe(404);
  },
);

test("a page goes over the wire once", async () => {
  const browser = world.browser();
  const first = await browser.fetch("/live.js", { headers: { "accept-encoding": "gzip, br" } });
  expect(first.headers.get("content-encoding")).toBe("br");
  const etag = first.headers.get("etag") ?? "";
  expect((await browser.fetch("/live.js", { headers: { "if-none-match": etag } })).status).toBe(304);
});

// The query has to match as a whole: "?new=1&from=website" leads signed-in users on, but "?new=1"
// alone shows the page.
test.each([
  ["/login", true, 302],
  ["/login?from=website", true, 302],
  ["/login?new=1&from=website", true, 302],
  ["/login?from=android", true, 302],
  ["/login", false, 200],
  ["/login?switch=1", true, 200],
  ["/login?new=1", true, 200],
  ["/account", true, 200],
])("%s, signed in: %s, gives %i", async (path, isSignedIn, status) => {
  const browser = isSignedIn ? world.person("Анна") : world.browser();
  const response = await browser.fetch(path);
  expect(response.status).toBe(status);
  // The redirect returns before the handler that sets no-store is reached, so that header is
  // expected on shown pages alone.
  if (status === 302) expect(response.headers.get("location")).toBe("/");
  else expect(response.headers.get("cache-control")).toBe("no-store");
  if (status === 200) expect(await response.text()).toContain("/auth-ui.js");
});
