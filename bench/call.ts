// Measures the time from a press on "Ответить" to the first sound on the other side, compared with a plain
// connection over the same relay.

import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { type Browser, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { startRelays } from "../scripts/relays.mjs";
import type { CallConfig } from "../src/model/call-records";
import { press, screen, speakTone, startCall, tones } from "../tests/callers";
import { bundleModule } from "../tests/module-page";
import { openApp, TestService } from "../tests/service";
import type * as CallPage from "./_call-page";
import { median } from "./_median";

declare const callPage: typeof CallPage;

const rounds = Number(process.argv[2] ?? 15);
const goalMs = 500;

/** Boris accepts the call; returns when Anna hears him. */
async function measureCall(anna: Page, boris: Page): Promise<number> {
  await startCall(anna);
  const answer = screen(boris).getByRole("button", { name: "Ответить на входящий звонок" });
  await answer.waitFor();
  // otherwise the answer would always come at the same moment between two polls
  await setTimeout(Math.random() * 500);
  const heard = anna.evaluate(() =>
    callPage.hear(() => document.querySelector<HTMLVideoElement>("[data-remote]")?.srcObject),
  );
  const pressed = await answer.evaluate((button) => callPage.press(button as HTMLElement));
  const needed = (await heard) - pressed;
  await press(anna, "Завершить");
  for (const page of [anna, boris]) await screen(page).waitFor({ state: "hidden" });
  return needed;
}

const code = await bundleModule(fileURLToPath(new URL("_call-page.ts", import.meta.url)));

/** Opens a page with a steady tone as its microphone, because the browser's own one beeps only twice a second. */
async function openPage(browser: Browser, hz: number): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  // the compiler calls `__name` to name functions, and the page doesn't have it
  const tone = `const __name = (work) => work; (${speakTone})(${hz});`;
  await context.addInitScript({ content: `(() => { ${tone} ${code.replace(/^export .*$/m, "")} })()` });
  return context.newPage();
}

const { relays, settings } = await startRelays();
const service = await TestService.open(undefined, settings as Record<string, string>);
const browser = await chromium.launch({
  executablePath: chromiumPath(),
  args: [
    "--use-fake-device-for-media-stream",
    "--use-fake-ui-for-media-stream",
    "--autoplay-policy=no-user-gesture-required",
  ],
});
try {
  if (relays.length === 0) throw new Error("coturn is not installed");
  const bare = await openPage(browser, tones.boris);
  const boris = await openPage(browser, tones.boris);
  const anna = await openPage(browser, tones.anna);
  await service.signIn(boris.context(), "Борис");
  await service.signIn(anna.context(), "Анна");
  await bare.goto(`${service.address}/healthz`);
  await openApp(boris, service);
  await openApp(anna, service, "#people");
  await anna.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
  const config = await anna.evaluate(async () => (await (await fetch("/api/calls/config")).json()) as CallConfig);
  const configuration: RTCConfiguration = { iceServers: config.iceServers.slice(0, 1), iceTransportPolicy: "relay" };

  const results: { bare: number; call: number }[] = [];
  for (let round = 0; round < rounds; round += 1)
    results.push({
      bare: await bare.evaluate((one) => callPage.connect(one), configuration),
      call: await measureCall(anna, boris),
    });
  console.table(results.map((r) => ({ "bare, ms": Math.round(r.bare), "call, ms": Math.round(r.call) })));
  const more = median(results.map((r) => r.call)) - median(results.map((r) => r.bare));
  console.log(`The call takes ${Math.round(more)} ms more; goal ${goalMs}: ${more <= goalMs ? "reached" : "MISSED"}`);
  if (!(more <= goalMs)) process.exitCode = 1;
} finally {
  await browser.close();
  await service.close();
  for (const { child } of relays) child.kill("SIGKILL");
}
