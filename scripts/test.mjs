// `npm test`: checks types and form, and runs the tests of modules in a real browser, of the service, and the
// journeys. It stops at the first failure.
import { installPackages, installPrograms, must, requireNode } from "./machine.mjs";

const longestMs = 10 * 60_000;

/** Runs the tests of modules, which take a minute or two. If they come to a halt, they begin anew, once. */
function testModules(tries = 2) {
  console.log("\n> vitest run");
  try {
    must("node_modules/.bin/vitest", ["run"], { timeout: longestMs });
  } catch (error) {
    if (error.code !== "ETIMEDOUT" || tries === 1) throw error;
    console.error("The tests of modules have come to a halt. They begin anew.");
    testModules(tries - 1);
  }
}

requireNode();
installPackages();
installPrograms();
const steps = [
  ["tsc", "-p", "."],
  ["tsc", "-p", "tsconfig.node.json"],
  ["biome", "check", "--error-on-warnings"],
];
for (const [tool, ...rest] of steps) {
  console.log(`\n> ${tool} ${rest.join(" ")}`);
  must(`node_modules/.bin/${tool}`, rest);
}
testModules();
must(process.execPath, ["scripts/build.mjs"]);
console.log("\n> playwright test");
must("node_modules/.bin/playwright", ["test"]);
