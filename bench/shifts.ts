// Measures how much of each screen moves while it opens. What comes late should find its place kept, or come below what
// somebody already reads. Every route of the app and every page beside it is opened by a browser that has never seen
// it, and once more. `npx tsx bench/shifts.ts [word …]`: only the addresses that contain one of these words.
import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { welcome } from "../service/samples/samples";
import { sideBySide } from "../src/kit/side-by-side";
import { TestService } from "../tests/service";
import { openLine } from "./_line";
import { addListing } from "./_listings";

/** The share of the screen that moves, times how far it moves. */
const limit = 0.05;
const screens = { phone: { width: 390, height: 844 }, desk: { width: 1280, height: 800 } };

/** The sections of the app, and the pages that lie beside it in the site and in the service. */
async function readAddresses(): Promise<string[]> {
  // the list of sections asks the page what device it is
  Object.assign(globalThis, { window: {}, navigator: { maxTouchPoints: 0 } });
  const { sections } = await import("../src/shell/sections");
  const routes = ["chats", ...sections.flatMap(({ routes = {} }) => Object.keys(routes))];
  const pages = readdirSync("dist/site").filter((file) => file.endsWith(".html") && file !== "index.html");
  const own = readdirSync("service/pages").filter((file) => file.endsWith(".html"));
  return [
    ...routes.map((route) => `/app#${route}`),
    ...pages.map((file) => `/${file}`),
    // this one leads whoever is signed in to the app
    ...own.map((file) => (file === "login.html" ? "/login?switch=1" : `/${file.replace(".html", "")}`)),
  ];
}

/** Gives the account something of everything that the sections show. */
function fillAccount(site: TestService, owner: string, operator: string): void {
  site.change((service) => {
    const { run, atomic } = service;
    const now = Date.now();
    atomic(() => {
      welcome(service, owner);
      run("update beauty_orgs set owner = ?", owner);
      // some tiles and offers are for adults only, and come with the answer to how old somebody is
      run("update accounts set birth = '1990-05-01' where id = ?", owner);
      run("insert into logins (contact, account, confirmed) values (?, ?, ?)", operatorMail, operator, now);
      for (const title of ["Лодка", "Весло", "Палатка"]) addListing(service, owner, { title, city: "Казань" });
      run("insert into calendar_preferences (account, enabled) values (?, 1)", owner);
      for (let day = 0; day < 5; day += 1) {
        const start = now + day * 86_400_000;
        run(
          `insert into own_events (id, owner, title, starts_at, ends_at, country, city, district)
           values (?, ?, 'Занятие в студии', ?, ?, 'Россия', 'Казань', '')`,
          randomUUID(),
          owner,
          start,
          start + 3_600_000,
        );
      }
      run("insert into notebooks (id, owner, title, created) values ('book', ?, 'Дача', 0)", owner);
      for (const body of ["Купить рассаду", "Позвонить мастеру", "Забрать книгу"])
        run(
          `insert into notes (id, owner, notebook, body, due_at, state, source, created, updated)
           values (?, ?, 'book', ?, null, 'active', '', ?, ?)`,
          randomUUID(),
          owner,
          body,
          now,
          now,
        );
    });
  });
}

interface Shift {
  value: number;
  /** What moved, from which height to which. */
  parts: string[];
}

/** Runs in the page. */
function recordShifts(): void {
  const shifts: Shift[] = [];
  const nameOf = (node: Node | null) =>
    node instanceof Element
      ? [node.localName, node.id && `#${node.id}`, ...[...node.classList].map((name) => `.${name}`)].join("")
      : String(node?.nodeName);
  new PerformanceObserver((list) => {
    for (const entry of list.getEntries() as (PerformanceEntry & {
      value: number;
      hadRecentInput: boolean;
      sources: { node: Node | null; previousRect: DOMRect; currentRect: DOMRect }[];
    })[])
      if (!entry.hadRecentInput)
        shifts.push({
          value: entry.value,
          parts: entry.sources.map(
            ({ node, previousRect, currentRect }) => `${nameOf(node)} ${previousRect.y}→${currentRect.y}`,
          ),
        });
  }).observe({ type: "layout-shift", buffered: true });
  Object.assign(window, { shifts });
}

/** Opens the address, and gives what moved until nothing more came. */
async function openAddress(page: Page, address: string): Promise<Shift[]> {
  // a page that only changes its fragment wouldn't load anew
  await page.goto("about:blank");
  await page.goto(address, { waitUntil: "load" });
  await page.waitForLoadState("networkidle", { timeout: 8000 }).catch(() => undefined);
  await page.waitForTimeout(1000);
  return page.evaluate(() => (window as unknown as { shifts: Shift[] }).shifts);
}

const operatorMail = "operator@example.org";
const site = await TestService.open(undefined, { OWNER: operatorMail });
const browser = await chromium.launch({ executablePath: chromiumPath() });
const total = (shifts: Shift[]) => shifts.reduce((sum, { value }) => sum + value, 0);

/** What moves at the first opening, and at the next one. */
async function measure(address: string, screen: keyof typeof screens): Promise<Record<string, Shift[]>> {
  // a usual mobile line: on a faster one everything would come with the first picture
  const line = openLine(10, 100);
  const context = await browser.newContext({ viewport: screens[screen] });
  try {
    await context.addInitScript("globalThis.__name = (work) => work");
    await context.addInitScript(recordShifts);
    // the statistics are for the operator, whose links stand on the other pages, too
    await site.signIn(context, address === "/statistics" ? "Ольга" : "Анна");
    const page = await context.newPage();
    const whole = `${await line.to(site.port)}${address}`;
    return { cold: await openAddress(page, whole), warm: await openAddress(page, whole) };
  } finally {
    await context.close();
    line.close();
  }
}

try {
  const context = await browser.newContext();
  fillAccount(site, await site.signIn(context, "Анна"), await site.signIn(context, "Ольга"));
  await context.close();
  const words = process.argv.slice(2);
  const all = await readAddresses();
  const addresses = all.filter((address) => words.length === 0 || words.some((word) => address.includes(word)));
  const results = new Map(addresses.map((address) => [address, {} as Record<string, string>]));
  const moved: string[] = [];
  const openings = addresses.flatMap((address) => (["phone", "desk"] as const).map((screen) => ({ address, screen })));
  await sideBySide(openings, 3, async ({ address, screen }) => {
    for (const [state, shifts] of Object.entries(await measure(address, screen))) {
      const isReached = total(shifts) <= limit;
      Object.assign(results.get(address) ?? {}, {
        [`${screen}, ${state}`]: `${total(shifts).toFixed(3)}${isReached ? "" : " MISSED"}`,
      });
      if (!isReached) process.exitCode = 1;
      else if (words.length === 0) continue;
      moved.push(`${address}, ${screen}, ${state}`);
      for (const { value, parts } of shifts) moved.push(`  ${value.toFixed(3)} ${parts.join(", ")}`);
    }
  });
  console.log(`Layout shift while a screen opens, at most ${limit}:`);
  console.table(Object.fromEntries(results));
  for (const text of moved) console.log(text);
} finally {
  await browser.close();
  await site.close();
}
