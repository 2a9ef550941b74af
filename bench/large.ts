// A file of 256 MiB over a line of 50 Mbit/s: sealed, uploaded and confirmed, beside the same bytes in one plain request.
import { randomBytes } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { mkdtemp, open, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { bundleModule } from "../tests/module-page";
import { openApp, TestService } from "../tests/service";
import type { LargeBench } from "./_large-page";
import { openLine } from "./_line";

declare const bench: LargeBench;

const mebibyte = 1024 * 1024;
const size = 256 * mebibyte;
const goals = { speed: 0.8, memory: 100 };

/** What the pages and workers of this profile hold for themselves, in MiB. */
function readMemory(profile: string): number {
  let bytes = 0;
  for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name)))
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, "utf8");
      if (!command.includes("--type=renderer") || !isOf(profile, id)) continue;
      bytes += Number(/^RssAnon:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/status`, "utf8"))?.[1]) * 1024;
    } catch {
      // the process has ended
    }
  return bytes / mebibyte;
}

/** Pages are grandchildren of the browser that was started with the profile. */
function isOf(profile: string, id: string): boolean {
  for (let parent = id; Number(parent) > 1; ) {
    if (readFileSync(`/proc/${parent}/cmdline`, "utf8").includes(`--user-data-dir=${profile}\0`)) return true;
    parent = readFileSync(`/proc/${parent}/stat`, "utf8").split(") ").at(-1)?.split(" ")[1] ?? "0";
  }
  return false;
}

async function watchMemory<Result>(profile: string, work: () => Promise<Result>): Promise<[Result, number]> {
  const before = readMemory(profile);
  let most = before;
  const timer = setInterval(() => {
    most = Math.max(most, readMemory(profile));
  }, 200);
  try {
    return [await work(), most - before];
  } finally {
    clearInterval(timer);
  }
}

async function writeFile(path: string): Promise<void> {
  const file = await open(path, "w");
  for (let written = 0; written < size; written += mebibyte) await file.write(randomBytes(mebibyte));
  await file.close();
}

const folder = await mkdtemp(join(process.cwd(), "dist/large-"));
const film = join(folder, "film.mp4");
const profile = join(folder, "profile");
await writeFile(film);
const service = await TestService.open();
const bare = createServer((request, reply) => request.resume().on("end", () => reply.end()));
await new Promise<void>((ready) => bare.listen(0, "127.0.0.1", ready));
const line = openLine(50);
// what people keep lies on the disk; a fresh context would keep it in memory
const context = await chromium.launchPersistentContext(profile, { executablePath: chromiumPath() });
try {
  const owner = await service.signIn(context, "Анна");
  const page = context.pages()[0] ?? (await context.newPage());
  await openApp(page, { address: await line.to(service.port) });
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached", timeout: 0 });
  const code = await bundleModule(fileURLToPath(new URL("_large-page.ts", import.meta.url)));
  await page.addScriptTag({ content: code, type: "module" });
  await page.locator("#large").setInputFiles(film);

  const bareAddress = await line.to((bare.address() as AddressInfo).port);
  const plain = await page.evaluate((address) => bench.plain(address), bareAddress);
  const [sealed, sealing] = await watchMemory(profile, () => page.evaluate((who) => bench.seal(who), owner));
  const [uploaded, uploading] = await watchMemory(profile, () => page.evaluate((who) => bench.upload(who), owner));

  const seconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`;
  console.table({
    "one plain request": { time: seconds(plain) },
    sealed: { time: seconds(sealed), "memory above the start": `${sealing.toFixed(0)} MiB` },
    "uploaded and confirmed": { time: seconds(uploaded), "memory above the start": `${uploading.toFixed(0)} MiB` },
  });
  const speed = plain / (sealed + uploaded);
  const memory = Math.max(sealing, uploading);
  const isReached = speed >= goals.speed && memory < goals.memory;
  console.log(
    `${speed.toFixed(2)} of the plain speed, goal ${goals.speed}; ${memory.toFixed(0)} MiB, goal ${goals.memory}`,
  );
  console.log(isReached ? "reached" : "MISSED");
  if (!isReached) process.exitCode = 1;
} finally {
  await context.close();
  await service.close();
  bare.closeAllConnections();
  bare.close();
  line.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
}
