import { createHash } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { afterAll, expect, test } from "vitest";
import { buildSite } from "./build.mjs";

const folder = mkdtempSync(join(tmpdir(), "quilba-build-"));
afterAll(() => rmSync(folder, { recursive: true }));

async function build(name: string, options?: Parameters<typeof buildSite>[1]): Promise<Map<string, string>> {
  const site = join(folder, name);
  await buildSite(site, options);
  const files = readdirSync(site, { withFileTypes: true, recursive: true }).filter((entry) => entry.isFile());
  const paths = files.map((entry) => join(entry.parentPath, entry.name)).sort();
  const digest = (path: string) => createHash("sha256").update(readFileSync(path)).digest("hex");
  return new Map(paths.map((path) => [`/${relative(site, path)}`, digest(path)]));
}

test("the same source gives the same bytes, and the worker knows every one of them", async () => {
  const first = await build("first");
  expect(await build("second")).toEqual(first);
  const worker = readFileSync(join(folder, "first/sw.js"), "utf8");
  for (const [path, digest] of first) if (path !== "/sw.js") expect(worker).toContain(digest);

  const release = { SHELL: "quilba-shell-20991231-1", version: "4.0", versionCode: 999 };
  const changed = [...(await build("next", { release }))].filter(([path, digest]) => first.get(path) !== digest);
  expect(changed.map(([path]) => path)).toEqual(["/sw.js"]);
});
