/*
 * Checks that the readings of a game depend on the input and the day, not on the device. Two pages
 * with the same fixed clock get the same question and birth date, and their texts must match to
 * the letter. One of them then goes past midnight, through a half-typed date, an endless word and
 * a reload. The steps build on one another, as the birth date typed at the start is used until it
 * is forgotten.
 */
import type { Page } from "@playwright/test";
import { expect, test } from "./service";

const press = (page: Page, name: string) => page.getByRole("button", { name }).click();
const birth = (page: Page) => page.getByLabel("Дата рождения", { exact: true });

test("the box says the same on another device, something new after midnight, and forgets for good", async ({
  page,
  service,
  browser,
}) => {
  // A page made this way has a context of its own, so it shares no storage with the first. The
  // test must close it itself.
  const other = await browser.newPage({ timezoneId: "Europe/Moscow", viewport: { width: 390, height: 844 } });
  const readings: string[] = [];
  for (const device of [page, other]) {
    // Set before the page loads, so that its scripts start with this time, half a minute before
    // midnight in Moscow.
    await device.clock.setFixedTime("2026-05-17T23:59:30+03:00");
    await device.goto(`${service.address}/interactive.html?tab=magic`);
    await device.getByLabel("Вопрос для размышления").fill("Ехать к морю?");
    await birth(device).fill("14/06/1991");
    await press(device, "Открыть шкатулку");
    await expect(birth(device)).toHaveValue("14.06.1991");
    readings.push(await device.locator("#magicReading").innerText());
  }
  expect(readings[0]).toContain("Период: 2026-05-17. Ваш вопрос: Ехать к морю?");
  expect(readings[1]).toBe(readings[0]);

  await page.clock.setFixedTime("2026-05-18T00:00:01+03:00");
  await press(page, "Гороскоп на сегодня");
  await expect(page.locator("#magicReading")).toContainText("Период: 2026-05-18.");

  // half a date, given up again: the browser would hold the form for a field that nobody sees
  const period = page.getByLabel("Период");
  await period.selectOption("custom");
  await page.getByLabel("С даты").press("1");
  await period.selectOption("month");
  await press(page, "Открыть шкатулку");
  await expect(page.locator("#magicReading h2").first()).toHaveText("Игровой гороскоп на месяц");

  // a word without an end, say an address, pushes nothing off the screen
  await page.getByLabel("Вопрос для размышления").fill("далеко".repeat(100));
  await press(page, "Гороскоп на месяц");
  await expect(page.locator("#magicReading")).toContainText("далекодалеко");
  const beyond = await page.locator("#content").evaluate((content) => content.scrollWidth - content.clientWidth);
  expect(beyond).toBe(0);

  await page.reload();
  await expect(birth(page)).toHaveValue("14.06.1991");
  await press(page, "Забыть введённые данные");
  // A field emptied only on the screen would be filled again from storage by this second reload.
  await page.reload();
  await expect(birth(page)).toHaveValue("");
  // The year is looked for alone, since it stays the same in whatever order the date was stored.
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("1991");
  await other.close();
});
