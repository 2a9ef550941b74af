// `npm start`: installs, builds and runs. A second start does only what has changed since.
import { installPackages, isStale, must, requireNode, run } from "./machine.mjs";

requireNode();
installPackages();
const sources = ["src", "service", "scripts", "package-lock.json"];
if (isStale("dist/site/sw.js", sources)) must(process.execPath, ["scripts/build.mjs"]);
process.exitCode = run(process.execPath, ["--import", "tsx", "service/server.ts"]);
