/*
 * Plays one booking of a flat by the night from both ends: the guest picks dates in the listing's
 * calendar and sends a request, and the owner confirms it on his own page. The guest's page goes
 * through a network that can spoil an answer, while the owner's page talks to the service. The
 * steps build on each other, since the flat must be listed before the calendar can open, and the
 * owner's list at the end shows what the guest sent and cancelled before.
 */
import { expect, type Page } from "@playwright/test";
import type { FaultyNetwork } from "./faulty-network";
import { openApp } from "./service";
import { overBadLine as test } from "./two-people";

/**
 * This is the body that goes to the listings endpoint as it stands. The price of 3500 a night is
 * what the totals below are reckoned from.
 */
const flat = {
  ...{ kind: "Аренда", category: "Недвижимость", seller_type: "personal", item_condition: "unspecified" },
  ...{ rental_period: "daily", audiences: [], publication_days: "30", title: "Студия у парка", body: "Светлая" },
  ...{ price: "3500", city: "Казань", photos: [], allow_messages: true, allow_calls: true },
};

/** Finds the flat in the market, and looks when it is free. */
async function openCalendar(page: Page, line: Pick<FaultyNetwork, "address">): Promise<void> {
  await openApp(page, line, "#market");
  await page.locator(".listing", { hasText: flat.title }).getByRole("button", { name: flat.title }).first().click();
  await page.getByRole("button", { name: "Даты и бронирование" }).click();
}

/**
 * Fills in the dates and sends nothing. The end is the day of leaving and isn't paid for.
 */
async function choose(page: Page, start: string, end: string): Promise<void> {
  await page.getByLabel("Заезд / начало").fill(start);
  await page.getByLabel("Выезд / конец").fill(end);
}

test("a guest asks for nights although the answer is lost, and the owner confirms them", async ({
  anna,
  boris,
  network,
  service,
}) => {
  // The callback runs inside the page, where the variables of this module don't exist, so the form
  // is handed over as an argument.
  await boris.evaluate(async (form) => {
    const headers = { "content-type": "application/json" };
    await fetch("/api/listings", { method: "POST", headers, body: JSON.stringify(form) });
  }, flat);
  await openCalendar(anna, network);
  const dialog = anna.locator("#modal");
  await expect(dialog.locator(".total")).toHaveText("3 500 ₽ за ночь");
  // The nights are those of 30 and 31 January and 1 February, so the total is 3 × 3500 = 10 500.
  await choose(anna, "2027-01-30", "2027-02-02");
  await expect(dialog.locator(".total")).toHaveText("3 ночей · 10 500 ₽");

  // it arrives, and nobody hears of it
  network.next("POST /api/rental-bookings", "broken answer");
  const send = dialog.getByRole("button", { name: "Отправить заявку на бронь" });
  await send.click();
  await expect(dialog.locator(".form-error.error")).toContainText("Нет подтверждения");
  // the page was killed meanwhile
  await anna.goto("about:blank");
  // The dates aren't chosen again here: the same total has to come back from what the device kept.
  await openCalendar(anna, network);
  await expect(dialog.locator(".total")).toHaveText("3 ночей · 10 500 ₽");
  await send.click();
  await expect(dialog.locator(".total")).toHaveText("3 500 ₽ за ночь");
  // Two presses have been made for the same stay, and one booking must come of them.
  await expect(dialog.locator(".stay")).toHaveCount(1);
  await expect(dialog.locator(".stay")).toContainText("Ожидает подтверждения");

  // what was begun in another window holds nothing up here
  const other = await anna.context().newPage();
  // A page of the same context shares its storage with the first, so dates kept there could get in
  // the way of this one.
  await openCalendar(other, network);
  await choose(other, "2027-03-01", "2027-03-03");
  // the device keeps it a moment later: on a busy machine this proves less, and never fails
  await other.waitForTimeout(500);
  await choose(anna, "2027-04-01", "2027-04-02");
  await send.click();
  await expect(dialog.locator(".stay")).toHaveCount(2);
  await dialog.locator(".stay").last().getByRole("button", { name: "Отменить" }).click();
  await anna.locator(".question .danger").click();
  await expect(dialog.locator(".stay").last()).toContainText("Отменено");

  await boris.goto(`${service.address}/app#bookings`);
  // The second state belongs to the April stay that was cancelled above.
  await expect(boris.locator(".booking .state")).toHaveText(["Ожидает подтверждения", "Отменено"]);
  await boris.getByRole("button", { name: "Подтвердить заявку" }).click();
  await expect(boris.locator(".booking .state").first()).toHaveText("Подтверждено");
  await boris.getByRole("button", { name: "Календарь объекта" }).first().click();
  // The day of leaving, 2 February, stays free: January shows two busy nights and the next month
  // one.
  await expect(boris.locator(".month .busy")).toHaveText(["30 ×", "31 ×"]);
  await boris.getByRole("button", { name: "Следующий месяц" }).click();
  await expect(boris.locator(".month .busy")).toHaveText(["1 ×"]);
});
