// `npm test`: checks types and form, and runs the tests of modules in a real browser, of the service, and the
// journeys. It stops at the first failure.
import { installPackages, installPrograms, must, requireNode } from "./machine.mjs";

const longestMs = 10 * 60_000;

/** Runs an installed tool. */
function check(line, options) {
  console.log(`\n> ${line}`);
  const [tool, ...rest] = line.split(" ");
  must(`node_modules/.bin/${tool}`, rest, options);
}

/** Runs the tests of modules, which take a minute or two. If they come to a halt, they begin anew, once. */
function testModules(tries = 2) {
  try {
    check("vitest run", { timeout: longestMs });
  } catch (error) {
    if (error.code !== "ETIMEDOUT" || tries === 1) throw error;
    console.error("The tests of modules have come to a halt. They begin anew.");
    testModules(tries - 1);
  }
}

requireNode();
installPackages();
installPrograms();
check("tsc -p .");
check("tsc -p tsconfig.node.json");
check("biome check --error-on-warnings");
testModules();
must(process.execPath, ["scripts/build.mjs"]);
check("playwright test");
