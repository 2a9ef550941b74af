// `npm test`: checks types and form, and runs the tests of modules in a real browser, of the service, and the
// journeys. It stops at the first failure.
import { installPackages, installPrograms, must, requireNode } from "./machine.mjs";

requireNode();
installPackages();
installPrograms();
const steps = [
  ["tsc", "-p", "."],
  ["tsc", "-p", "tsconfig.node.json"],
  ["biome", "check", "--error-on-warnings"],
  ["vitest", "run"],
];
for (const [tool, ...rest] of steps) {
  console.log(`\n> ${tool} ${rest.join(" ")}`);
  must(`node_modules/.bin/${tool}`, rest);
}
must(process.execPath, ["scripts/build.mjs"]);
console.log("\n> playwright test");
must("node_modules/.bin/playwright", ["test"]);
