// Measures the start of the installed app on a slow phone. The chat list has to come from the device, whatever the
// network does.
import { type BrowserContext, chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { welcome } from "../service/samples/samples";
import { openFaultyNetwork } from "../tests/faulty-network";
import { openApp, TestService } from "../tests/service";
import { openUntilShown } from "./_shown";

const goalMs = 1000;
/**
 * An odd number, so that one start is exactly in the middle after sorting.
 */
const starts = 5;

/** Returns the time from the navigation to the first frame with conversations. */
async function startOnce(context: BrowserContext, address: string): Promise<number> {
  // The page is new for each start, but the context stays, and with it the service worker and the
  // data stored on the device.
  const page = await context.newPage();
  const devtools = await context.newCDPSession(page);
  // The slowdown belongs to this page's session, so it has to be set for every new page, and
  // before the navigation.
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  const time = await openUntilShown(page, address, ".chat-row");
  await page.close();
  return time;
}

async function measure(context: BrowserContext, address: string): Promise<number> {
  const times: number[] = [];
  for (let start = 0; start < starts; start += 1) times.push(await startOnce(context, address));
  // Sorts by number and takes index 5 >> 1 = 2: of 420, 380, 900, 400 and 410 ms that is 410, so
  // one slow start doesn't decide.
  return times.sort((a, b) => a - b)[starts >> 1] ?? Number.NaN;
}

const service = await TestService.open();
const network = await openFaultyNetwork(service);
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const owner = await service.signIn(context, "Анна");
  service.change((data) => welcome(data, owner));
  const page = await context.newPage();
  await openApp(page, network);
  // The starts without a network need a service worker that already controls the app and has its
  // data ready, so both are awaited before this page closes.
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached" });
  await page.close();

  const results: Record<string, number> = { "with a network": await measure(context, network.address) };
  network.delayMs = 2000;
  results["with a slow one"] = await measure(context, network.address);
  // Each case changes one thing only, so the delay goes back to zero before the browser is set
  // offline.
  network.delayMs = 0;
  await context.setOffline(true);
  results["without a network"] = await measure(context, network.address);
  await context.setOffline(false);
  // This case comes last because the service isn't started again. The browser is online here, so
  // only the service is gone.
  await service.kill();
  results["service stopped"] = await measure(context, network.address);
  console.table(
    Object.fromEntries(
      Object.entries(results).map(([name, ms]) => [
        name,
        { "chat list after": `${Math.round(ms)} ms`, goal: `${goalMs} ms ${ms <= goalMs ? "reached" : "MISSED"}` },
      ]),
    ),
  );
  // Written as a negation so that NaN, which is neither below nor above the goal, counts as
  // missed.
  if (Object.values(results).some((ms) => !(ms <= goalMs))) process.exitCode = 1;
} finally {
  await browser.close();
  await network.close();
  await service.close();
}
