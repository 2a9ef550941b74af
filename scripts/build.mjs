// Builds the site from the source: one graph of modules for all pages in a flat folder, and the workers with the
// digests of all files.
import { createHash } from "node:crypto";
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, extname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";
import { firstConversation, firstScreen, planChunks, reach } from "./chunks.mjs";
import { countryCodes } from "./country-codes.mjs";
import { nameOperator, operatorConstants } from "./operator.mjs";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const tsconfig = join(root, "tsconfig.json");

const filesBelow = (folder) =>
  readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();

/** Lists files by name, and fails for a name that exists twice, because the site is flat. */
function byName(files, nameOf) {
  const named = new Map();
  for (const file of files) {
    const name = nameOf(file);
    if (named.has(name)) throw new Error(`two files are named ${name}: ${named.get(name)}, ${file}`);
    named.set(name, file);
  }
  return named;
}

const isModule = (file) => /(?<!\.test|\.d)\.ts$/.test(file);

/** Each worker becomes a single file without imports. */
const isWorker = (name) => name === "sw" || name.endsWith("-sw");

/** An installation doesn't wait for files in a folder with this name. */
const isHeavy = (file) => /\/heavy\//.test(file);

const styleImport = /^@import "(.+?)";\n/gm;
const importsOf = (file) =>
  [...readFileSync(file, "utf8").matchAll(styleImport)].map(([, name]) => join(dirname(file), name));

/** Puts the imports of a style sheet in place, so that a page requests only one file. */
const joinStyles = (file) =>
  readFileSync(file, "utf8").replace(styleImport, (_, name) => joinStyles(join(dirname(file), name)));

/** Removes comments, indentation and the spaces after commas from a style sheet. */
const packStyles = (styles) =>
  styles
    .replace(/("[^"]*")|\/\*[\s\S]*?\*\/|(?<=,) /g, (_, text = "") => text)
    .replace(/\s*\n\s*/g, "\n")
    .replace(/([{};,])\n/g, "$1")
    .replace(/\n\}/g, "}")
    .replace(/;\}/g, "}")
    .replace(/(?<=[{;][a-z-]+): /g, ":")
    .replace(/ \{/g, "{")
    .trim();

const isPagePart = (file) => /\/pages\/parts\//.test(file);

/** Puts the shared parts of a page in place: `<!-- part head -->` stands for `src/pages/parts/head.html`. */
const joinPage = (file, source = join(root, "src")) =>
  readFileSync(file, "utf8").replace(/^ *<!-- part (\w+) -->\n/gm, (_, name) =>
    readFileSync(join(source, `pages/parts/${name}.html`), "utf8"),
  );

/** Converts font sizes from px to rem, so that text grows with the user's own setting. */
const scaleType = (styles) =>
  styles.replace(/(?<![\w-])(?:font|font-size|line-height|--t-[a-z]+):[^;}]+/g, (rule) =>
    rule.replace(/([\d.]+)px/g, (_, size) => `${size / 16}rem`),
  );

/**
 * Finds the files that are served unchanged: the pages with their folders, and other files beside the code of a
 * section.
 */
function findAssets(source) {
  const files = filesBelow(source).filter((file) => ![".ts", ".md"].includes(extname(file)));
  const parts = new Set(files.flatMap((file) => (extname(file) === ".css" ? importsOf(file) : [])));
  const pages = join(source, "pages/");
  return byName(
    files.filter((file) => !parts.has(file) && !isPagePart(file)),
    (file) => (file.startsWith(pages) ? relative(pages, file) : basename(file)),
  );
}

/** The map library is served unchanged, with its pictures and its license. */
function findMapLibrary(project) {
  const folder = join(project, "node_modules/leaflet");
  const built = join(folder, "dist");
  if (!existsSync(built)) return new Map();
  const files = filesBelow(built).filter((file) => /leaflet\.(js|css)$|\.png$/.test(file));
  return new Map([
    ["leaflet-license.txt", join(folder, "LICENSE")],
    ...files.map((file) => [relative(built, file), file]),
  ]);
}

const scriptTag = /<script\b[^>]*\bsrc="\/([a-z0-9-]+)\.js[^"]*"/g;

/** Finds the scripts of each page, which are the entries of the graph. */
function findPages(folders, modules) {
  const pages = new Map();
  for (const file of folders.flatMap(filesBelow)) {
    if (extname(file) !== ".html" || isPagePart(file)) continue;
    const scripts = pages.get(basename(file)) ?? new Set();
    for (const [, name] of readFileSync(file, "utf8").matchAll(scriptTag)) {
      if (!modules.has(name)) throw new Error(`${file} loads /${name}.js, which has no module`);
      scripts.add(name);
    }
    pages.set(basename(file), scripts);
  }
  return pages;
}

async function bundle(pages, modules, out) {
  const plan = planChunks(pages, modules);
  /** What each file exports, by its names in the source. */
  const exported = new Map();
  const readExports = {
    name: "read-exports",
    renderChunk(code, { fileName }) {
      exported.set(fileName, code.match(/^export \{.+\};$/m)?.[0]);
    },
  };
  const scripts = [...pages.values()].flatMap((names) => [...names]);
  const build = await rolldown({
    input: Object.fromEntries(scripts.map((name) => [name, modules.get(name)])),
    platform: "browser",
    tsconfig,
    plugins: [plan.plugin, readExports],
    transform: { define: operatorConstants },
    onLog: (level, log, handler) => (log.code === "EMPTY_BUNDLE" ? undefined : handler(level, log)),
  });
  const { output } = await build.write({
    dir: out,
    format: "esm",
    minify: true,
    entryFileNames: "[name].js",
    chunkFileNames: "[name].js",
    codeSplitting: { groups: plan.groups },
  });
  await build.close();
  const chunks = new Map(output.filter((file) => file.type === "chunk").map((chunk) => [chunk.fileName, chunk]));
  nameAllImports(chunks, exported, out);
  return chunks;
}

/**
 * Adds all indirect imports to a file that is loaded on demand, so that everything is requested at once instead of
 * level by level. They stand at its end, when they have already run.
 *
 * Files import from each other by short names, which have another meaning in the next build. So each of them also has a
 * mark that changes with the meaning of its names, and what is loaded on demand imports that, too: in a page that is
 * older than itself it then fails, where it would call the wrong functions.
 */
function nameAllImports(chunks, exported, out) {
  const importsOf = (name) => chunks.get(name)?.imports ?? [];
  const atStart = reach(
    firstScreen.map((name) => `${name}.js`),
    importsOf,
  );
  // a page has all files of the start from the same build: one mark is enough for them
  const exportedAtStart = [...atStart].map((name) => exported.get(name)).join();
  const markOf = (name) => `$${sha256(atStart.has(name) ? exportedAtStart : name + exported.get(name)).slice(0, 6)}`;
  const marked = new Set();
  for (const [name, { facadeModuleId }] of chunks) {
    if (atStart.has(name)) continue;
    const others = [...reach([name], importsOf)].slice(1).sort();
    const later = others.filter((other) => !atStart.has(other));
    const further = later.filter((other) => !importsOf(name).includes(other));
    const ofStart = others.findLast((other) => atStart.has(other));
    const checked = facadeModuleId ? [...later, ofStart].filter((other) => exported.get(other)) : [];
    for (const other of checked) marked.add(other);
    const lines = [
      ...checked.map((other) => `import{${markOf(other)}}from"./${other}";`),
      ...further.filter((other) => !checked.includes(other)).map((other) => `import"./${other}";`),
    ];
    appendFileSync(join(out, name), lines.join(""));
  }
  for (const name of marked) {
    const [, some] = chunks.get(name).code.match(/export\{([\w$]+)/);
    appendFileSync(join(out, name), `export{${some} as ${markOf(name)}};`);
  }

  // somebody waits for the first conversation: its file doesn't have to arrive before the others are requested
  const wanted = `${firstConversation}.js`;
  const call = (name) => `import(\`./${name}\`)`;
  const together = [...reach([wanted], importsOf)].filter((name) => !atStart.has(name)).map(call);
  for (const name of atStart) {
    const code = readFileSync(join(out, name), "utf8");
    writeFileSync(join(out, name), code.replace(call(wanted), `Promise.all([${together}]).then(([e])=>e)`));
  }
}

/** Adds hints to a page for the modules that its start needs, so that they load at the same time. */
function hintModules(page, chunks) {
  const text = readFileSync(page, "utf8");
  const own = [...text.matchAll(scriptTag)].map(([, name]) => name);
  const starts = basename(page) === "index.html" ? firstScreen : own;
  const needed = reach(
    starts.map((name) => `${name}.js`),
    (name) => chunks.get(name)?.imports ?? [],
  );
  for (const name of own) needed.delete(`${name}.js`);
  const hints = [...needed].map((name) => `<link rel="modulepreload" href="/${name}">\n`);
  writeFileSync(page, text.replace("</head>", `${hints.join("")}</head>`));
}

/** The files that every start of the app needs: its page with what that names, and the sign-in page. */
function startPaths(out, names) {
  const pages = ["index.html", "login.html"];
  const text = readFileSync(join(out, "index.html"), "utf8");
  const named = new Set([...text.matchAll(/(?:src|href)="\/([^"?]+)/g)].map(([, name]) => name));
  const isNeeded = (name) => pages.includes(name) || (named.has(name) && extname(name) !== ".html");
  return names.filter(isNeeded).map((name) => `/${name}`);
}

const sha256 = (bytes) => createHash("sha256").update(bytes).digest("hex");

async function buildWorker(name, file, out, define) {
  const build = await rolldown({ input: { [name]: file }, platform: "browser", tsconfig, transform: { define } });
  await build.write({ dir: out, format: "esm", minify: true, entryFileNames: "[name].js", codeSplitting: false });
  await build.close();
}

/** Describes a review build: its label, and the files that its worker keeps. */
function describeReview(digests) {
  const { version } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const digest = sha256(digests).slice(0, 16);
  const paths = Object.keys(JSON.parse(digests)).filter((path) => path !== "/login.html");
  return {
    demoBuild: `${version}-${digest}`,
    demoCacheName: `quilba-demo-shell-${digest}`,
    demoCachePaths: paths.sort(),
  };
}

/** Builds the project in the folder `from`: this one, or a changed copy for a test. */
export async function buildSite(out = join(root, "dist/site"), from = root) {
  const source = join(from, "src");
  rmSync(out, { recursive: true, force: true });
  mkdirSync(out, { recursive: true });

  const heavy = new Set();
  for (const [name, file] of findAssets(source)) {
    const target = join(out, name);
    mkdirSync(dirname(target), { recursive: true });
    if (extname(file) === ".css") writeFileSync(target, packStyles(scaleType(joinStyles(file))));
    else if (extname(file) === ".html") writeFileSync(target, nameOperator(joinPage(file, source)));
    else cpSync(file, target);
    if (isHeavy(relative(source, file))) heavy.add(name);
  }
  for (const [name, file] of findMapLibrary(from)) {
    cpSync(file, join(out, name));
    heavy.add(name);
  }
  writeFileSync(join(out, "demo-country-codes.json"), JSON.stringify(countryCodes()));

  const modules = byName(filesBelow(source).filter(isModule), (file) => basename(file, ".ts"));
  const pages = findPages([join(source, "pages"), join(from, "service")], modules);
  const chunks = await bundle(pages, modules, out);
  for (const [name, { facadeModuleId }] of chunks)
    if (facadeModuleId && isHeavy(relative(source, facadeModuleId))) heavy.add(name);
  for (const file of filesBelow(out)) if (extname(file) === ".html") hintModules(file, chunks);

  const files = filesBelow(out).map((file) => relative(out, file));
  const digestsOf = (names) =>
    JSON.stringify(Object.fromEntries(names.map((name) => [`/${name}`, sha256(readFileSync(join(out, name)))])));
  const essential = files.filter((name) => !heavy.has(name));
  const shell = digestsOf(essential);
  const contents = essential.map((name) => readFileSync(join(out, name)));
  const pack = Buffer.concat(contents);
  writeFileSync(join(out, "shell.pack"), pack);
  writeFileSync(join(out, "demo-build.json"), JSON.stringify(describeReview(shell)));
  heavy.add("demo-build.json");
  const define = {
    ...operatorConstants,
    __SHELL_HASHES__: shell,
    __SHELL_SIZES__: JSON.stringify(contents.map(({ length }) => length)),
    __PACK_DIGEST__: JSON.stringify(sha256(pack)),
    __START_PATHS__: JSON.stringify(startPaths(out, essential)),
    __HEAVY_HASHES__: digestsOf([...heavy]),
    __SHELL_DIGEST__: JSON.stringify(sha256(shell).slice(0, 16)),
  };
  for (const [name, file] of modules) if (isWorker(name)) await buildWorker(name, file, out, define);
  return chunks;
}

/**
 * Bundles the service into a few scripts, which start quickly, and copies the folders that it reads. Its scripts come
 * last of the whole build: `npm start` concludes from them that everything is there.
 */
async function buildService(chunks, out = join(root, "dist/service")) {
  rmSync(out, { recursive: true, force: true });
  const source = join(root, "service");
  const isNoCode = (file) => extname(file) !== ".ts";
  for (const folder of ["pages", "samples"])
    cpSync(join(source, folder), join(out, folder), { recursive: true, filter: isNoCode });
  for (const page of filesBelow(join(out, "pages"))) {
    writeFileSync(page, joinPage(page));
    if (extname(page) === ".html") hintModules(page, chunks);
  }
  // the database is no script; the other packages would take longer to find than to read
  const external = /^(node:|better-sqlite3)/;
  const input = [join(source, "main.ts"), join(source, "running.ts")];
  const build = await rolldown({ input, platform: "node", tsconfig, external });
  await build.write({ dir: out, format: "esm", sourcemap: true });
  await build.close();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now();
  await buildService(await buildSite(process.argv[2]));
  console.log(`Built in ${Math.round(performance.now() - started)} ms`);
}
