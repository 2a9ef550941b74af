/*
 * Runs the scripts in a temporary copy of the project, with a shell script in place of npm, so
 * nothing is really installed. `beforeEach` makes a fresh folder for each test, and `run` starts
 * Node there and collects its output. What `node_modules` holds afterwards shows whether an
 * installation took place.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";

let folder: string;
/**
 * Leaves out the stamp that `installPackages` puts beside the packages.
 */
const packages = () => readdirSync(join(folder, "node_modules")).filter((name) => !name.startsWith("."));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "quilba-machine-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  cpSync("scripts", join(folder, "scripts"), { recursive: true });
  for (const name of ["node_modules/of-last-version", "bin"]) mkdirSync(join(folder, name), { recursive: true });
  for (const name of ["package.json", "package-lock.json"]) writeFileSync(join(folder, name), "{}");
});

/** Runs this code in the folder, where `npm` is a shell script with this text. */
function run(code: string, npm: string, env = {}) {
  const file = join(folder, "bin/npm");
  writeFileSync(file, `#!/bin/sh\nrm -rf node_modules; mkdir node_modules\n${npm}`);
  chmodSync(file, 0o755);
  const PATH = [join(folder, "bin"), dirname(process.execPath), process.env.PATH].join(delimiter);
  const child = spawn(process.execPath, ["--input-type=module", "--eval", code], {
    cwd: folder,
    env: { ...process.env, PATH, ...env },
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr])
    stream.on("data", (text: Buffer) => {
      output += text;
    });
  // `close` comes when both streams have ended, so the output is whole by then. An npm that
  // outlives its parent holds them open, so the killed run is awaited by `exit` instead.
  return { child, ended: once(child, "close"), output: () => output };
}

const install = 'import { installPackages } from "./scripts/machine.mjs"; installPackages();';

test("new packages replace those of the last version only when all of them are there", async () => {
  const failed = run(install, "exit 1");
  expect(await failed.ended).toEqual([1, null]);
  expect(failed.output()).toContain("could not be installed");
  expect(packages()).toEqual(["of-last-version"]);

  // npm works in a folder like `dist/packages-123`, so `../../begun` lands in the test's folder
  // and tells that npm is running.
  const stopped = run(install, "touch ../../begun; sleep 0.5; mkdir node_modules/late");
  await vi.waitFor(() => expect(existsSync(join(folder, "begun"))).toBe(true));
  stopped.child.kill("SIGKILL");
  // npm itself continues
  await once(stopped.child, "exit");
  expect(packages()).toEqual(["of-last-version"]);

  expect(await run(install, "mkdir node_modules/new").ended).toEqual([0, null]);
  expect(packages()).toEqual(["new"]);
  expect(readdirSync(join(folder, "dist"))).toEqual([]);
  // This npm would fail, so exit code 0 proves that the matching stamp kept it from being called.
  expect(await run(install, "exit 1").ended).toEqual([0, null]);
});

test("a start whose port is taken says so before it changes anything", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const address = server.address();
  const PORT = String(typeof address === "object" && address?.port);
  // This npm would succeed, so the old packages stay only if the port is tried before
  // `installPackages`.
  const { ended, output } = run('import "./scripts/start.mjs";', "exit 0", { PORT });
  expect(await ended).toEqual([1, null]);
  expect(output()).toContain(`Port ${PORT} is taken`);
  expect(packages()).toEqual(["of-last-version"]);
});
