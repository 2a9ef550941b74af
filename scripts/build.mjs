// Source to site: one graph of modules for all pages, flat, and the worker with the digests of every file inside it.
import { createHash } from "node:crypto";
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, extname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";
import { countryCodes } from "./country-codes.mjs";

const root = dirname(dirname(fileURLToPath(import.meta.url)));

const filesBelow = (folder) =>
  readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();

/** Where each module of the project lives: names exist once, because the site is flat. */
function findModules() {
  const modules = new Map();
  for (const file of filesBelow(join(root, "src"))) {
    if (extname(file) !== ".ts" || file.endsWith(".test.ts") || file.endsWith(".d.ts")) continue;
    const name = basename(file, ".ts");
    if (modules.has(name)) throw new Error(`two modules are named ${name}: ${modules.get(name)}, ${file}`);
    modules.set(name, file);
  }
  return modules;
}

const scriptTag = /<script\b[^>]*\bsrc="\/([a-z0-9-]+)\.js[^"]*"/g;

/** The scripts that pages name are the entries of the graph. */
function findEntries(modules) {
  const entries = {};
  for (const folder of ["src/pages", "service"]) {
    for (const file of filesBelow(join(root, folder))) {
      if (extname(file) !== ".html") continue;
      for (const [, name] of readFileSync(file, "utf8").matchAll(scriptTag)) {
        if (!modules.has(name)) throw new Error(`${file} loads /${name}.js, which has no module`);
        entries[name] = modules.get(name);
      }
    }
  }
  return entries;
}

const styleImport = /^@import "(.+?)";\n/gm;
const importsOf = (file) =>
  [...readFileSync(file, "utf8").matchAll(styleImport)].map(([, name]) => join(dirname(file), name));

/** A style sheet with its imports in place, so that a page asks for one file. */
const joinStyles = (file) =>
  readFileSync(file, "utf8").replace(styleImport, (_, name) => joinStyles(join(dirname(file), name)));

/** Every chunk that the module needs before it runs, itself first. */
function closureOf(name, chunks, found = new Set()) {
  if (found.has(name)) return found;
  found.add(name);
  for (const next of chunks.get(name)?.imports ?? []) closureOf(next, chunks, found);
  return found;
}

/** The library for phone numbers is big: it stays out of the chunk that every page loads. */
const notPhoneNumbers = /^(?!.*(libphonenumber-js|phone-format|contact-countries))/;

async function bundle(entries, out) {
  const build = await rolldown({
    input: entries,
    platform: "browser",
    tsconfig: join(root, "tsconfig.json"),
    onLog: (level, log, handler) => (log.code === "EMPTY_BUNDLE" ? undefined : handler(level, log)),
  });
  const { output } = await build.write({
    dir: out,
    format: "esm",
    minify: true,
    entryFileNames: "[name].js",
    chunkFileNames: "[name].js",
    codeSplitting: { groups: [{ name: "shared", minShareCount: 2, test: notPhoneNumbers }] },
  });
  await build.close();
  return new Map(output.filter((file) => file.type === "chunk").map((chunk) => [chunk.fileName, chunk]));
}

/** The app page names the modules that its start needs, so that they load side by side and not one after another. */
function hintModules(page, chunks) {
  const text = readFileSync(page, "utf8");
  const names = new Set();
  for (const first of ["offline-client.js", "live.js"]) for (const name of closureOf(first, chunks)) names.add(name);
  const hints = [...names]
    .filter((name) => chunks.has(name))
    .map((name) => `<link rel="modulepreload" href="/${name}">`);
  writeFileSync(page, text.replace("</head>", `${hints.join("\n")}\n</head>`));
}

/** Takes the place of the release's own name and code, so that tests can serve one release after another. */
const releaseNamed = (release) => ({
  name: "release",
  load: (id) =>
    release && id === join(root, "src/worker/release.ts")
      ? Object.entries(release)
          .map(([name, value]) => `export const ${name} = ${JSON.stringify(value)};`)
          .join("\n")
      : null,
});

async function buildWorker(file, out, release) {
  const hashes = Object.fromEntries(
    filesBelow(out).map((path) => [
      `/${relative(out, path)}`,
      createHash("sha256").update(readFileSync(path)).digest("hex"),
    ]),
  );
  const build = await rolldown({
    input: { sw: file },
    platform: "browser",
    tsconfig: join(root, "tsconfig.json"),
    transform: { define: { __SHELL_HASHES__: JSON.stringify(hashes) } },
    plugins: [releaseNamed(release)],
  });
  await build.write({ dir: out, format: "esm", minify: true, entryFileNames: "[name].js", codeSplitting: false });
  await build.close();
}

export async function buildSite(out = join(root, "dist/site"), { release } = {}) {
  rmSync(out, { recursive: true, force: true });
  mkdirSync(out, { recursive: true });
  const pages = join(root, "src/pages");
  const files = filesBelow(pages).filter((file) => extname(file) !== ".ts");
  for (const file of filesBelow(join(root, "src")))
    if (extname(file) === ".css" && !file.startsWith(pages)) cpSync(file, join(out, basename(file)));
  const parts = new Set(files.flatMap((file) => (extname(file) === ".css" ? importsOf(file) : [])));
  for (const file of files) {
    const target = join(out, relative(pages, file));
    mkdirSync(dirname(target), { recursive: true });
    if (extname(file) !== ".css") cpSync(file, target);
    else if (!parts.has(file)) writeFileSync(target, joinStyles(file));
  }
  writeFileSync(join(out, "demo-country-codes.json"), JSON.stringify(countryCodes()));
  const modules = findModules();
  const chunks = await bundle(findEntries(modules), out);
  hintModules(join(out, "index.html"), chunks);
  if (modules.has("sw")) await buildWorker(modules.get("sw"), out, release);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now();
  await buildSite(process.argv[2]);
  console.log(`Built in ${Math.round(performance.now() - started)} ms`);
}
