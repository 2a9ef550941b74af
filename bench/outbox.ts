// Measures the queue: 500 waiting texts, compared with 500 plain requests one after another to the same service.
import { fileURLToPath } from "node:url";
import { chromium } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { bundleModule } from "../tests/module-page";
import { TestService } from "../tests/service";
import type { Job, Measurement } from "./_outbox-page";

/**
 * Exists only inside the page, where the bundled module puts it; this line just gives types to the
 * callback below, which runs in the browser.
 */
declare const measure: (job: Job, rounds: number) => Promise<Measurement[]>;

const goal = 1.5;
const rounds = 5;

const code = await bundleModule(fileURLToPath(new URL("_outbox-page.ts", import.meta.url)));
const service = await TestService.open();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext();
  const peer = await service.signIn(context, "Борис");
  const owner = await service.signIn(context, "Анна");
  const page = await context.newPage();
  // The relative fetch below needs a page of the service's own origin; a blank page has no address
  // to resolve it against.
  await page.goto(`${service.address}/healthz`);
  await page.addScriptTag({ content: code, type: "module" });
  // An inline module runs later than its tag is added, so calling measure at once could find no
  // such global.
  await page.waitForFunction(() => "measure" in globalThis);
  const target = await page.evaluate(async (one) => {
    const response = await fetch("/api/chats", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ peer: one, context: "", listing: null }),
    });
    return ((await response.json()) as { id: string }).id;
  }, peer);

  const job: Job = { owner, target, count: 500 };
  const results = await page.evaluate(([one, times]) => measure(one, times), [job, rounds] as const);
  // A ratio below 1 means that the queue was faster. The comparator is needed because a plain sort
  // compares numbers as text, with 10 before 9.
  const ratios = results.map(({ plain, queue }) => queue / plain).sort((a, b) => a - b);
  const median = ratios[Math.floor(rounds / 2)] ?? Number.NaN;
  console.table(
    results.map(({ plain, queue }) => ({ "plain, ms": Math.round(plain), "queue, ms": Math.round(queue) })),
  );
  console.log(
    `The queue takes ${median.toFixed(2)} times as long; goal ${goal}: ${median <= goal ? "reached" : "MISSED"}`,
  );
  // Written as a negation so that NaN, the median of no results, fails too; `median > goal` would
  // let it pass.
  if (!(median <= goal)) process.exitCode = 1;
} finally {
  await browser.close();
  await service.close();
}
