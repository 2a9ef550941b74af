/*
 * Measures what the app does by itself while nobody presses anything: receipts on a slow line,
 * repeated sending of what fails, restyling caused by news, and reading without storage. The tests
 * prepare their data directly in the service and then watch from outside, through database rows,
 * request events, a browser trace or the visible text. What could disturb a measurement, such as
 * installation or late style sheets, is waited for before it starts.
 */
import { randomUUID } from "node:crypto";
import type { BrowserContext, Page } from "@playwright/test";
import { addConversations, addMessage } from "../bench/_conversations";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** What a browser hears and says while its user only looks: on a slow line, and where nothing may be stored. */

/** A group of two, with one message of the other one. */
async function openGroup(service: TestService, context: BrowserContext): Promise<{ group: string; message: string }> {
  // The cookies are cleared between the two, so the browser ends up signed in as Boris, and the
  // message from Anna is one that he has yet to read.
  const anna = await service.signIn(context, "Анна");
  await context.clearCookies();
  const boris = await service.signIn(context, "Борис");
  const [group, message] = [randomUUID(), randomUUID()];
  const now = Date.now();
  service.change(({ run }) => {
    const names = "id, scope, owner, title, format, created";
    run(`insert into chats (${names}) values (?, 'group', ?, 'Лыжи', 'Чат', ?)`, group, anna, now);
    for (const account of [anna, boris]) run("insert into members (chat, account) values (?, ?)", group, account);
    const columns = "id, chat, sender, body, created";
    run(`insert into messages (${columns}) values (?, ?, ?, 'Едем в субботу', ?)`, message, group, anna, now);
  });
  return { group, message };
}

test("on a slow line the sender learns that his message was read", async ({ page, context, service }) => {
  const network = await openFaultyNetwork(service);
  const { message } = await openGroup(service, context);
  await openApp(page, network);
  // The worker and the preparation must be done before the line gets slow. Otherwise their
  // requests would be delayed too and mix with those of the opened chat.
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached" });
  network.delayMs = 1500;
  await page.locator(".chat-row").click();
  await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
  const receipt = () =>
    service.change(({ one }) => one<{ receipt: number }>("select receipt from marks where message = ?", message));
  // The receipt is looked up in the database, as the sender's side would get it. With 1.5 seconds
  // of delay on the line it needs more patience than usual.
  await expect.poll(receipt, { timeout: 15_000 }).toEqual({ receipt: 2 });
  await network.close();
});

/** Ways to leave something that goes out by itself when the line is back, with the request that takes it along. */
const waiting: Record<string, { call: string; address: string; leave: (page: Page) => Promise<void> }> = {
  "a message": {
    call: "POST /api/thread",
    address: "app",
    async leave(page) {
      await page.locator(".chat-row").click();
      await page.locator("#messageInput").fill("Беру термос");
      await page.locator("#sendForm [type=submit]").click();
    },
  },
  "a note": {
    call: "POST /api/note-operations",
    address: "app#notebook",
    async leave(page) {
      await page.locator("[data-note-action=new-note]").click();
      await page.locator("#modal textarea").fill("Купить соль");
      await page.locator("#modal").getByRole("button", { name: "Сохранить" }).click();
    },
  },
  "a status": {
    call: "POST /api/posts",
    address: "app#stories",
    async leave(page) {
      await page.locator("[data-compose-post]").click();
      // The form isn't ready for use until this choice is enabled.
      await expect(page.getByLabel("Кто увидит")).toBeEnabled();
      await page.getByLabel("Текст Stories").fill("Ладога");
      await page.getByRole("button", { name: "Опубликовать Stories" }).click();
    },
  },
  "a movement of stock": {
    call: "POST /api/beauty-business/stock-move",
    address: "beauty-stock.html?business=salon",
    async leave(page) {
      await page.locator("#move [name=quantity]").fill("1");
      await page.locator("#move [name=reason]").fill("Брак");
      await page.locator("#move button").first().click();
    },
  },
};

test("what always breaks is sent a few times a minute, although everything else gets through", async ({
  context,
  service,
}) => {
  // Triples the time limit: the fixed wait alone takes 30 seconds, after the app has been
  // installed and the first request has gone out.
  test.slow();
  await openGroup(service, context);
  const owner = await service.signIn(context, "Борис");
  service.change(({ run }) => {
    run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner);
    run("insert into beauty_orgs values ('salon', 'Верба', ?, 1)", owner);
    run("insert into stock_items values ('paint', 'salon', 'Краска', 'мл', 'consumable', 0)");
    run("insert into stock_balances values ('paint', '', 10000)");
  });
  // Each kind of waiting thing gets its own network and page, so that blocking its request doesn't
  // touch the others, which run at the same time.
  const countTries = async ({ call, address, leave }: (typeof waiting)[string]) => {
    const network = await openFaultyNetwork(service);
    const page = await context.newPage();
    await openApp(page, network);
    await untilInstalled(page);
    await page.goto(`${network.address}/${address}`);
    // Closed only now, after the page has loaded, so that nothing but the sending itself fails.
    network.closed = call;
    // the browser repeats a broken request by itself, which the page doesn't see
    let tries = 0;
    // Compares the method and the path without the query: a POST to /api/thread?a=1 counts as
    // "POST /api/thread".
    page.on("request", (request) => {
      if (`${request.method()} ${new URL(request.url()).pathname}` === call) tries += 1;
    });
    await leave(page);
    // The 30 seconds start with the first try, however long the page takes to get there.
    await expect.poll(() => tries, { timeout: 20_000 }).toBeGreaterThan(0);
    await page.waitForTimeout(30_000);
    await page.close();
    await network.close();
    return tries;
  };
  // Run side by side, the four waits of 30 seconds overlap instead of adding up to two minutes.
  const counts = await Promise.all(
    Object.entries(waiting).map(async ([name, one]) => [name, await countTries(one)] as const),
  );
  for (const [name, count] of counts) {
    // From 2 to 7 tries are right, the first one included. A single try would mean that the app
    // has given up, and 8 or more that it hammers the server.
    expect(count, name).toBeGreaterThan(1);
    expect(count, name).toBeLessThan(8);
  }
});

interface TraceEvent {
  name: string;
  args: { elementCount?: number };
}

/** The elements whose style the browser works out anew while something happens. */
async function countRestyled(page: Page, work: () => Promise<void>): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  let count = 0;
  devtools.on("Tracing.dataCollected", ({ value }) => {
    for (const { name, args } of value as unknown as TraceEvent[])
      if (name === "UpdateLayoutTree") count += args.elementCount ?? 0;
  });
  await devtools.send("Tracing.start", { traceConfig: { includedCategories: ["devtools.timeline"] } });
  await work();
  // The browser hands over its events after `Tracing.end` and then reports completion. The count
  // is whole only after that report, and the listener must be there before the end is asked for.
  const isComplete = new Promise((done) => devtools.once("Tracing.tracingComplete", done));
  await devtools.send("Tracing.end");
  await isComplete;
  return count;
}

test("after a walk through the app, news costs a long list and conversation no other row", async ({
  page,
  context,
  service,
}) => {
  const owner = await service.signIn(context, "Анна");
  const chats = service.change((data) => addConversations(data, owner, 60, 100));
  // The first chat is going to be open, while the last one only has its row in the list. The empty
  // defaults satisfy the type checker.
  const [chat = "", last = ""] = [chats[0], chats.at(-1)];
  await page.setViewportSize({ width: 1280, height: 800 });
  await openApp(page, service);
  // a style sheet that comes late would count
  for (const name of [
    "parts",
    "notifications",
    "section-sounds",
    "call-screen",
    "app-updates",
    "demo-keyboard-preview",
  ])
    await page.waitForFunction(
      (sheet) => [...document.styleSheets].some(({ href }) => href?.endsWith(sheet)),
      `/${name}.css`,
    );
  // each section leaves its styles in the page
  for (const route of ["market", "feed", "calendar", "notebook", "calls", "groups", "chats"]) {
    // Only the part after "#" changes, so the document stays loaded and keeps the styles of every
    // section visited.
    await page.evaluate((name) => location.assign(`#${name}`), route);
    await page.waitForSelector(`.bottom[data-screen="${route}"]`);
  }
  await page.locator(`[data-chat="${chat}"]`).click();
  const messages = page.locator("#messages [data-message-id]");
  await expect(messages.last()).toContainText("Сообщение 99");
  // Waiting for each message to show up keeps its restyling inside the trace.
  const restyled = await countRestyled(page, async () => {
    service.change((data) => addMessage(data, chat, owner, Date.now(), "Новость"));
    await expect(messages.last()).toContainText("Новость");
    // This chat isn't open, so its news must move its row to the top of the list without restyling
    // the others.
    service.change((data) => addMessage(data, last, owner, Date.now(), "Привет"));
    await expect(page.locator(".chat-row").first()).toContainText("Привет");
    await page.evaluate(() => document.querySelector("#notice")?.replaceChildren("Готово"));
  });
  // Guards the limit below, which a trace that recorded nothing would also meet.
  expect(restyled).toBeGreaterThan(0);
  expect(restyled).toBeLessThan(100);
});

test.describe("a browser that refuses storage", () => {
  test.use({ serviceWorkers: "block" });

  test("can read a group, for as long as the server allows it", async ({ page, context, service }) => {
    const { group } = await openGroup(service, context);
    // Must be added before the app opens. `open` throws at once here, instead of reporting an
    // error through its request.
    await page.addInitScript(() => {
      indexedDB.open = () => {
        throw new DOMException("The user denied permission to access the database.", "SecurityError");
      };
    });
    await openApp(page, service);
    await page.locator(".chat-row").click();
    await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
    // the next poll has come, and the watch over the access has looked more than once
    await page.waitForResponse((response) => response.url().includes("/api/thread") && response.status() === 304);
    await page.waitForTimeout(1500);
    await expect(page.locator(".message-text")).toHaveText("Едем в субботу");
    // The page isn't reloaded after this. The text has to vanish because the app itself notices
    // that the access has ended.
    service.change(({ run }) => run("update members set status = 'rejected' where chat = ?", group));
    await expect(page.locator(".message-text")).toHaveCount(0);
  });
});
