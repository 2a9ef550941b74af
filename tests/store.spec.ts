/*
 * Tests the device store by itself, in pages that load nothing else. One test lets two windows
 * raise the same counter at once and looks for lost steps. The other kills a real browser process
 * in the middle of writing two records, starts it again on the same profile and compares what is
 * left. The page reports its progress to the test through an exposed function, and those reports
 * decide when the blow falls.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, expect, test } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import type { OfflineStore } from "../src/store/offline-store";
import { serveModule } from "./module-page";

/**
 * Both names exist only in the browser page: the store is put there by the served module, and
 * report by openBrowser.
 */
declare const store: OfflineStore;
declare function report(event: "writing" | "written", count: number): Promise<void>;

const pair = ["index", "job"] as const;

async function openBrowser(profile: string, address: string, onReport: typeof report) {
  const context = await chromium.launchPersistentContext(profile, { executablePath: chromiumPath() });
  // The function is exposed before the page is opened, so that it is there for the page's code.
  await context.exposeFunction("report", onReport);
  const page = await context.newPage();
  await page.goto(address);
  await page.waitForFunction(() => "store" in globalThis);
  // The process id is asked for while the browser still runs, since kill needs it to end the whole
  // browser and not just a tab.
  const session = await context.browser()?.newBrowserCDPSession();
  const processes = await session?.send("SystemInfo.getProcessInfo");
  const main = processes?.processInfo.find(({ type }) => type === "browser");
  return {
    page,
    close: () => context.close(),
    /** Like a phone that needs the memory. */
    async kill(): Promise<void> {
      if (!main) throw new Error("no browser process");
      const closed = context.waitForEvent("close");
      process.kill(main.id, "SIGKILL");
      await closed;
    },
  };
}

test("two busy windows change one record, and none of them has to give up", async ({ context }) => {
  const site = await serveModule("tests/store-page.ts");
  const windows = [await context.newPage(), await context.newPage()];
  for (const page of windows) {
    await page.goto(site.address);
    await page.waitForFunction(() => "store" in globalThis);
  }
  // Two windows with 200 steps each must reach 400. If one window overwrote a value that the other
  // had just raised, the total would be lower.
  const changeOften = async () => {
    for (let count = 0; count < 200; count += 1)
      await store.updateSnapshot("anna", "counter", (value) => Number(value ?? 0) + 1);
  };
  await Promise.all(windows.map((page) => page.evaluate(changeOften)));
  const total = await windows[0]?.evaluate(async () => (await store.loadSnapshot("anna", "counter"))?.value);
  expect(total).toBe(400);
  await site.close();
});

test("a browser killed during a paired write leaves both records old or both new", async () => {
  const site = await serveModule("tests/store-page.ts");
  const profile = await mkdtemp(join(tmpdir(), "quilba-profile-"));
  let written = 0;
  let strike = () => {};
  const onReport: typeof report = async (event, count) => {
    if (event === "written") written = count;
    // some writes go well before the blow
    else if (count % 4 === 0) strike();
  };
  let browser = await openBrowser(profile, site.address, onReport);
  try {
    for (let round = 0; round < 5; round += 1) {
      const blow = new Promise<void>((resolve) => {
        strike = resolve;
      });
      // Numbers go on from the last stored one. In the first round they start at 1, and the blow
      // is released when number 4 begins, with 1 to 3 already confirmed.
      await browser.page.evaluate(
        async ([paths, first]) => {
          // the second record is large: the blow falls while it is being written
          const text = "я".repeat(2_000_000);
          let next = first;
          // Each round starts in a new page, so the wrapped method is not wrapped again.
          const { put } = IDBObjectStore.prototype;
          IDBObjectStore.prototype.put = function (value, key) {
            if (String(key).includes("index")) void report("writing", next);
            return put.call(this, value, key);
          };
          const write = async (): Promise<void> => {
            next += 1;
            await store.updateSnapshotPair("anna", paths, () => [{ next }, { next, text }]);
            void report("written", next);
            return write();
          };
          // The chain of writes has no end, so it is not awaited; otherwise evaluate would not
          // return before the kill.
          void write();
        },
        [pair, written] as const,
      );
      await blow;
      await browser.kill();

      browser = await openBrowser(profile, site.address, onReport);
      // If nothing is stored, index becomes 0 and job stays undefined, so the comparison below
      // fails instead of passing by accident.
      const [index = 0, job] = await browser.page.evaluate(async (paths) => {
        const values = (await store.loadSnapshotPair("anna", paths)) as { next: number }[] | null;
        return (values ?? []).map(({ next }) => next);
      }, pair);
      expect(index).toBe(job);
      // what the store has confirmed is there
      expect(index).toBeGreaterThanOrEqual(written);
      // The store may hold one write more than was confirmed, because the kill can come before the
      // report. The next round has to count from what is really there.
      written = index;
    }
  } finally {
    await browser.close();
    await site.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
});
