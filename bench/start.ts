// Measures the first start of the app page on a slow line and a slow phone, and the first conversation that is opened
// there, compared with the least time that their bytes and round trips need.
import { readFileSync } from "node:fs";
import { type BrowserContext, type CDPSession, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { TestService } from "../tests/service";
import { addConversations } from "./_conversations";
import { openUntilShown } from "./_shown";

const line = { offline: false, latency: 150, downloadThroughput: 1_600_000 / 8, uploadThroughput: 750_000 / 8 };
/** On this one, whoever presses waits for everything that was requested before. */
const weakLine = { offline: false, latency: 400, downloadThroughput: 400_000 / 8, uploadThroughput: 400_000 / 8 };
const goals = { scripts: 12, scriptBytes: 60 * 1024, ratio: 1.5, pressRatio: 2.3 };

interface Loaded {
  url: string;
  type: string;
  bytes: number;
}

async function openSlowLine(
  context: BrowserContext,
  conditions = line,
): Promise<{ page: Page; devtools: CDPSession; loaded: Loaded[] }> {
  const page = await context.newPage();
  const devtools = await context.newCDPSession(page);
  const requests = new Map<string, Loaded>();
  const loaded: Loaded[] = [];
  devtools.on("Network.responseReceived", ({ requestId, response, type }) => {
    requests.set(requestId, { url: response.url, type, bytes: 0 });
  });
  devtools.on("Network.loadingFinished", ({ requestId, encodedDataLength }) => {
    const request = requests.get(requestId);
    if (request?.url.startsWith("http")) loaded.push({ ...request, bytes: encodedDataLength });
  });
  await devtools.send("Network.enable");
  await devtools.send("Network.emulateNetworkConditions", conditions);
  return { page, devtools, loaded };
}

/** Runs in the page: loads one wave of files after the other, without running any code. Returns the ms. */
async function loadWaves(waves: string[][]): Promise<number> {
  const started = performance.now();
  for (const wave of waves)
    await Promise.all(wave.map(async (url) => (await fetch(url, { cache: "no-store" })).arrayBuffer()));
  return performance.now() - started;
}

/** Runs in the page: presses on the first conversation as soon as the list is shown. */
function pressAtOnce(): void {
  let pressed: number | undefined;
  const observer = new MutationObserver(() => {
    const row = document.querySelector<HTMLElement>("[data-quilba-first-screen-ms] .inbox [data-chat]");
    if (pressed === undefined && row) {
      pressed = performance.now();
      row.click();
    }
    if (pressed === undefined || !document.querySelector("#messages article")) return;
    observer.disconnect();
    const from = pressed;
    requestAnimationFrame(() => console.info("opened", performance.now() - from));
  });
  observer.observe(document, { childList: true, subtree: true, attributes: true });
}

/** The ms from the press to the first message, and those that the line needs for the same files and messages. */
async function openFirstConversation(): Promise<{ opened: number; least: number }> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const owner = await service.signIn(context, "Вера");
  service.change((open) => addConversations(open, owner, 12, 60));
  const { page } = await openSlowLine(context, weakLine);
  await page.addInitScript("globalThis.__name = (work) => work");
  await page.addInitScript(pressAtOnce);
  const told = page.waitForEvent("console", (message) => message.text().startsWith("opened "));
  await page.goto(`${service.address}/app`, { waitUntil: "commit" });
  const opened = Number((await told).text().slice("opened ".length));
  const urls = await page.evaluate(() => performance.getEntriesByType("resource").map(({ name }) => name));
  await context.close();

  const code = readFileSync("dist/site/thread-parts.js", "utf8");
  const atStart = readFileSync("dist/site/index.html", "utf8");
  const imported = [...code.matchAll(/(?:from|import)"\.(\/[^"]+)"/g)].map(([, path]) => path ?? "");
  const files = new Set(["/thread-parts.js", ...imported.filter((path) => !atStart.includes(path))]);
  const messages = urls.filter((url) => url.includes("/api/thread?")).slice(0, 1);
  const bare = await openSlowLine(await browser.newContext(), weakLine);
  await service.signIn(bare.page.context(), "Вера");
  await bare.page.goto(`${service.address}/healthz`);
  return { opened, least: await bare.page.evaluate(loadWaves, [[...files], messages]) };
}

const service = await TestService.open();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  await service.signIn(context, "Анна");
  const { page, devtools, loaded } = await openSlowLine(context);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const firstScreen = await openUntilShown(page, service.address, "[data-quilba-first-screen-ms]");
  // The list doesn't need what is loaded after it, though the smallest of those files may arrive before its first
  // frame.
  const late = await page.evaluate(() => {
    const files = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
    const answered = files.find(({ name }) => name.endsWith("/api/inbox"))?.responseEnd ?? Number.POSITIVE_INFINITY;
    return files.filter(({ startTime }) => startTime > answered).map(({ name }) => name);
  });
  const needed = loaded.filter(({ url }) => !late.includes(url));
  const scripts = needed.filter(({ type }) => type === "Script");
  const sum = (files: Loaded[]) => files.reduce((total, { bytes }) => total + bytes, 0);

  // Loads the document, then all its files at once, then the account, then the list, without running any code.
  const bare = await openSlowLine(await browser.newContext());
  await service.signIn(bare.page.context(), "Анна");
  await bare.page.goto(`${service.address}/healthz`);
  const paths = needed.map(({ url }) => new URL(url).pathname);
  const isData = (path: string) => path.startsWith("/api/");
  const files = paths.filter((path) => !isData(path) && path !== "/app");
  const lists = paths.filter((path) => isData(path) && path !== "/api/me");
  const least = await bare.page.evaluate(loadWaves, [["/app"], files, ["/api/me"], lists]);
  const first = await openFirstConversation();

  const ratio = firstScreen / least;
  const pressRatio = first.opened / first.least;
  const verdict = (isReached: boolean) => (isReached ? "reached" : "MISSED");
  const kib = (bytes: number) => `${(bytes / 1024).toFixed(1)} KiB`;
  const reached = [scripts.length <= goals.scripts, sum(scripts) <= goals.scriptBytes, ratio <= goals.ratio];
  reached.push(pressRatio <= goals.pressRatio);
  console.table({
    requests: { measured: needed.length },
    "compressed bytes": { measured: kib(sum(needed)) },
    "script requests": { measured: scripts.length, goal: `${goals.scripts} ${verdict(reached[0] ?? false)}` },
    "script bytes": { measured: kib(sum(scripts)), goal: `${kib(goals.scriptBytes)} ${verdict(reached[1] ?? false)}` },
    "first screen": { measured: `${Math.round(firstScreen)} ms` },
    "least time of the line": { measured: `${Math.round(least)} ms` },
    ratio: { measured: ratio.toFixed(2), goal: `${goals.ratio} ${verdict(reached[2] ?? false)}` },
    "first conversation, weak line": { measured: `${Math.round(first.opened)} ms` },
    "least time of that line": { measured: `${Math.round(first.least)} ms` },
    "its ratio": { measured: pressRatio.toFixed(2), goal: `${goals.pressRatio} ${verdict(reached[3] ?? false)}` },
  });
  if (reached.includes(false)) process.exitCode = 1;
} finally {
  await browser.close();
  await service.close();
}
