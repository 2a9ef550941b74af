// Measures the notebook on a phone with a processor four times slower: a topic of 5,000 notes, searched at every key
// press.

import { chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import type { Service } from "../service/service";
import { openApp, TestService } from "../tests/service";
import { median } from "./_median";

const notes = 5000;
const rounds = 9;
const goalMs = 60;
const sentence = "Собираемся в субботу у старого причала: чай, пироги и две лодки на всех. ";
/** The results become fewer down to a single one, and at the end there are many again. */
const texts = ["з", "запись 4", "запись 49", "запись 4999", "запись", ""];

function addNotes(service: Service, owner: string): void {
  service.atomic(() => {
    service.run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner);
    const add = service.db.prepare(
      "insert into notes (id, owner, notebook, body, due_at, source, created, updated) values (?, ?, 'home', ?, ?, 'Блокнот', 1, ?)",
    );
    for (let n = 0; n < notes; n += 1)
      add.run(`n${n}`, owner, `${sentence.repeat(n % 12)}Запись ${n}`, n % 3 ? null : 1e12 + n, notes - n);
  });
}

/**
 * Puts a text into the field in one step, like a keyboard that completes words. Returns the ms until the frame with
 * the results is drawn.
 */
const search = (page: Page, text: string): Promise<number> =>
  page.locator(".notebook [type=search]").evaluate(async (field: HTMLInputElement, value) => {
    const pressed = performance.now();
    field.value = value;
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
    await new Promise(requestAnimationFrame);
    // the next task runs after this frame was drawn
    await new Promise<void>((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => resolve();
      port2.postMessage(null);
    });
    const ms = performance.now() - pressed;
    const cards = [...document.querySelectorAll("[data-note] .message-text")];
    if (cards.length === 0 || !cards.every((card) => card.textContent?.toLowerCase().includes(value)))
      throw new Error(`"${value}" shows something else`);
    return ms;
  }, text);

const site = await TestService.open();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, serviceWorkers: "block" });
  const owner = await site.signIn(context, "Анна");
  site.change((service) => addNotes(service, owner));
  const page = await context.newPage();
  // the compiler calls this function to name functions, and the page doesn't have it
  await page.addInitScript("globalThis.__name = (work) => work");
  await openApp(page, site, "#notebook");
  await page.waitForSelector("[data-note]");
  await page.waitForLoadState("networkidle");
  const devtools = await context.newCDPSession(page);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.locator(".notebook [type=search]").focus();
  const times = texts.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1)
    for (const [place, text] of texts.entries()) times[place]?.push(await search(page, text));
  const ms = Math.max(...times.map(median));
  const isReached = ms <= goalMs;
  if (!isReached) process.exitCode = 1;
  const goal = `${goalMs} ms ${isReached ? "reached" : "MISSED"}`;
  console.table({ [`${notes} notes, after a key in the search`]: { measured: `${ms.toFixed(0)} ms`, goal } });
} finally {
  await browser.close();
  await site.close();
}
