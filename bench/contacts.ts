// Measures lists of people on a phone with a processor four times slower: a directory of 10,000 members, and the
// search in an address book of 5000.

import { randomUUID } from "node:crypto";
import { type BrowserContext, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import type { Service } from "../service/service";
import { phoneContacts } from "../tests/native-shell/phone-contacts";
import { TestService } from "../tests/service";
import { timeAlone } from "./_alone";
import { median } from "./_median";
import { report, reportBeside, results } from "./_report";
import { watchFromReply } from "./_shown";

const members = 10_000;
const entries = 5000;
const rounds = 7;
/** In this time the page finishes the work of the last key press. */
const restMs = 100;
/** The text after each key press, first typed and then deleted. */
const typed = ["4", "49", "499", "4999", "499", "49", "4", ""];

const names = ["Алексей", "Марина", "Тимур", "Ольга", "Соня", "Илья", "Дарья"];
const bio = "Договоры аренды и подряда простыми словами. Отвечаю вечером. ";

function addMembers({ db }: Service): void {
  const add = db.prepare("insert into accounts (id, created, nickname, profile) values (?, ?, ?, ?)");
  db.transaction(() => {
    for (let n = 0; n < members; n += 1) {
      const profile = {
        name: `${names[n % names.length]} ${n}`,
        bio: bio.repeat(n % 4),
        country: "Россия",
        city: "Казань",
      };
      const more = { roles: '["Клиент"]', territories: '[{"city":"Казань","districts":["Советский"],"active":true}]' };
      add.run(randomUUID(), n, `member_${n}`, JSON.stringify({ ...profile, ...more }));
    }
  })();
}

function addEntries({ db }: Service, owner: string): void {
  const add = db.prepare(
    "insert into address_book (id, owner, name, phone, email, comment, info) values (?, ?, ?, ?, '', ?, '')",
  );
  db.transaction(() => {
    for (let n = 0; n < entries; n += 1)
      add.run(randomUUID(), owner, `Знакомый ${n}`, `+7900${1_000_000 + n}`, n % 3 ? "" : "Встретились в походе");
  })();
}

/** Measures the time from reading the list to the frame that shows it. */
async function measureDirectory(page: Page, address: string): Promise<void> {
  await watchFromReply(page, "/api/people", ".person");
  const times: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    const shown = page.waitForEvent("console", (message) => message.text().startsWith("shown "));
    await page.goto("about:blank");
    await page.goto(`${address}/app#people`);
    times.push(Number((await shown).text().slice("shown ".length)));
  }
  report(`${members} members, after the reply`, median(times), "ms", 500);
}

/** Measures the time from a key press to the layout with the results. Every text has other results. */
async function measureKeys(page: Page, field: string, what: string): Promise<void> {
  const times: number[] = [];
  const alone: number[] = [];
  for (let round = 0; round < rounds; round += 1)
    for (const text of typed) {
      await page.waitForTimeout(restMs);
      const time = await page.locator(field).evaluate((input: HTMLInputElement, value) => {
        const pressed = performance.now();
        input.value = value;
        input.dispatchEvent(new InputEvent("input", { bubbles: true }));
        document.body.getBoundingClientRect();
        return performance.now() - pressed;
      }, text);
      times.push(time);
      alone.push(await timeAlone(page.locator("#list :is([data-entry], [data-key])"), restMs));
    }
  reportBeside(`a key in the search of ${entries} entries, ${what}`, times, alone);
}

const browser = await chromium.launch({ executablePath: chromiumPath() });
const site = await TestService.open();

async function openSlowPage(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  const devtools = await context.newCDPSession(page);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  return page;
}

try {
  // without a service worker, nothing is prepared for offline use in the background
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, serviceWorkers: "block" });
  const owner = await site.signIn(context, "Анна");
  site.change((service) => {
    addMembers(service);
    addEntries(service, owner);
  });
  const directory = await openSlowPage(context);
  await measureDirectory(directory, site.address);
  await directory.close();

  const book = await openSlowPage(context);
  await book.goto(`${site.address}/contacts.html`);
  await book.locator("[data-entry]").first().waitFor();
  await book.waitForLoadState("networkidle");
  await measureKeys(book, "#search", "address book");
  await book.close();

  // the compiler calls this function to name functions, and the page doesn't have it
  await context.addInitScript("globalThis.__name = (work) => work");
  await context.addInitScript(phoneContacts);
  await context.addInitScript((count) => {
    const entryOf = (n: number) => ({ deviceId: `${n}`, name: `Знакомый ${n}`, phones: [`8 (900) ${1_000_000 + n}`] });
    window.phone.book.entries = Array.from({ length: count }, (_, n) => entryOf(n));
  }, entries);
  const phonebook = await openSlowPage(context);
  await phonebook.goto(`${site.address}/contacts.html`);
  await phonebook.getByText("Не найден в демоверсии").first().waitFor();
  await phonebook.waitForLoadState("networkidle");
  await measureKeys(phonebook, "#list input", "phone book");
  console.table(results);
} finally {
  await browser.close();
  await site.close();
}
