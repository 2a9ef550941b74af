/*
 * Runs the real build into a temporary folder and judges only the files that come out: their
 * digests, their compressed sizes and the imports written in their minified text. The first test
 * builds the app itself three times; the others write tiny projects to disk with `buildOf` and
 * build those. The helpers read scripts with regular expressions that fit minified output, so a
 * change of the output format can break them without a change in behaviour. All tests share one
 * folder, so each build needs a name of its own.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { brotliCompressSync, constants } from "node:zlib";
import { afterAll, expect, test } from "vitest";
import { typeOf } from "../src/worker/file-types";
import { buildNext, raised } from "../tests/next-build";
import { buildSite } from "./build.mjs";

const folder = mkdtempSync(join(tmpdir(), "quilba-build-"));
afterAll(() => rmSync(folder, { recursive: true }));

/** The digest of every file of a built site. */
function digestsOf(site: string): Map<string, string> {
  const files = readdirSync(site, { withFileTypes: true, recursive: true }).filter((entry) => entry.isFile());
  // The order matters to the test of assets, which compares the list of paths with a sorted one.
  const paths = files.map((entry) => join(entry.parentPath, entry.name)).sort();
  const digest = (path: string) => createHash("sha256").update(readFileSync(path)).digest("hex");
  return new Map(paths.map((path) => [`/${relative(site, path)}`, digest(path)]));
}

/** The names of the scripts that the app page loads before its first screen. */
function namesOfFirstStart(site: string): Set<string> {
  const page = readFileSync(join(site, "index.html"), "utf8");
  // Takes the page's own scripts and the modules hinted by `hintModules`, without the leading
  // slash, so that the names can be joined to the folder of the site.
  return new Set([...page.matchAll(/(?:<script src|"modulepreload" href)="\/([^"]+)"/g)].map(([, name]) => name ?? ""));
}

/**
 * Finds static imports only: `import{a}from"./b.js"` and `import"./b.js"` both give `b.js`, while
 * in `import(…)` a bracket follows the word and nothing matches.
 */
const importsOf = (site: string, name: string): string[] =>
  [...readFileSync(join(site, name), "utf8").matchAll(/(?:from|import)"\.\/([^"]+)"/g)].map(([, other]) => other ?? "");

/** The bytes that are sent for these files, including the headers, as bench/start counts them. */
function sentFor(site: string, names: Iterable<string>): number {
  const options = { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } };
  // The 300 bytes for headers count for each file, so splitting code into ten more files costs
  // 3,000 bytes even if the code stays the same.
  const sizes = [...names].map((name) => 300 + brotliCompressSync(readFileSync(join(site, name)), options).length);
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** Files that the browser discovers only in other files after the start, as "file > file > file". */
function lateFilesOf(site: string): string[] {
  const known = namesOfFirstStart(site);
  const importsOfFile = (name: string) => importsOf(site, name);
  return readdirSync(site)
    .filter((name) => name.endsWith(".js"))
    .flatMap((name) => {
      // What is requested no later than the imports of `name` itself. If a imports b and b imports
      // c, the result has "a > b > c", unless a names c too or the first start has loaded it. The
      // imports that `nameAllImports` appends keep this list empty.
      const named = new Set([name, ...known, ...importsOfFile(name)]);
      return importsOfFile(name).flatMap((next) =>
        importsOfFile(next)
          .filter((other) => !named.has(other))
          .map((other) => `${name} > ${next} > ${other}`),
      );
    });
}

test("the same source gives the same bytes, and the worker knows every one of them", async () => {
  const [first, second, next] = ["first", "second", "next"].map((name) => join(folder, name));
  await buildSite(first);
  await buildNext(second ?? "", {});
  await buildNext(next ?? "", raised);
  const digests = digestsOf(first ?? "");
  expect(digestsOf(second ?? "")).toEqual(digests);
  const worker = readFileSync(join(first ?? "", "sw.js"), "utf8");
  // browsers store the workers themselves, and the worker unpacks the files of a pack
  for (const [path, digest] of digests) if (!/[/-]sw\.js$|\.pack$/.test(path)) expect(worker).toContain(digest);
  // a single file of unknown type would break every installation
  expect([...digests.keys()].filter((path) => !typeOf(path))).toEqual([]);
  // A path that the first build doesn't have counts as changed too, because its digest is compared
  // with `undefined`.
  const changed = [...digestsOf(next ?? "")].filter(([path, digest]) => digests.get(path) !== digest);
  expect(changed.map(([path]) => path)).toEqual(["/sw.js"]);

  expect(lateFilesOf(first ?? "")).toEqual([]);
  const known = namesOfFirstStart(first ?? "");
  const code = [...known].map((name) => readFileSync(join(first ?? "", name), "utf8")).join("\n");
  // Looks for the `Promise.all` that the build puts in place of the plain import of the first
  // conversation. The capture runs up to the closing bracket and holds the list of files requested
  // together; without a match it is `undefined` and the check below fails.
  const together = code.match(/Promise\.all\(\[(import\(`\.\/thread-parts\.js`\)[^\]]*)\]/)?.[1];
  const behind = importsOf(first ?? "", "thread-parts.js").filter((name) => !known.has(name));
  // With an empty list the loop below would check nothing and still pass.
  expect(behind.length).toBeGreaterThan(0);
  // The slash and the backtick enclose the full name, so a longer name that ends in the same way
  // doesn't count.
  for (const name of behind) expect(together, "files of the first conversation").toContain(`/${name}\``);

  const advice = "script of the first start: what the chat list doesn't need comes behind it (`early`, `import()`)";
  expect(sentFor(first ?? "", namesOfFirstStart(first ?? "")), advice).toBeLessThan(60 * 1024);

  // what a new user sees before the first screen and right after it
  for (const [script, most] of [
    ["auth-ui.js", 60],
    ["profile-editor.js", 90],
  ] as const) {
    const names = new Set([script]);
    // A `Set` also visits what is added during the loop, so this follows imports of imports to the
    // end; a name that is already there isn't visited again, so cycles end. Files of the first
    // start aren't subtracted from the sum.
    for (const name of names) for (const other of importsOf(first ?? "", name)) names.add(other);
    expect(sentFor(first ?? "", names), `${script}: \`chunks\` says which modules share a file`).toBeLessThan(
      most * 1024,
    );
  }
});

/** Builds a small project from these files. */
async function buildOf(name: string, files: Record<string, string>): Promise<string> {
  const [project, site] = [join(folder, `${name}-source`), join(folder, name)];
  // The build searches this folder for pages and would fail if it didn't exist, even when a
  // project has none there.
  mkdirSync(join(project, "service"), { recursive: true });
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(project, "src", path)), { recursive: true });
    writeFileSync(join(project, "src", path), text);
  }
  await buildSite(site, project);
  return site;
}

/**
 * The smallest app that the tests build on. `startup.ts` imports `./live`, which isn't here: each
 * test must add its own `shell/live.ts`.
 */
const app = {
  "pages/index.html": '<head></head><script src="/startup.js" defer></script>',
  "shell/startup.ts": 'import("../offline/offline-client").then(() => import("./live"));',
  "offline/offline-client.ts": 'console.log("client");',
};

test("what lies beside the code of a section is served, and what is heavy holds up no installation", async () => {
  const site = await buildOf("assets", {
    ...app,
    "shell/live.ts": 'import("../territory/heavy/big-map"); import("../market/place");',
    "market/place.ts": 'import("../territory/heavy/big-map");',
    "territory/heavy/big-map.ts": 'console.log("map");',
    "territory/heavy/tile.png": "tile",
    "pages/img/mark.svg": "mark",
    "market/market.css": '@import "market-rows.css";\n.market {}',
    "market/market-rows.css": "/* a row */\n.row {\n}",
    "market/README.md": "for people",
    "media/decoder.wasm": "wasm",
    "worker/sw.ts": "console.log(__SHELL_HASHES__); console.log(__HEAVY_HASHES__);",
    "notify/demo-push-sw.ts": 'console.log("push");',
  });
  // Leaves out the files that come with every build or only serve as links between modules. What
  // remains must match exactly, so a served `README.md` or a separate `market-rows.css` would fail
  // the test.
  const served = [...digestsOf(site).keys()].filter((path) => !/country|client|startup|live|index|place/.test(path));
  // `demo-build.json` is heavy without lying in such a folder: it is made from the digests of the
  // light files and can't be one of them.
  const heavy = ["/big-map.js", "/demo-build.json", "/tile.png"];
  const light = ["/decoder.wasm", "/img/mark.svg", "/market.css"];
  expect(served).toEqual([...heavy, ...light, "/demo-push-sw.js", "/shell.pack", "/sw.js"].toSorted());
  expect(readFileSync(join(site, "market.css"), "utf8")).toBe(".row{}.market{}");
  // The worker prints the two tables in this order, so the text after each `console.log(` holds
  // one of them; `slice(1)` drops what stands before the first.
  const [shellTable, heavyTable] = readFileSync(join(site, "sw.js"), "utf8").split("console.log(").slice(1);
  for (const path of light) expect(shellTable).toContain(path);
  for (const path of heavy) expect([shellTable?.includes(path), heavyTable?.includes(path)]).toEqual([false, true]);
});

test("the pages name who runs the installation, and none goes out with a gap", async () => {
  const site = await buildOf("operator", { ...app, "shell/live.ts": "", "pages/legal.html": "<p>{{company}}</p>" });
  // Accepts any text without a brace or a tag, so the test doesn't depend on the name that is
  // filled in.
  expect(readFileSync(join(site, "legal.html"), "utf8")).toMatch(/^<p>[^{<]+<\/p>$/);
  const gap = buildOf("gap", { ...app, "shell/live.ts": "", "pages/legal.html": "<p>{{owner}}</p>" });
  await expect(gap).rejects.toThrow("operator.json");
});

test("the first start loads the same whatever the sections share", async () => {
  const sections = Array.from({ length: 12 }, (_, index) => `section-${index}`);
  const shared = Array.from({ length: 6 }, (_, index) => `shared-${index}`);
  // A hyphen can't stand in an identifier, so `shared-1` is imported as `shared1`. Printing the
  // text keeps it in the bundle, where the checks below search for it.
  const use = (name: string, from: string) => `import { text as ${name.replace("-", "")} } from "${from}${name}";
    console.log(${name.replace("-", "")});`;
  // Each section skips the shared modules for which `(index + at) % 3` is 0: `section-0` uses 1,
  // 2, 4 and 5, `section-1` uses 0, 1, 3 and 4. So the shared modules have differing sets of
  // users, which invites a bundler to split them into many files. The tool page also uses
  // `shared-1`, from outside the sections.
  const site = await buildOf("sections", {
    ...app,
    "pages/tool.html": '<head></head><script src="/tool.js" type="module"></script>',
    "tools/tool.ts": `${use("base", "../kit/")} ${use("shared-1", "../forms/")} import("../market/section-1");`,
    "kit/base.ts": 'export const text = "the base";',
    "shell/live.ts": `${use("base", "../kit/")} ${sections.map((name) => `import("../market/${name}");`).join("\n")}`,
    ...Object.fromEntries(shared.map((name) => [`forms/${name}.ts`, `export const text = "for sections ${name}";`])),
    ...Object.fromEntries(
      sections.map((name, index) => [
        `market/${name}.ts`,
        [
          use("base", "../kit/"),
          ...shared.filter((_, at) => (index + at) % 3).map((one) => use(one, "../forms/")),
        ].join("\n"),
      ]),
    ),
  });
  const scripts = [...namesOfFirstStart(site)].map((name) => readFileSync(join(site, name), "utf8"));
  expect(scripts.join()).toContain("the base");
  // The sections are imported on demand, so their shared texts must not reach the start, while
  // `base`, a static import of `live.ts`, must.
  expect(scripts.join()).not.toContain("for sections");
  expect(scripts.length).toBeLessThan(6);

  // on a slow line, each file that a page discovers only in another one costs more than a second
  const [tool, page] = ["tool.js", "tool.html"].map((name) => readFileSync(join(site, name), "utf8"));
  // The capture keeps the slash, because the hints in the page name files from the root:
  // `from"./a.js"` gives `/a.js`.
  const imports = [...(tool ?? "").matchAll(/from"\.(\/[^"]+)"/g)].map(([, path]) => path);
  expect(imports.length).toBeGreaterThan(0);
  for (const path of imports) expect(page).toContain(`<link rel="modulepreload" href="${path}">`);
});
