// Measures the market on a phone with a processor four times slower: the number of results in the filter dialog
// after each key press, with long listings, and the draft of a new listing with ten photos after each pause in
// typing.

import { readFileSync } from "node:fs";
import { type BrowserContext, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import type { Service } from "../service/service";
import { openApp, TestService } from "../tests/service";
import { addListing } from "./_listings";
import { median } from "./_median";
import { report, results } from "./_report";

const listings = 500;
const bodyLength = 5000;
const rounds = 9;
const goals = { ms: 16, bytes: 100_000 };
const cities = ["Казань", "Камышин", "Киров", "Самара"];
/** Each text has other results. */
const texts = ["к", "ка", "каз", "ка", "к", ""];
const photo = { mimeType: "image/jpeg", buffer: readFileSync("service/samples/lake.jpg") };

const words =
  "Собираемся в субботу у старого причала: чай, пироги и две лодки на всех. Ёмкость для воды берём с собой. ";
/** A text that is only at the very end of the listings. */
const searched = "самовывоз";

function addListings(service: Service): void {
  const [seller] = service.all<{ id: string }>("select id from accounts where name = 'Борис'");
  service.atomic(() => {
    // the sample listings don't contain the searched text
    service.run("delete from listings");
    for (let place = 0; place < listings; place += 1)
      addListing(service, seller?.id ?? "", {
        title: `Лодка ${place}`,
        body: `${words.repeat(bodyLength / words.length + 1).slice(0, bodyLength - searched.length)}${searched}`,
        city: cities[place % cities.length] ?? "",
        created: Date.now() - place * 60_000,
      });
  });
}

/**
 * Types into the field in one step, like a keyboard that completes words. Returns the ms until the button shows the
 * new number.
 */
const typeAndCount = (page: Page, text: string): Promise<number> =>
  page.locator(".market-filters [name=city]").evaluate(async (field: HTMLInputElement, value) => {
    const button = field.form?.querySelector("[type=submit]") as HTMLElement;
    const counted = new Promise((resolve) => {
      new MutationObserver((_, observer) => {
        observer.disconnect();
        resolve(undefined);
      }).observe(button, { childList: true, characterData: true, subtree: true });
    });
    const pressed = performance.now();
    field.value = value;
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
    await counted;
    return performance.now() - pressed;
  }, text);

async function measureCount(page: Page): Promise<void> {
  await page.locator("#marketSearch [name=q]").fill(searched);
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: `${listings} объявлений` }).waitFor();
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.click("#marketFilters");
  const times = texts.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1)
    for (const [place, text] of texts.entries()) times[place]?.push(await typeAndCount(page, text));
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 1 });
  report(`${listings} listings, the count after a key`, Math.max(...times.map(median)), "ms", goals.ms);
  await page.keyboard.press("Escape");
}

/** Runs in the page: counts the bytes that are written to the database. */
function countWrites(): void {
  const sizeOf = (value: unknown): number => {
    if (value instanceof Blob) return value.size;
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
    if (typeof value === "string") return value.length * 2;
    return typeof value === "object" && value !== null
      ? Object.values(value).reduce((sum: number, part) => sum + sizeOf(part), 0)
      : 8;
  };
  const counter = { bytes: 0 };
  for (const name of ["put", "add"] as const) {
    const write = IDBObjectStore.prototype[name];
    IDBObjectStore.prototype[name] = function (value, ...key) {
      counter.bytes += sizeOf(value);
      return write.call(this, value, ...key);
    };
  }
  Object.assign(globalThis, { written: counter });
}

declare const written: { bytes: number };

async function measureDraft(page: Page): Promise<void> {
  await page.locator("[data-create-listing]").first().click();
  const form = page.locator("#listingForm");
  const saved = form.getByText("Черновик сохранён на этом устройстве");
  // the form refuses a photo that is equal to another one
  const photos = Array.from({ length: 10 }, (_, place) => ({ ...photo, name: `photo-${place}.jpg` }));
  await form.locator("input[type=file]").setInputFiles(photos);
  await form.locator("[name=title]").fill("Лодка");
  await saved.waitFor();
  const costs: number[] = [];
  for (let pause = 0; pause < rounds; pause += 1) {
    const before = await page.evaluate(() => written.bytes);
    await form.locator("[name=body]").fill(words.repeat(pause + 1));
    await form.getByText("Сохраняем черновик").waitFor();
    await saved.waitFor();
    costs.push((await page.evaluate(() => written.bytes)) - before);
  }
  if (costs.some((bytes) => bytes === 0)) throw new Error("a pause has saved nothing");
  report("ten photos, a pause in typing", Math.max(...costs) / 1000, "KB", goals.bytes / 1000);
}

async function openMarket(context: BrowserContext, site: TestService): Promise<Page> {
  const page = await context.newPage();
  // the compiler calls this function to name functions, and the page doesn't have it
  await page.addInitScript("globalThis.__name = (work) => work");
  await page.addInitScript(countWrites);
  await openApp(page, site, "#market");
  await page.getByRole("heading", { name: `${listings} объявлений` }).waitFor();
  return page;
}

const site = await TestService.open();
const browser = await chromium.launch({ executablePath: chromiumPath() });
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, serviceWorkers: "block" });
  await site.signIn(context, "Борис");
  site.change(addListings);
  await site.signIn(context, "Анна");
  const page = await openMarket(context, site);
  await measureCount(page);
  await measureDraft(page);
  console.table(results);
} finally {
  await browser.close();
  await site.close();
}
