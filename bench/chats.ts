// What the messenger costs a phone with a processor four times slower: a long chat list and a long conversation.
// `npx tsx bench/chats.ts [seconds]`: how long the open conversation is watched while it polls.
import { randomUUID } from "node:crypto";
import { type CDPSession, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { openService, type Service } from "../service/service";
import { TestService } from "../tests/service";

/** From a reply of the server to its result: the scripts, and with them the layout. */
interface Answer {
  path: string;
  script: number;
  drawn: number;
}

declare const answers: Answer[];

const seconds = Number(process.argv[2] ?? 60);
const conversations = 2000;
const messages = 20_000;
const pollsOfAKind = 7;
const mebibyte = 1024 * 1024;

function addMessage(service: Service, chat: string, sender: string, created: number, body: string): void {
  const sql = "insert into messages (id, chat, sender, body, created) values (?, ?, ?, ?, ?)";
  service.run(sql, randomUUID(), chat, sender, body, created);
}

/** Conversations with a last message each; the first one is long. */
function seed(service: Service, owner: string): string[] {
  const start = Date.now() - messages * 1000;
  return service.atomic(() =>
    Array.from({ length: conversations }, (_, index) => {
      const [chat, peer] = [randomUUID(), randomUUID()];
      const profile = JSON.stringify({ name: `Собеседник ${index}`, city: "Казань" });
      service.run("insert into accounts (id, created, profile) values (?, ?, ?)", peer, start, profile);
      const pair = [owner, peer].sort();
      service.run(
        "insert into chats (id, scope, first, second, created) values (?, 'chat', ?, ?, ?)",
        chat,
        ...pair,
        start,
      );
      for (const account of pair)
        service.run("insert into members (chat, account, read_at) values (?, ?, ?)", chat, account, Date.now());
      const count = index === 0 ? messages : 1;
      for (let place = 0; place < count; place += 1) {
        const text = `Сообщение ${place} ${"о том, как прошёл день. ".repeat(place % 5)}`;
        addMessage(service, chat, place % 3 ? peer : owner, start + place * 1000 - index, text);
      }
      return chat;
    }),
  );
}

function watchAnswers(): void {
  const ask = globalThis.fetch;
  const seen: Answer[] = [];
  Object.assign(globalThis, { answers: seen });
  globalThis.fetch = async (request, options) => {
    const response = await ask(request, options);
    const path = new URL(String(request), location.href).pathname.slice("/api/".length);
    const read = response.json.bind(response);
    response.json = async () => {
      const data: unknown = await read();
      const start = performance.now();
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        const script = performance.now() - start;
        document.body.getBoundingClientRect();
        seen.push({ path, script, drawn: performance.now() - start });
      };
      port2.postMessage(null);
      return data;
    };
    return response;
  };
}

/** Does something, and answers what the next reply of this path cost. */
async function nextAnswer(page: Page, path: string, cause: () => unknown = () => undefined): Promise<Answer> {
  const count = await page.evaluate((name) => answers.filter((answer) => answer.path === name).length, path);
  await cause();
  const handle = await page.waitForFunction(
    ([name, index]) => answers.filter((answer) => answer.path === name)[index],
    [path, count] as const,
  );
  return (await handle.jsonValue()) as Answer;
}

async function memory(devtools: CDPSession): Promise<{ bytes: number; nodes: number }> {
  await devtools.send("HeapProfiler.collectGarbage");
  const { metrics } = await devtools.send("Performance.getMetrics");
  const read = (name: string) => metrics.find((metric) => metric.name === name)?.value ?? Number.NaN;
  return { bytes: read("JSHeapUsedSize"), nodes: read("Nodes") };
}

const results: Record<string, Record<string, string>> = {};

function report(name: string, value: number, unit: string, goal: number): void {
  const isReached = value <= goal;
  results[name] = {
    measured: `${value.toFixed(1)} ${unit}`,
    goal: `${goal} ${unit} ${isReached ? "reached" : "MISSED"}`,
  };
  if (!isReached) process.exitCode = 1;
}

const median = (values: number[]): number => [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

const site = await TestService.open();
const service = openService({ data: site.data, port: 0, site: "", files: "" });
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const owner = await site.signIn(context, "Анна");
  const chats = seed(service, owner);
  const page = await context.newPage();
  const devtools = await context.newCDPSession(page);
  await page.addInitScript(watchAnswers);
  await devtools.send("Performance.enable");
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.goto(`${site.address}/app`);
  // the worker knows whose device this is once it has seen the account go by
  await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
  await page.reload();
  await page.waitForSelector(".chat-row");
  await nextAnswer(page, "inbox");

  const unchanged: number[] = [];
  const changed: number[] = [];
  for (let poll = 0; poll < pollsOfAKind; poll += 1) {
    unchanged.push((await nextAnswer(page, "inbox")).drawn);
    const chat = chats[conversations - 1 - poll] ?? "";
    const news = `Новость ${poll}`;
    changed.push((await nextAnswer(page, "inbox", () => addMessage(service, chat, owner, Date.now(), news))).drawn);
    await page.locator(".chat-row", { hasText: news }).waitFor();
  }
  report(`${conversations} conversations, unchanged poll`, median(unchanged), "ms", 4);
  report(`${conversations} conversations, one change`, median(changed), "ms", 16);

  const [long = ""] = chats;
  const open = async () => {
    const answer = await nextAnswer(page, "thread", () =>
      page.evaluate((id) => {
        const button = document.createElement("button");
        button.dataset.chat = id;
        document.body.append(button);
        button.click();
        button.remove();
      }, long),
    );
    await page.waitForSelector("#messages [data-message-id]");
    return answer.drawn;
  };
  const goBack = () => page.evaluate(() => document.querySelector<HTMLElement>("#chatBack")?.click());
  await open();
  const paged: number[] = [];
  for (let step = 0; step < 10; step += 1) {
    await page.waitForSelector("#loadOlder:enabled");
    paged.push((await nextAnswer(page, "thread", () => page.click("#loadOlder"))).drawn);
  }
  await page.waitForTimeout(400); // the place is saved when scrolling has stopped
  const firstInView = () =>
    page.evaluate(() => {
      const list = document.querySelector("#messages");
      const top = list?.getBoundingClientRect().top ?? 0;
      const rows = [...(list?.querySelectorAll<HTMLElement>("[data-message-id]") ?? [])];
      return rows.find((row) => row.getBoundingClientRect().bottom > top)?.dataset.messageId;
    });
  const place = await firstInView();
  await goBack();
  await page.waitForSelector(".messenger:not(.open)");
  report(`${messages} messages, opened at the reading place`, await open(), "ms", 150);
  if ((await firstInView()) !== place) throw new Error("the conversation did not open where it was left");
  report("the same, one page back (of ten)", median(paged), "ms", 150);

  await nextAnswer(page, "thread");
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
