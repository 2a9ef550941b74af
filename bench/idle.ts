// What the open app costs while nothing happens: on the chat list, and with a conversation open.
// `npx tsx bench/idle.ts [seconds]`: how long each of them is watched.
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { type AddressInfo, connect, createServer } from "node:net";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { type BrowserContext, chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import type { Service } from "../service/service";
import { openApp, TestService } from "../tests/service";
import { addConversations, addMessage } from "./_conversations";

const seconds = Number(process.argv[2] ?? 60);
const sizes = [200, 2000];
/** KB a minute. What is written counts beside an empty page. */
const goals = { list: 30, conversation: 45, written: 100 };
/** After the start the browser still tidies up what it has written. */
const restMs = 20_000;

interface Cost {
  network: number;
  written: number;
  cpu: number;
}

const readText = (path: string): string => {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return ""; // the process has ended
  }
};

/** What the browser of this profile has written and computed since its start, in all of its processes. */
function readProcesses(profile: string): Pick<Cost, "written" | "cpu"> {
  const ids = readdirSync("/proc").filter((name) => /^\d+$/.test(name));
  const stats = new Map(ids.map((id) => [id, readText(`/proc/${id}/stat`).split(") ").at(-1)?.split(" ") ?? []]));
  const isRoot = (id: string) => {
    const command = readText(`/proc/${id}/cmdline`);
    return command.includes(`--user-data-dir=${profile}\0`) && !command.includes("--type=");
  };
  const own = new Set(ids.filter(isRoot));
  // a child may have a smaller number than its parent
  for (let size = 0; size < own.size; ) {
    size = own.size;
    for (const [id, [, parent]] of stats) if (parent && own.has(parent)) own.add(id);
  }
  let [written, ticks] = [0, 0];
  for (const id of own) {
    written += Number(/^write_bytes: (\d+)/m.exec(readText(`/proc/${id}/io`))?.[1] ?? 0);
    ticks += Number(stats.get(id)?.[11] ?? 0) + Number(stats.get(id)?.[12] ?? 0);
  }
  return { written, cpu: ticks / 100 };
}

/** A way to the service that counts every byte, in both directions. */
async function openCounter(port: number) {
  const counter = { bytes: 0, address: "", close: () => server.close() };
  const server = createServer((browser) => {
    const service = connect(port, "127.0.0.1");
    for (const [from, to] of [
      [browser, service],
      [service, browser],
    ] as const) {
      from.on("data", (chunk) => {
        counter.bytes += chunk.length;
      });
      from.on("error", () => to.destroy());
      from.pipe(to);
    }
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  counter.address = `http://app.localhost:${(server.address() as AddressInfo).port}`;
  return counter;
}

/** The dearest conversation: a group whose access ends one day. */
function addGroup(service: Service, owner: string): string {
  const group = randomUUID();
  const now = Date.now();
  service.run(
    "insert into chats (id, scope, owner, title, format, created) values (?, 'group', ?, 'Лыжи', 'Чат', ?)",
    ...[group, owner, now],
  );
  service.run(
    "insert into members (chat, account, read_at, expires) values (?, ?, ?, ?)",
    ...[group, owner, now, now + 86_400_000],
  );
  for (let place = 0; place < 100; place += 1) addMessage(service, group, owner, now - 100 + place, `Запись ${place}`);
  return group;
}

/** A browser as people have it: what it keeps lies on the disk. */
async function withBrowser<Result>(work: (context: BrowserContext, profile: string) => Promise<Result>) {
  const profile = await mkdtemp(join(process.cwd(), "dist/idle-"));
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: chromiumPath(),
    viewport: { width: 390, height: 844 },
  });
  try {
    return await work(context, profile);
  } finally {
    await context.close();
    await rm(profile, { recursive: true, force: true });
  }
}

/** Watches for a while, and gives the cost of a minute. */
async function watch(profile: string, counter = { bytes: 0 }): Promise<Cost> {
  await setTimeout(restMs);
  const [before, bytes] = [readProcesses(profile), counter.bytes];
  await setTimeout(seconds * 1000);
  const after = readProcesses(profile);
  const perMinute = 60 / seconds;
  return {
    network: (counter.bytes - bytes) * perMinute,
    written: (after.written - before.written) * perMinute,
    cpu: (after.cpu - before.cpu) * perMinute,
  };
}

const measureEmpty = () => withBrowser((_, profile) => watch(profile));

async function measureApp(count: number): Promise<{ list: Cost; conversation: Cost }> {
  const site = await TestService.open();
  const counter = await openCounter(site.port);
  try {
    return await withBrowser(async (context, profile) => {
      const owner = await site.signIn(context, "Анна");
      const group = site.change((service) => {
        addConversations(service, owner, count - 1, 100);
        return addGroup(service, owner);
      });
      const [page = await context.newPage()] = context.pages();
      await openApp(page, counter);
      // the data for offline use come once
      const isPrepared = page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached", timeout: 0 });
      await isPrepared;
      const list = await watch(profile, counter);
      await page.click(`[data-chat="${group}"]`);
      await page.waitForSelector("#messages [data-message-id]");
      return { list, conversation: await watch(profile, counter) };
    });
  } finally {
    counter.close();
    await site.close();
  }
}

const [empty, ...apps] = await Promise.all([measureEmpty(), ...sizes.map(measureApp)]);
const kilobytes = (bytes: number) => Number((bytes / 1000).toFixed(1));
const results: Record<string, Record<string, string | number>> = {};

function report(name: string, { network, written, cpu }: Cost, mostNetwork: number): void {
  const more = written - empty.written;
  const isReached = kilobytes(network) < mostNetwork && kilobytes(more) <= goals.written;
  results[name] = {
    "network, KB": kilobytes(network),
    "written, KB": kilobytes(written),
    "more than the empty page, KB": kilobytes(more),
    "CPU, s": Number(cpu.toFixed(2)),
    goal: `${mostNetwork} KB, ${goals.written} KB more: ${isReached ? "reached" : "MISSED"}`,
  };
  if (!isReached) process.exitCode = 1;
}

results["empty page"] = { "written, KB": kilobytes(empty.written), "CPU, s": Number(empty.cpu.toFixed(2)) };
for (const [index, { list, conversation }] of apps.entries()) {
  report(`${sizes[index]} conversations`, list, goals.list);
  report(`${sizes[index]} conversations, one open`, conversation, goals.conversation);
}
console.log("A minute in which nothing happens:");
console.table(results);
