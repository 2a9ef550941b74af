import { expect, test } from "vitest";
import { openPackedShell } from "./packed-shell";

const paths = ["/index.html", "/live.js", "/mark.svg"];
const files = ["страница", "код", "<svg/>"].map((text) => new TextEncoder().encode(text));
const sizes = files.map(({ length }) => length);
const open = (reply: Response) => openPackedShell({ paths, sizes, origin: "https://app", fetcher: async () => reply });

test("each file comes out of the pack as the server would have sent it", async () => {
  const headers = { "content-type": "application/octet-stream", etag: "pack", "x-content-type-options": "nosniff" };
  const pack = await open(new Response(new Blob(files), { headers }));
  const file = await pack.match("/live.js");
  expect(await file?.text()).toBe("код");
  expect([...(file?.headers ?? [])]).toEqual([
    ["content-type", "text/javascript; charset=utf-8"],
    ["x-content-type-options", "nosniff"],
  ]);
  expect(await (await pack.match("/mark.svg"))?.text()).toBe("<svg/>");
  expect(await pack.match("/other.js")).toBeUndefined();
});

test("a server without a pack has none to read", async () => {
  await expect(open(new Response("", { status: 404 }))).rejects.toThrow("No packed shell");
});
