// `npm start`: installs, builds and runs the system. A second start repeats only what has changed.
import { spawn } from "node:child_process";
import { giveUp, installPackages, installProgram, isStale, must, requireNode } from "./machine.mjs";
import { tryPort } from "./port.mjs";
import { startRelays } from "./relays.mjs";

requireNode();
// a service that is already running gives its pages from the folders that are renewed below
const refusal = await tryPort(process.env.PORT || 8080);
if (refusal) giveUp(refusal);
installPackages();
const sources = ["src", "service", "scripts", "operator.json", "package-lock.json"];
if (isStale("dist/service/main.js", sources)) must(process.execPath, ["scripts/build.mjs"]);

/**
 * Finds the relays for calls. Relays on this machine can't be reached by others, so a public service has to name its
 * own.
 */
async function findRelays() {
  const { RELAYS, SITE } = process.env;
  if (RELAYS || SITE) return {};
  if (!installProgram("turnserver", "coturn")) {
    console.warn("There are no calls: they need coturn. Install it and start again.");
    return {};
  }
  try {
    return (await startRelays()).settings;
  } catch (error) {
    console.warn(`There are no calls: ${error.message}.`);
    return {};
  }
}

const env = { ...process.env, ...(await findRelays()) };
const server = spawn(process.execPath, ["--enable-source-maps", "dist/service/main.js"], { stdio: "inherit", env });
// passes the signal on, because the server would otherwise keep running and hold its port
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => server.kill(signal));
server.on("exit", (code) => process.exit(code ?? 1));
