// What this machine has, and what it is told to install. Uses only Node itself: it runs before anything is installed.
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";

/** The first of these programs on PATH, or "". */
export function findProgram(...names) {
  for (const folder of (process.env.PATH ?? "").split(delimiter))
    for (const name of names) if (folder && existsSync(join(folder, name))) return join(folder, name);
  return "";
}

export const chromiumPath = () =>
  process.env.CHROMIUM || findProgram("chromium", "chromium-browser", "google-chrome", "google-chrome-stable");

export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { stdio: "inherit", ...options });
  if (error) throw error;
  return status ?? 1;
}

/** Ends the process with the step's own exit code when it fails. */
export function must(command, args, options) {
  const status = run(command, args, options);
  if (status !== 0) process.exit(status);
}

export function requireNode() {
  if (Number(process.versions.node.split(".")[0]) >= 20) return;
  console.error(`Node 20 or newer is needed; this is ${process.versions.node}.`);
  process.exit(1);
}

/** Installs the packages of the lock file; a second call with the same lock file takes no time. */
export function installPackages() {
  const stamp = "node_modules/.quilba-installed";
  const lock = readFileSync("package-lock.json", "utf8");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Installing packages (the first time takes a minute or two)…");
  must("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"]);
  writeFileSync(stamp, lock);
}

/** Chromium and coturn: installed where that is possible without a question (Debian, as root), else named. */
export function installPrograms() {
  const missing = [];
  if (!chromiumPath()) missing.push("chromium");
  if (!findProgram("turnserver")) missing.push("coturn");
  if (missing.length === 0) return;
  const mayInstall = process.getuid?.() === 0 && findProgram("apt-get") !== "";
  if (mayInstall) {
    console.log(`Installing ${missing.join(" and ")}…`);
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    run("apt-get", ["update", "-qq"], { env });
    run("apt-get", ["install", "-y", "-qq", ...missing, "fonts-noto-color-emoji"], {
      env,
      stdio: ["ignore", "ignore", "inherit"],
    });
  }
  if (!chromiumPath()) {
    console.error("The tests need Chromium. Install it, or name it in CHROMIUM=/path/to/chromium.");
    process.exit(1);
  }
  if (!findProgram("turnserver")) console.warn("coturn is not installed: calls between two browsers have no relay.");
}

/** True when `target` is missing or older than one of its sources; a folder is as new as its last added or removed file. */
export const isStale = (target, sources) =>
  !existsSync(target) || execFileSync("find", [...sources, "-newer", target], { encoding: "utf8" }) !== "";
