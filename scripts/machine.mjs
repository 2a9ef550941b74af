// Checks this machine and installs what is missing. It uses only Node itself, because it runs before anything is
// installed.
import { execFileSync, spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { delimiter, join } from "node:path";

/** The path of the first of these programs on PATH, or "". */
export function findProgram(...names) {
  for (const folder of (process.env.PATH ?? "").split(delimiter))
    for (const name of names) if (folder && existsSync(join(folder, name))) return join(folder, name);
  return "";
}

export const chromiumPath = () =>
  process.env.CHROMIUM || findProgram("chromium", "chromium-browser", "google-chrome", "google-chrome-stable");

const pageEngine = "chromium-headless-shell";

/**
 * The path of Chromium's headless shell, which needs a third less time for a page. It supports neither notifications
 * nor PDF files.
 */
export const pageEnginePath = () => process.env.CHROMIUM || findProgram(pageEngine) || chromiumPath();

/** Only Debian itself, because related systems use other names for some packages. */
const isDebian = () => existsSync("/etc/os-release") && /^ID=debian$/m.test(readFileSync("/etc/os-release", "utf8"));

export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { stdio: "inherit", ...options });
  if (error) throw error;
  return status ?? 1;
}

/** Runs a command, and ends this process with its exit code if it fails. */
export function must(command, args, options) {
  const status = run(command, args, options);
  if (status !== 0) process.exit(status);
}

/** Ends with a sentence about something that only the user can change. */
export function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

export function requireNode() {
  const { node } = process.versions;
  if (Number(node.split(".")[0]) < 20) giveUp(`Node 20 or newer is needed; this is ${node}.`);
}

/**
 * Installs the packages of the lock file. With an unchanged lock file and the same Node it does nothing. They replace
 * the old ones when all of them are there: without the network, or when somebody ends this process, the last version
 * can still run.
 */
export function installPackages() {
  const stamp = ".quilba-installed";
  const next = "dist/packages";
  // better-sqlite3 is compiled for one generation of Node
  const wanted = `${process.versions.modules}\n${readFileSync("package-lock.json", "utf8")}`;
  const isWhole = (folder) => existsSync(join(folder, stamp)) && readFileSync(join(folder, stamp), "utf8") === wanted;
  const remove = (folder) => rmSync(folder, { recursive: true, force: true });
  if (isWhole("node_modules")) return;
  if (!isWhole(next)) {
    console.log("Installing packages (the first time takes a minute or two)…");
    // when only this process is killed, npm continues, and must not disturb the next attempt
    const attempt = `${next}-${process.pid}`;
    mkdirSync(attempt, { recursive: true });
    for (const name of ["package.json", "package-lock.json", ".npmrc"])
      if (existsSync(name)) copyFileSync(name, join(attempt, name));
    if (run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], { cwd: attempt }) !== 0) {
      remove(attempt);
      giveUp(
        "The packages could not be installed. npm needs the network; where it finds no ready better-sqlite3, also make, a C++ compiler and Python.",
      );
    }
    writeFileSync(join(attempt, "node_modules", stamp), wanted);
    remove(next);
    renameSync(join(attempt, "node_modules"), next);
  }
  try {
    renameSync("node_modules", `${next}-old`);
  } catch {
    // there is none yet, or it belongs to the image of a container, from which folders can't be moved
    remove("node_modules");
  }
  renameSync(next, "node_modules");
  for (const name of readdirSync("dist")) if (name.startsWith("packages-")) remove(join("dist", name));
}

/** Whether packages can be installed without a question: as root on a system with apt. */
const mayInstall = () => process.getuid?.() === 0 && findProgram("apt-get") !== "";

const aptEnv = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };

function updatePackageLists() {
  run("apt-get", ["update", "-qq"], { env: aptEnv });
}

function installFromSystem(...packages) {
  run("apt-get", ["install", "-y", "-qq", ...packages], { env: aptEnv, stdio: ["ignore", "ignore", "inherit"] });
}

/** Installs a program where that needs no question. Returns whether this machine has it now. */
export function installProgram(program, packageName = program) {
  if (!findProgram(program) && mayInstall()) {
    console.log(`Installing ${packageName}…`);
    updatePackageLists();
    installFromSystem(packageName);
  }
  return findProgram(program) !== "";
}

/** Installs Chromium, coturn and openssl where that needs no question (on Debian as root), or names what is missing. */
export function installPrograms() {
  const { CHROMIUM } = process.env;
  if (CHROMIUM && !existsSync(CHROMIUM)) giveUp(`CHROMIUM=${CHROMIUM} does not exist.`);
  const missing = [];
  if (!chromiumPath()) missing.push("chromium");
  if (!findProgram("turnserver")) missing.push("coturn");
  if (!findProgram("openssl")) missing.push("openssl");
  // without it the tests only take longer
  const wanted = mayInstall() && isDebian() && !CHROMIUM && !findProgram(pageEngine) ? [pageEngine] : [];
  if (missing.length + wanted.length === 0) return;
  if (mayInstall()) {
    console.log(`Installing ${[...missing, ...wanted].join(" and ")}…`);
    updatePackageLists();
    if (missing.length > 0) installFromSystem(...missing, "fonts-noto-color-emoji");
    if (wanted.length > 0) installFromSystem(...wanted);
  }
  if (!chromiumPath()) giveUp("The tests need Chromium. Install it, or name it in CHROMIUM=/path/to/chromium.");
  if (!findProgram("openssl")) giveUp("The tests need openssl, for the certificate of their push service.");
  if (!findProgram("turnserver")) console.warn("coturn is not installed: calls between two browsers have no relay.");
}

/**
 * Whether `target` is missing or older than one of its sources. The time of a folder changes when a file in it is
 * added or removed.
 */
export const isStale = (target, sources) =>
  !existsSync(target) || execFileSync("find", [...sources, "-newer", target], { encoding: "utf8" }) !== "";
