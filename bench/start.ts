// Measures the first start of the app page on a slow line and a slow phone, compared with the least time that its
// bytes and round trips need.
import { type BrowserContext, type CDPSession, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { TestService } from "../tests/service";
import { openUntilShown } from "./_shown";

const line = { offline: false, latency: 150, downloadThroughput: 1_600_000 / 8, uploadThroughput: 750_000 / 8 };
const goals = { scripts: 12, scriptBytes: 60 * 1024, ratio: 1.5 };

interface Loaded {
  url: string;
  type: string;
  bytes: number;
}

async function openSlowLine(context: BrowserContext): Promise<{ page: Page; devtools: CDPSession; loaded: Loaded[] }> {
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
  await devtools.send("Network.emulateNetworkConditions", line);
  return { page, devtools, loaded };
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
  const least = await bare.page.evaluate(
    async (waves) => {
      const started = performance.now();
      for (const wave of waves)
        await Promise.all(wave.map(async (url) => (await fetch(url, { cache: "no-store" })).arrayBuffer()));
      return performance.now() - started;
    },
    [["/app"], files, ["/api/me"], lists],
  );

  const ratio = firstScreen / least;
  const verdict = (isReached: boolean) => (isReached ? "reached" : "MISSED");
  const kib = (bytes: number) => `${(bytes / 1024).toFixed(1)} KiB`;
  const reached = [scripts.length <= goals.scripts, sum(scripts) <= goals.scriptBytes, ratio <= goals.ratio];
  console.table({
    requests: { measured: needed.length },
    "compressed bytes": { measured: kib(sum(needed)) },
    "script requests": { measured: scripts.length, goal: `${goals.scripts} ${verdict(reached[0] ?? false)}` },
    "script bytes": { measured: kib(sum(scripts)), goal: `${kib(goals.scriptBytes)} ${verdict(reached[1] ?? false)}` },
    "first screen": { measured: `${Math.round(firstScreen)} ms` },
    "least time of the line": { measured: `${Math.round(least)} ms` },
    ratio: { measured: ratio.toFixed(2), goal: `${goals.ratio} ${verdict(reached[2] ?? false)}` },
  });
  if (reached.includes(false)) process.exitCode = 1;
} finally {
  await browser.close();
  await service.close();
}
