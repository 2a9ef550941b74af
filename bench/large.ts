// Measures a file of 256 MiB over a line of 50 Mbit/s: encrypting, uploading and confirming it, compared with the
// same bytes in one plain request. `npx tsx bench/large.ts [MiB]`: another size.
import { randomBytes } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { mkdtemp, open, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { cookieName } from "../service/session";
import { signIn } from "../service/testing";
import { bundleModule } from "../tests/module-page";
import { TestService } from "../tests/service";
import { openLine } from "./_line";
import { openUnwatchedPage } from "./_unwatched-page";

const mebibyte = 1024 * 1024;
/**
 * The argument is in MiB: 256 becomes 268,435,456 bytes.
 */
const size = Number(process.argv[2] ?? 256) * mebibyte;
/**
 * The speed is a share of the plain request's speed and has to be at least this; the memory is in
 * MiB and has to stay below.
 */
const goals = { speed: 0.8, memory: 100 };

/**
 * The empty text also covers the entries of /proc that aren't processes, such as meminfo, which
 * have no such files inside.
 */
const readProcess = (id: string, file: string): string => {
  try {
    return readFileSync(`/proc/${id}/${file}`, "utf8");
  } catch {
    return ""; // the process has ended
  }
};

/** The memory that only the pages and workers of the browser use, in MiB. */
function readMemory(): number {
  // Maps each process to its parent. The name in brackets may contain spaces, so the line is cut
  // after the last bracket: "812 (chrome) S 790 ..." leaves "S 790 ...", whose second word is the
  // parent, 790.
  const parents = new Map(
    readdirSync("/proc").map((id) => [id, readProcess(id, "stat").split(") ").at(-1)?.split(" ")[1]]),
  );
  // Climbs from parent to parent until it meets this process. A chain that ends without it gives
  // false, so other browsers on the machine aren't counted.
  const isOurs = (id: string | undefined): boolean => id === String(process.pid) || (!!id && isOurs(parents.get(id)));
  const pages = [...parents.keys()].filter(
    (id) => isOurs(id) && readProcess(id, "cmdline").includes("--type=renderer"),
  );
  // RssAnon is given in kB, so 204800 counts as 200 MiB. A process that ended meanwhile adds 0.
  return (
    pages.reduce((sum, id) => sum + Number(/^RssAnon:\s+(\d+)/m.exec(readProcess(id, "status"))?.[1] ?? 0), 0) / 1024
  );
}

/** Returns how long the work took, and the highest memory use above the one at its start. */
async function watch(work: () => Promise<number>) {
  const before = readMemory();
  let most = before;
  // Looks twice a second, so a shorter peak can be missed.
  const timer = setInterval(() => {
    most = Math.max(most, readMemory());
  }, 500);
  // The timer is stopped after a failure too; otherwise it would keep this process running.
  const ms = await work().finally(() => clearInterval(timer));
  return { ms, memory: most - before };
}

async function writeFile(path: string): Promise<void> {
  const file = await open(path, "w");
  // Writes one MiB at a time, so the whole file is never in memory here. Random bytes can't be
  // made smaller by compression on the way.
  for (let written = 0; written < size; written += mebibyte) await file.write(randomBytes(mebibyte));
  await file.close();
}

const folder = await mkdtemp(join(process.cwd(), "dist/large-"));
const film = join(folder, "film.mp4");
await writeFile(film);
const service = await TestService.open();
/**
 * Throws the body away and replies only after its last byte, so the plain time covers the whole
 * transfer.
 */
const bare = createServer((request, reply) => request.resume().on("end", () => reply.end()));
await new Promise<void>((ready) => bare.listen(0, "127.0.0.1", ready));
const line = openLine(50);
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const { account, token } = service.change((data) => signIn(data, "Анна"));
  const address = await line.to(service.port);
  const page = await openUnwatchedPage(browser, "about:blank", { isKept: true });
  await page.setCookie({ name: cookieName, value: token, url: address });
  // The timer lets this call return before the navigation destroys the page's context.
  await page.evaluate(`setTimeout(() => location.assign("${address}/app"))`);
  // A call during a navigation fails; that counts as "not yet" and is tried again. There is no
  // time limit.
  const until = async (condition: string) => {
    while (!(await page.evaluate(condition).catch(() => false))) await pause(100);
  };
  await until(`document.querySelector('[data-offline-preparation="ready"]') && !!navigator.serviceWorker.controller`);
  const code = await bundleModule(fileURLToPath(new URL("_large-page.ts", import.meta.url)));
  // The braces keep the constants of the bundle out of the page's global scope, and the final
  // undefined leaves no result to send back.
  await page.evaluate(`{ ${code} } undefined`);
  await page.choose('document.querySelector("#large")', film);

  const plain = await page.evaluate<number>(`bench.plain("${await line.to((bare.address() as AddressInfo).port)}")`);
  const sealed = await watch(() => page.evaluate(`bench.seal("${account}")`));
  const uploaded = await watch(() => page.evaluate(`bench.upload("${account}")`));

  const seconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`;
  const row = ({ ms, memory }: typeof sealed) => ({ time: seconds(ms), "above the start": `${memory.toFixed(0)} MiB` });
  console.table({
    "one plain request": { time: seconds(plain) },
    sealed: row(sealed),
    "uploaded, confirmed": row(uploaded),
  });
  // Sealing and uploading count together: 44 s plain against 10 s and 45 s gives 0.80, which just
  // reaches the goal.
  const speed = plain / (sealed.ms + uploaded.ms);
  const memory = Math.max(sealed.memory, uploaded.memory);
  const isReached = speed >= goals.speed && memory < goals.memory;
  console.log(
    `${speed.toFixed(2)} of the plain speed, goal ${goals.speed}; ${memory.toFixed(0)} MiB, goal ${goals.memory}`,
  );
  console.log(isReached ? "reached" : "MISSED");
  if (!isReached) process.exitCode = 1;
} finally {
  await browser.close();
  await service.close();
  // Closing the server waits for connections in use, so they are cut first.
  bare.closeAllConnections();
  bare.close();
  line.close();
  await rm(folder, { recursive: true, force: true });
}
