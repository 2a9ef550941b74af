// `npm start`: installs, builds and runs. A second start does only what has changed since.
import { spawn } from "node:child_process";
import { installPackages, isStale, must, requireNode } from "./machine.mjs";

requireNode();
installPackages();
const sources = ["src", "service", "scripts", "operator.json", "package-lock.json"];
if (isStale("dist/site/sw.js", sources)) must(process.execPath, ["scripts/build.mjs"]);
const server = spawn(process.execPath, ["--import", "tsx", "service/server.ts"], { stdio: "inherit" });
// whoever ends this process means the server, which would go on holding its port
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => server.kill(signal));
server.on("exit", (code) => process.exit(code ?? 1));
