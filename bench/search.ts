// Measures the search in a list of 2000 conversations on a slow phone, and without a network in a conversation of
// 20,000 messages.

import { type BrowserContext, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { openService } from "../service/service";
import { prepare } from "../tests/preparation";
import { TestService } from "../tests/service";
import { addConversations, addMessage } from "./_conversations";
import { median } from "./_median";
import { report, results } from "./_report";

const conversations = 2000;
const messages = 20_000;
const rounds = 7;
/** The results become fewer, and at the end there are many again. */
const texts = ["с", "со", "собеседник 19", "собеседник 199", "199", "собеседник"];
const lostWord = "Скворечник";

/** Waits for the frame in which `isShown` is true, and returns the ms since the last key press. */
declare function shownAfterKey(isShown: string): Promise<number>;

function watchKeys(): void {
  let pressed = 0;
  addEventListener(
    "input",
    ({ timeStamp }) => {
      pressed = timeStamp;
    },
    true,
  );
  const shownAfterKey = (isShown: string) =>
    new Promise<number>((resolve) => {
      const test = new Function(`return ${isShown}`) as () => boolean;
      const look = () => {
        if (!test()) return;
        observer.disconnect();
        // the next task runs after this frame was drawn
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => resolve(performance.now() - pressed);
          port2.postMessage(null);
        });
      };
      const observer = new MutationObserver(look);
      observer.observe(document, { childList: true, subtree: true, characterData: true, attributes: true });
    });
  Object.assign(globalThis, { shownAfterKey });
}

/** Puts a text into the field with a single event, like a keyboard that completes words. */
async function timeOf(page: Page, field: string, text: string, isShown: string): Promise<number> {
  const shown = page.evaluate((test) => shownAfterKey(test), isShown);
  await page.locator(field).evaluate((input: HTMLInputElement, value) => {
    input.value = value;
    input.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }, text);
  return shown;
}

async function openList(context: BrowserContext, address: string): Promise<Page> {
  const page = await context.newPage();
  // the compiler calls this function to name functions, and the page doesn't have it
  await page.addInitScript("globalThis.__name = (work) => work");
  await page.addInitScript(watchKeys);
  await page.goto(`${address}/app`);
  await page.waitForSelector(".chat-row");
  return page;
}

/** Measures when the matching conversations are in the list. They come before anything else is searched. */
async function measureList(site: TestService, context: BrowserContext): Promise<void> {
  const page = await openList(context, site.address);
  const devtools = await context.newCDPSession(page);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.click("#demoFindPerson");
  const times = new Map<string, number[]>(texts.map((text) => [text, []]));
  for (let round = 0; round < rounds; round += 1)
    for (const text of texts) {
      const first = `document.querySelector(".chat-row strong")?.textContent.toLowerCase()`;
      const isShown = `document.querySelector("#demoInboxSearchResults > .count") && ${first}.includes(${JSON.stringify(text)})`;
      // removes the results of the last search
      await timeOf(page, "#chatSearch", "нет такого", `!document.querySelector(".chat-row")`);
      times.get(text)?.push(await timeOf(page, "#chatSearch", text, isShown));
    }
  const worst = Math.max(...[...times.values()].map(median));
  report(`${conversations} conversations, after the last key`, worst, "ms", 100);
  await page.close();
}

/** Measures the time from the last key press to the message, including the pause that waits for further keys. */
async function measureHistory(site: TestService, context: BrowserContext): Promise<void> {
  const page = await openList(context, site.address);
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");
  await prepare(page);
  await context.setOffline(true);
  const isFound = `document.querySelector("#demoInboxSearchResults > .chat-hit, #demoInboxSearchResults > button")`;
  await page.click("#demoFindPerson");
  report(
    `${messages} messages offline, from the list`,
    await timeOf(page, "#chatSearch", lostWord, isFound),
    "ms",
    1000,
  );

  await page.locator("#demoInboxSearchResults > button").click();
  await page.waitForSelector("#messages [data-message-id]");
  const inside: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    await timeOf(page, "#threadSearch", "", `document.querySelectorAll("#messages [data-message-id]").length > 1`);
    const isAlone = `document.querySelectorAll("#messages [data-message-id]").length === 1`;
    inside.push(await timeOf(page, "#threadSearch", lostWord, isAlone));
  }
  report("the same, from inside", median(inside), "ms", 1000);
}

const browser = await chromium.launch({ executablePath: chromiumPath() });
const view = { viewport: { width: 390, height: 844 } };

/** Starts a service with this many conversations, the first of them long. */
async function withSite(
  count: number,
  length: number,
  options: { serviceWorkers?: "block" },
  measure: (site: TestService, context: BrowserContext) => Promise<void>,
): Promise<void> {
  const site = await TestService.open();
  const context = await browser.newContext({ ...view, ...options });
  try {
    const owner = await site.signIn(context, "Анна");
    const service = openService({ data: site.data, port: 0, site: "", files: "" });
    const [long = ""] = addConversations(service, owner, count, length);
    addMessage(service, long, owner, Date.now() - length * 1000 - 1000, lostWord);
    service.db.close();
    await measure(site, context);
  } finally {
    await context.close();
    await site.close();
  }
}

try {
  // without a service worker, nothing prepares 2000 conversations for offline use in the background
  await withSite(conversations, 1, { serviceWorkers: "block" }, measureList);
  await withSite(3, messages, {}, measureHistory);
  console.table(results);
} finally {
  await browser.close();
}
