// Measures a large salon on a phone with a processor four times slower: each section of the CRM, and the services
// that a client can find.

import { type BrowserContext, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import type { Service } from "../service/service";
import { signIn } from "../service/testing";
import { TestService } from "../tests/service";
import { median } from "./_median";
import { report, results } from "./_report";

const clients = 5000;
const visits = 2000;
const services = 2000;
const rounds = 5;
const goalMs = 600;

const hourMs = 3_600_000;
const month = new Date();
/**
 * Midnight UTC on the first of the current month, because a missing day counts as 1.
 */
const firstDay = Date.UTC(month.getUTCFullYear(), month.getUTCMonth());

const titles = ["Стрижка и укладка", "Окрашивание в один тон", "Маникюр с покрытием", "Массаж лица, 40 минут"];
const names = ["Вера Ким", "Марат Габдуллин", "Наиля Сафиуллина", "Ирина Соколова", "Артём Лебедев"];

/**
 * Fills one salon in a single `atomic` call. The ids are built from the loop index, such as `s0`,
 * `c0` and `v0`, so a visit can name its client and service without a query.
 */
function addSalon(service: Service, owner: string): void {
  const { run, atomic } = service;
  const add = (id: string, kind: string, branch: string, payload: object) =>
    run(
      "insert into crm_records (id, org, branch, kind, version, payload) values (?, 'salon', ?, ?, 1, ?)",
      id,
      branch,
      kind,
      JSON.stringify(payload),
    );
  atomic(() => {
    run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", owner);
    run("insert into beauty_branches (id, org, title, address) values ('centre', 'salon', 'На Баумана', 'Казань')");
    for (const [place, title] of titles.entries())
      add(`s${place}`, "catalog", "", { title, type: "service", price: 150_000, duration: 60, category: "Волосы" });
    for (let place = 0; place < clients; place += 1) {
      // Gives each client another number of equal length: 42 becomes `+7 927 0000042`.
      const phone = `+7 927 ${String(place).padStart(7, "0")}`;
      const name = `${names[place % names.length]} ${place}`;
      add(`c${place}`, "client", "", { name, phone, note: "Приходит по утрам", marketingConsent: place % 2 === 0 });
    }
    // There are fewer visits than clients, so the client `c${place}` exists for each visit; this
    // needs `visits` to stay at or below `clients`.
    for (let place = 0; place < visits; place += 1) {
      // about seventy a day
      const start = firstDay + (place % 28) * 24 * hourMs + (6 + (place % 12)) * hourMs;
      add(`v${place}`, "appointment", "centre", {
        client: `c${place}`,
        service: `s${place % titles.length}`,
        staff: owner,
        price: 150_000,
        start,
        end: start + hourMs,
        status: place % 3 === 0 ? "confirmed" : "done",
      });
    }
  });
}

/** The database contains as many services of one kind as of the other. */
const searched = ["Стрижка", "Маникюр"] as const;

/**
 * Adds 2000 services for each of the two titles, 4000 in all. The title is part of the id, so that
 * equal indexes don't collide.
 */
function addServices({ run, atomic }: Service, owner: string): void {
  atomic(() => {
    for (const title of searched)
      for (let place = 0; place < services; place += 1)
        run(
          "insert into beauty_services (id, owner, title, duration, price, created) values (?, ?, ?, 60, 1500, ?)",
          `${title}${place}`,
          owner,
          `${title} ${place}`,
          place,
        );
  });
}

/** The ms from the press to the frame that shows the wanted element with this text. */
const press = (page: Page, selector: string, wanted: string, text = ""): Promise<number> =>
  page.evaluate(
    async ({ selector, wanted, text }) => {
      const link = document.querySelector<HTMLElement>(selector);
      if (!link) throw new Error(`there is no ${selector}`);
      const pressed = performance.now();
      link.click();
      // Looks once per frame. If the click has changed the page at once, the loop doesn't wait at
      // all.
      while (!document.querySelector(wanted)?.textContent?.includes(text)) await new Promise(requestAnimationFrame);
      // the next task runs after this frame was drawn
      await new Promise(requestAnimationFrame);
      await new Promise((drawn) => {
        // A message makes a task without the delay that browsers can add to timers.
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = drawn;
        port2.postMessage(null);
      });
      return performance.now() - pressed;
    },
    { selector, wanted, text },
  );

/**
 * The processor is slowed only after `shown` has appeared, so loading goes at full speed and only
 * the later work is slow. The init script has to be added before `goto`, because it applies to
 * later navigations.
 */
async function openSlowPage(context: BrowserContext, address: string, shown: string): Promise<Page> {
  const page = await context.newPage();
  // the compiler calls this function to name functions, and the page doesn't have it
  await page.addInitScript("globalThis.__name = (work) => work");
  await page.goto(address);
  await page.locator(shown).first().waitFor();
  const devtools = await context.newCDPSession(page);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  return page;
}

async function measureSections(context: BrowserContext, { address }: TestService): Promise<void> {
  const page = await openSlowPage(context, `${address}/beauty-crm.html?business=salon&branch=centre`, ".visits tr");
  const sections = await page
    .locator("#nav a")
    .evaluateAll((links) =>
      links.map((link) => ({ id: link.getAttribute("href") ?? "", title: link.textContent ?? "" })),
    );
  // The title is the key, and a Map keeps the order of insertion, so the report follows the menu
  // although the presses begin with the second section. Each round ends at the first section, so
  // the next press again opens one that isn't current.
  const times = new Map(sections.map(({ title }) => [title, [] as number[]]));
  // the first section is already open
  for (let round = 0; round < rounds; round += 1)
    for (const { id, title } of [...sections.slice(1), ...sections.slice(0, 1)])
      times.get(title)?.push(await press(page, `#nav [href="${id}"]`, `#nav [href="${id}"][aria-current]`));
  for (const [title, all] of times) report(title, median(all), "ms", goalMs);
  await page.close();
}

async function measureServices(context: BrowserContext, { address }: TestService): Promise<void> {
  const page = await openSlowPage(context, `${address}/beauty.html`, ".offer");
  const times: number[] = [];
  for (let round = 0; round < rounds; round += 1)
    for (const title of searched) {
      // Typing stays outside the measured time. The two titles alternate, so from the second
      // search on, the first heading shows the other title until the new results arrive.
      await page.locator("#beautySearch [name=q]").fill(title);
      times.push(await press(page, "#beautySearch [type=submit]", ".offer h3", title));
    }
  report(`${services} found services`, median(times), "ms", goalMs);
  await page.close();
}

const site = await TestService.open();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, serviceWorkers: "block" });
  const owner = await site.signIn(context, "Анна");
  // The data is written before a page opens, so the first lists are already full.
  site.change((service) => {
    addSalon(service, owner);
    // the owner's own services aren't limited, so another person has to search
    addServices(service, signIn(service, "Вера").account);
  });
  await measureSections(context, site);
  await measureServices(context, site);
  console.table(results);
} finally {
  // The browser closes first, so no page is left asking a closed site.
  await browser.close();
  await site.close();
}
