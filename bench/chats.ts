// Measures the messenger on a phone with a processor four times slower: a long chat list and a long conversation.
// `npx tsx bench/chats.ts [seconds]`: how long the open conversation is watched while it polls.

import { type CDPSession, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { openService } from "../service/service";
import { TestService } from "../tests/service";
import { timeAlone } from "./_alone";
import { addConversations, addMessage } from "./_conversations";
import { median } from "./_median";
import { report, reportBeside, results } from "./_report";

/** The work that the page does right after reading a reply, including the layout that it causes. */
interface Answer {
  /**
   * Without `/api/` and the query, for example `inbox` or `thread`.
   */
  path: string;
  ms: number;
}

declare const answers: Answer[];

const seconds = Number(process.argv[2] ?? 60);
const conversations = 2000;
const messages = 20_000;
const pollsOfAKind = 15;
const pagesBack = 15;
const mebibyte = 1024 * 1024;

/**
 * Runs in the page before its own scripts, so it can't use anything from this module. It replaces
 * `fetch`, and each reply gets a `json` that records an answer; `costOf` reads them through the
 * global `answers`.
 */
function watchAnswers(): void {
  const ask = globalThis.fetch;
  const seen: Answer[] = [];
  Object.assign(globalThis, { answers: seen });

  globalThis.fetch = async (request, options) => {
    const response = await ask(request, options);
    const path = new URL(String(request), location.href).pathname.slice("/api/".length);
    const read = response.json.bind(response);
    response.json = async () => {
      // A 304 has no body to parse, so the failure becomes `undefined` and the reply is still
      // recorded.
      const data: unknown = await read().catch(() => undefined);
      const start = performance.now();
      // code that awaits the reply runs before the next task, so other work of the page isn't counted
      void Promise.resolve().then(async () => {
        // Each `await null` lets the page's waiting promise callbacks go one step further, and 200
        // turns leave room for long chains of them.
        for (let turn = 0; turn < 200; turn += 1) await null;
        // Reading a size forces the pending layout now, so that its time is included.
        document.body.getBoundingClientRect();
        seen.push({ path, ms: performance.now() - start });
      });
      return data;
    };
    // for a 304 the page reads nothing
    if (response.status === 304) response.json();
    return response;
  };
}

/** Does something, waits for its end, and returns the cost of the most expensive reply for this path. */
async function costOf(page: Page, path: string, cause: () => unknown, end?: () => Promise<unknown>): Promise<number> {
  // Replies that came before the cause don't count.
  const count = await page.evaluate(() => answers.length);
  // a reply without changes can cost less than the clock can measure
  const find = ([name, from]: readonly [string, number]) => {
    const costs = answers.slice(from).flatMap((answer) => (answer.path === name ? [answer.ms] : []));
    // For costs of 3 and 8 ms this gives `{ most: 8 }`. The object is truthy even for 0 ms, while
    // a bare 0 would keep `waitForFunction` waiting.
    return costs.length > 0 && { most: Math.max(...costs) };
  };
  await cause();
  await page.waitForFunction(find, [path, count] as const);
  await end?.();
  // Looks again, because more replies for the path can arrive while `end` waits.
  const found = await page.evaluate(find, [path, count] as const);
  return found ? found.most : Number.NaN;
}

const nothing = () => undefined;

async function memory(devtools: CDPSession): Promise<{ bytes: number; nodes: number }> {
  // Garbage would otherwise count as growth between two readings.
  await devtools.send("HeapProfiler.collectGarbage");
  const { metrics } = await devtools.send("Performance.getMetrics");
  const read = (name: string) => metrics.find((metric) => metric.name === name)?.value ?? Number.NaN;
  return { bytes: read("JSHeapUsedSize"), nodes: read("Nodes") };
}

const site = await TestService.open();
/**
 * A second service on the same data lets this process write messages while the page polls the
 * site.
 */
const service = openService({ data: site.data, port: 0, site: "", files: "" });
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    // without a service worker, nothing prepares 2000 conversations for offline use in the background
    serviceWorkers: "block",
  });
  const owner = await site.signIn(context, "Анна");
  const chats = addConversations(service, owner, conversations, messages);
  const page = await context.newPage();
  const devtools = await context.newCDPSession(page);
  await page.addInitScript(watchAnswers);
  await devtools.send("Performance.enable");
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.goto(`${site.address}/app`);
  await page.waitForSelector(".chat-row");
  // Lets one more reply pass after the first rows appear, so that loading doesn't fall into the
  // figures.
  await costOf(page, "inbox", nothing);

  const unchanged: number[] = [];
  const changed: number[] = [];
  const rowAlone: number[] = [];
  for (let poll = 0; poll < pollsOfAKind; poll += 1) {
    unchanged.push(await costOf(page, "inbox", nothing));
    // Takes another conversation in each turn, from the end: 1999, 1998, down to 1985. The first
    // one is left for the part below.
    const chat = chats[conversations - 1 - poll] ?? "";
    const news = page.locator(".chat-row", { hasText: `Новость ${poll}` });
    const write = () => addMessage(service, chat, owner, Date.now(), `Новость ${poll}`);
    changed.push(await costOf(page, "inbox", write, () => news.waitFor()));
    rowAlone.push(await timeAlone(news, 1000));
  }
  report(`${conversations} conversations, unchanged poll`, median(unchanged), "ms", 4);
  reportBeside(`${conversations} conversations, one change`, changed, rowAlone);

  const [long = ""] = chats;
  // Clicks a temporary button with `data-chat`, so the conversation needs no row on the screen.
  // `click` runs the handlers before it returns, so the button can be removed right after it.
  const press = () =>
    page.evaluate((id) => {
      const button = document.createElement("button");
      button.dataset.chat = id;
      document.body.append(button);
      button.click();
      button.remove();
    }, long);
  const open = () => costOf(page, "thread", press, () => page.waitForSelector("#messages [data-message-id]"));
  const goBack = () => page.evaluate(() => document.querySelector<HTMLElement>("#chatBack")?.click());
  await open();
  const paged: number[] = [];
  const pageAlone: number[] = [];
  const rows = page.locator("#messages [data-message-id]");
  for (let step = 0; step < pagesBack; step += 1) {
    await page.waitForSelector("#loadOlder:enabled");
    const shown = await rows.first().getAttribute("data-message-id");
    // The step ends when the row that was first has left the list, so this expects older messages
    // to replace the shown ones, not to join them.
    const end = () => page.waitForSelector(`#messages:not(:has([data-message-id="${shown}"]))`);
    paged.push(await costOf(page, "thread", () => page.click("#loadOlder"), end));
    pageAlone.push(await timeAlone(rows, 500));
  }
  await page.waitForTimeout(400); // the scroll position is stored after scrolling has ended
  const firstInView = () =>
    page.evaluate(() => {
      const list = document.querySelector("#messages");
      const top = list?.getBoundingClientRect().top ?? 0;
      const rows = [...(list?.querySelectorAll<HTMLElement>("[data-message-id]") ?? [])];
      // Finds the first row that ends below the top edge, even if it is partly hidden: with the
      // edge at 60 and rows ending at 40 and 75, it is the second.
      return rows.find((row) => row.getBoundingClientRect().bottom > top)?.dataset.messageId;
    });
  const place = await firstInView();
  await goBack();
  await page.waitForSelector(".messenger:not(.open)");
  report(`${messages} messages, opened at the reading place`, await open(), "ms", 150);
  if ((await firstInView()) !== place) throw new Error("the conversation did not open where it was left");
  reportBeside(`the same, one page back (of ${pagesBack})`, paged, pageAlone);

  // Waits for a poll of the open conversation first, so that the opening isn't counted as growth.
  await costOf(page, "thread", nothing);
  const before = await memory(devtools);
  await page.waitForTimeout(seconds * 1000);
  const after = await memory(devtools);
  report(`memory after ${seconds} s of polls`, (after.bytes - before.bytes) / mebibyte, "MiB more", 0.5);
  report(`nodes after ${seconds} s of polls`, after.nodes - before.nodes, "more", 50);
  console.table(results);
} finally {
  await browser.close();
  service.db.close();
  await site.close();
}
