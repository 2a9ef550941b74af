// Measures the device store, compared with the bare platform (WebCrypto and IndexedDB) doing the same work in the
// same run.
import { fileURLToPath } from "node:url";
import { chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { serveModule } from "../tests/module-page";
import type { Job, Measurement } from "./_store-page";

/**
 * Exists only inside the browser page, where the served module sets it on `globalThis`; Node must
 * call it through `page.evaluate`.
 */
declare const bench: (job: Job) => Promise<Measurement>;

const mebibyte = 1024 * 1024;
/**
 * `goal` is the lowest accepted ratio of platform time to store time: 0.8 lets the store take 1.25
 * times as long, 0.5 twice as long.
 */
const jobs = [
  { name: "blobs of 4 MiB", goal: 0.8, job: { count: 8, bytes: 4 * mebibyte, rounds: 8 } },
  { name: "10,000 small records", goal: 0.5, job: { count: 2500, bytes: 200, rounds: 4 } },
];

const site = await serveModule(fileURLToPath(new URL("_store-page.ts", import.meta.url)));
const browser = await chromium.launch({ executablePath: chromiumPath() });
const rows: Record<string, Record<string, string>> = {};
try {
  for (const { name, goal, job } of jobs) {
    const page = await browser.newPage();
    await page.goto(site.address);
    await page.waitForFunction(() => "bench" in globalThis);
    // The function runs in the page and can't see variables of this script, so the job travels as
    // an argument.
    const result = await page.evaluate((one) => bench(one), job);
    await page.close();
    const total = job.count * job.rounds;
    for (const step of ["save", "open"] as const) {
      const { raw, store } = result[step];
      // The ratio says something only if both sides ran equally many transactions and ciphers.
      if (raw.transactions !== store.transactions || raw.ciphers !== store.ciphers)
        throw new Error(`not the same work: ${JSON.stringify(result[step])}`);
      // With 40 ms for the platform and 50 ms for the store this is 0.8, which just reaches the
      // first goal.
      const speed = raw.ms / store.ms;
      rows[`${name}: ${step}`] = {
        "platform, ms each": (raw.ms / total).toFixed(2),
        "store, ms each": (store.ms / total).toFixed(2),
        "speed of the platform": speed.toFixed(2),
        goal: `${goal} ${speed >= goal ? "reached" : "MISSED"}`,
      };
      // Setting the code instead of exiting lets the remaining jobs run and the table appear.
      if (speed < goal) process.exitCode = 1;
    }
  }
  console.table(rows);
} finally {
  await browser.close();
  await site.close();
}
