/*
 * Checks over HTTP how the description of the app and its package depend on each other. Each test
 * writes files straight into the data folder of a fresh test service, then asks for them as a
 * visitor without an account, so changes on disk must show in the next reply without a restart.
 */
import { createHash } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { mayLack } from "../../src/kit/may-lack";
import { openTestService } from "../test-service";

/**
 * The url has to name the file that the tests put into the folder; the other values are only
 * expected to come back unchanged.
 */
const words = { url: "/quilba-3.1.apk", version: "3.1", versionCode: 342, channel: "beta" };

function setUp() {
  const { service, browser } = openTestService();
  const put = (name: string, content: string) => writeFileSync(join(service.settings.data, name), content);
  const visitor = browser();
  // Asks for the description and the package together, in that order, so a pair such as [404, 404]
  // shows that neither is served alone.
  const statuses = async () => {
    const replies = await Promise.all(["/mobile-release.json", words.url].map((path) => visitor.fetch(path)));
    return replies.map(({ status }) => status);
  };
  return { data: service.settings.data, put, visitor, statuses };
}

test("size and digest are those of the package that is there now", async () => {
  const { put, visitor } = setUp();
  // The size and digest written here are false on purpose: the reply must replace both with
  // calculated ones.
  put("mobile-release.json", JSON.stringify({ ...words, size: 1, sha256: "written by hand" }));
  // The second round overwrites the same path, so a digest remembered from "first" would fail
  // here. The contents are ASCII, which makes `content.length` equal to the size in bytes.
  for (const content of ["first", "the second"]) {
    put("quilba-3.1.apk", content);
    const sha256 = createHash("sha256").update(content).digest("hex");
    expect((await visitor.get("/mobile-release.json")).body).toEqual({ ...words, size: content.length, sha256 });
  }
  // HEAD must report the 10 bytes of "the second" and still send no body.
  const head = await visitor.fetch(words.url, { method: "HEAD" });
  expect([head.status, head.headers.get("content-length"), await head.text()]).toEqual([200, "10", ""]);
  expect(head.headers.get("content-type")).toBe("application/vnd.android.package-archive");
  expect(await (await visitor.fetch(words.url)).text()).toBe("the second");
});

test("a broken download goes on, unless the package is another one by now", async () => {
  const { put, visitor } = setUp();
  put("mobile-release.json", JSON.stringify(words));
  put("quilba-3.1.apk", "first");
  const etag = (await visitor.fetch(words.url)).headers.get("etag") ?? "";
  const goOn = async () => {
    // `if-range` makes the range conditional on the tag: with the same package, bytes from 2 on of
    // "first" are "rst" with 206; with another one, the whole new file comes with 200, so two
    // builds are never joined.
    const reply = await visitor.fetch(words.url, { headers: { range: "bytes=2-", "if-range": etag } });
    return [reply.status, await reply.text()];
  };
  expect(await goOn()).toEqual([206, "rst"]);
  put("quilba-3.1.apk", "the second");
  expect(await goOn()).toEqual([200, "the second"]);
});

test("neither is there without the other, and no other file of the folder ever is", async () => {
  const { data, put, visitor, statuses } = setUp();
  expect(await statuses()).toEqual([404, 404]);
  expect((await visitor.fetch("/mobile-release.json", { headers: mayLack })).status).toBe(204);
  put("quilba-3.1.apk", "package");
  expect(await statuses()).toEqual([404, 404]);
  put("mobile-release.json", JSON.stringify(words));
  expect(await statuses()).toEqual([200, 200]);
  put("quilba-3.0.apk", "older");
  // This name fits the route's pattern and the file exists, but the description names 3.1, so it
  // stays hidden.
  expect((await visitor.fetch("/quilba-3.0.apk")).status).toBe(404);
  rmSync(join(data, "quilba-3.1.apk"));
  expect(await statuses()).toEqual([404, 404]);
  // Even the description itself can't publish another file: its url must pass `isPackagePath`, or
  // both addresses answer 404.
  put("mobile-release.json", JSON.stringify({ ...words, url: "/outbox.jsonl" }));
  put("outbox.jsonl", "codes");
  expect(await statuses()).toEqual([404, 404]);
});
