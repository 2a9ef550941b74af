// `npm test`: checks types and form, and runs the tests of modules in a real browser, of the service, and the
// journeys. It stops at the first failure. `npm test -- name …` runs only the tests of these names.
import { readdirSync } from "node:fs";
import { basename } from "node:path";
import { giveUp, installPackages, installPrograms, must, requireNode } from "./machine.mjs";

const longestMs = 10 * 60_000;

/** Finds the tests of this name. If there is none, it may be a part of their path: a folder, or half a name. */
function findTests(name) {
  const all = ["src", "service", "scripts", "tests"].flatMap((folder) =>
    readdirSync(folder, { recursive: true })
      .filter((file) => /\.(test|spec)\.ts$/.test(file))
      .map((file) => `${folder}/${file}`),
  );
  const named = all.filter((file) => basename(file).replace(/\.(test|spec)\.ts$/, "") === name);
  const found = named.length > 0 ? named : all.filter((file) => file.includes(name));
  if (found.length === 0)
    giveUp(`No test is called "${name}". Say the name of its file (money), or a folder (src/kit/).`);
  return found;
}

/** Runs an installed tool. */
function check(line, options) {
  console.log(`\n> ${line}`);
  const [tool, ...rest] = line.split(" ");
  must(`node_modules/.bin/${tool}`, rest, options);
}

/** Runs the tests of modules, which take a minute or two. If they come to a halt, they begin anew, once. */
function testModules(files, tries = 2) {
  try {
    check(["vitest run", ...files].join(" "), { timeout: longestMs });
  } catch (error) {
    if (error.code !== "ETIMEDOUT" || tries === 1) throw error;
    console.error("The tests of modules have come to a halt. They begin anew.");
    testModules(files, tries - 1);
  }
}

requireNode();
const wanted = process.argv.slice(2).flatMap(findTests);
const isAll = wanted.length === 0;
const journeys = wanted.filter((file) => file.startsWith("tests/"));
const modules = wanted.filter((file) => !journeys.includes(file));
installPackages();
installPrograms();
if (isAll) {
  check("tsc -p .");
  check("tsc -p tsconfig.node.json");
  check("biome check --error-on-warnings");
}
if (isAll || modules.length > 0) testModules(modules);
if (isAll || journeys.length > 0) {
  must(process.execPath, ["scripts/build.mjs"]);
  check(["playwright test", ...journeys].join(" "));
}
