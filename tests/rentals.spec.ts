/*
 * Follows the booking of a flat by the night from both sides, the guest's calendar and the owner's
 * list. In the first journey Anna's requests pass through a network that can lose an answer, while
 * Boris reaches the service directly; the bookings that one step leaves decide the counts and
 * states expected later, so the order of steps matters. In the second, guests ask by plain
 * requests, and the owner confirms from two windows at once. All dates come from one common year
 * and the leap year after it, so that nights across New Year and 29 February can be counted.
 */
import type { Page } from "@playwright/test";
import { addListing } from "../bench/_listings";
import { dayName } from "../src/kit/formats";
import type { FaultyNetwork } from "./faulty-network";
import { expect, openApp } from "./service";
import { overBadLine, test } from "./two-people";

const flat = {
  kind: "Аренда",
  category: "Недвижимость",
  seller_type: "personal",
  item_condition: "unspecified",
  rental_period: "daily",
  audiences: [],
  publication_days: "30",
  title: "Студия у парка",
  body: "Светлая",
  price: "3500",
  city: "Казань",
  photos: [],
  allow_messages: true,
  allow_calls: true,
};

/** Two years that are still to come. */
const leapYear = Math.ceil((new Date().getFullYear() + 2) / 4) * 4;
/**
 * At least next year, so all dates lie ahead: 2026 gives 2028 and 2027, and 2027 gives 2032 and
 * 2031. Being the year before a leap year it has no 29 February, which the refused request in the
 * second test needs.
 */
const year = leapYear - 1;

/** Finds the flat in the market, and looks when it is free. */
async function openCalendar(page: Page, line: Pick<FaultyNetwork, "address">): Promise<void> {
  await openApp(page, line, "#market");
  await page.locator(".listing", { hasText: flat.title }).getByRole("button", { name: flat.title }).first().click();
  await page.getByRole("button", { name: "Даты и бронирование" }).click();
}

async function choose(page: Page, start: string, end: string): Promise<void> {
  await page.getByLabel("Заезд / начало").fill(start);
  await page.getByLabel("Выезд / конец").fill(end);
}

overBadLine(
  "a guest asks for nights although the answer is lost, and the owner confirms them",
  async ({ anna, boris, network, service }) => {
    const id = await boris.evaluate(async (form) => {
      const headers = { "content-type": "application/json" };
      const reply = await fetch("/api/listings", { method: "POST", headers, body: JSON.stringify(form) });
      return (await reply.json()).id as string;
    }, flat);
    await openCalendar(anna, network);
    const dialog = anna.locator("#modal");
    await expect(dialog.locator(".total")).toHaveText("3 500 ₽ за ночь");
    await choose(anna, `${year}-01-30`, `${year}-02-02`);
    // The day of departure is no night: the stay has the nights of the 30th, the 31st and the 1st,
    // so 3 × 3 500 = 10 500 ₽.
    await expect(dialog.locator(".total")).toHaveText("3 ночи · 10 500 ₽");

    // it arrives, and nobody hears of it
    network.next("POST /api/rental-bookings", "broken answer");
    const send = dialog.getByRole("button", { name: "Отправить заявку на бронь" });
    await send.click();
    await expect(dialog.locator(".form-error.error")).toContainText("Нет подтверждения");
    // the page was killed meanwhile
    await anna.goto("about:blank");
    await openCalendar(anna, network);
    // No dates were chosen on the new page, so the three nights must have outlived the old one.
    await expect(dialog.locator(".total")).toHaveText("3 ночи · 10 500 ₽");
    await send.click();
    await expect(dialog.locator(".total")).toHaveText("3 500 ₽ за ночь");
    // The first request was stored although its answer got lost; a repetition taken for a new
    // request would show a second stay here.
    await expect(dialog.locator(".stay")).toHaveCount(1);
    await expect(dialog.locator(".stay")).toContainText("Ожидает подтверждения");

    // the owner has changed his mind since she has looked: she hears of it, and her days stay
    await choose(anna, `${year}-05-01`, `${year}-05-03`);
    // Changed behind the open dialog, which still reckons with 3 500 ₽. The press books nothing at
    // the old price, and the same two nights then cost 2 × 4 000 = 8 000 ₽.
    service.change(({ run }) => run("update listings set price = 4000 where id = ?", id));
    await send.click();
    await expect(dialog.locator(".form-error.error")).toContainText("теперь 4 000 ₽ за ночь");
    await expect(dialog.locator(".total")).toHaveText("2 ночи · 8 000 ₽");
    await askFor(boris, id, `${year}-06-10`, `${year}-06-11`);
    // She asks for the nights of the 9th and 10th, and Boris holds the 10th. The 11th isn't marked
    // as busy, since he leaves that day.
    await choose(anna, `${year}-06-09`, `${year}-06-11`);
    await send.click();
    await expect(dialog.locator(".form-error.error")).toContainText("уже занята");
    await expect(dialog.locator(".month .busy")).toHaveText(["10 ×"]);

    // what was begun in another window holds nothing up here
    const other = await anna.context().newPage();
    await openCalendar(other, network);
    await choose(other, `${year}-03-01`, `${year}-03-03`);
    // the device keeps it a moment later: on a busy machine this proves less, and never fails
    await other.waitForTimeout(500);
    await choose(anna, `${year}-04-01`, `${year}-04-02`);
    await send.click();
    await expect(dialog.locator(".stay")).toHaveCount(2);
    await dialog.locator(".stay").last().getByRole("button", { name: "Отменить" }).click();
    await anna.locator(".question .danger").click();
    await expect(dialog.locator(".stay").last()).toContainText("Отменено");

    await boris.goto(`${service.address}/app#bookings`);
    // Number and order must both match: January, June, April is the order of asking, not of the
    // dates. The refused requests for May and June left no entry.
    await expect(boris.locator(".booking .state")).toHaveText([
      "Ожидает подтверждения",
      "Закрыто владельцем",
      "Отменено",
    ]);
    await boris.getByRole("button", { name: "Подтвердить заявку" }).click();
    await expect(boris.locator(".booking .state").first()).toHaveText("Подтверждено");
    await boris.getByRole("button", { name: "Календарь объекта" }).first().click();
    await expect(boris.locator(".month .busy")).toHaveText(["30 ×", "31 ×"]);
    await boris.getByRole("button", { name: "Следующий месяц" }).click();
    await expect(boris.locator(".month .busy")).toHaveText(["1 ×"]);
  },
);

/** As the calendar of the flat sends it. */
const askFor = (page: Page, listing: string, start: string, end: string) =>
  page.evaluate(
    async (stay) => {
      const options = { method: "POST", headers: { "content-type": "application/json" }, body: JSON.stringify(stay) };
      return (await fetch("/api/rental-bookings", options)).status;
    },
    { listing, start, end, requestId: crypto.randomUUID() },
  );

test("of two guests who want the same nights one stays, also when the owner confirms both at once", async ({
  anna,
  boris,
  browser,
  service,
}) => {
  const flat = service.change((all) => {
    const owner = all.one<{ id: string }>("select id from accounts where name = 'Борис'")?.id ?? "";
    const rental = { kind: "Аренда", category: "Недвижимость", rental_period: "daily" };
    return addListing(all, owner, { ...rental, title: "Студия у парка", price: 3500.55 });
  });
  const context = await browser.newContext();
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  await openApp(vera, service);

  // Both guests want the night of 1 January: Anna stays from 30 December for three nights, Vera
  // from 1 January for two. Both get 200, as a request that still waits for the owner doesn't
  // block the dates.
  expect(await askFor(anna, flat, `${year}-12-30`, `${leapYear}-01-02`)).toBe(200);
  expect(await askFor(vera, flat, `${leapYear}-01-01`, `${leapYear}-01-03`)).toBe(200);
  // the year has this night
  expect(await askFor(vera, flat, `${leapYear}-02-28`, `${leapYear}-03-01`)).toBe(200);
  expect(await askFor(vera, flat, `${year}-02-28`, `${year}-02-29`)).toBe(400);

  const windows = [boris, await boris.context().newPage()];
  const booking = (page: Page, start: string) => page.locator(".booking", { hasText: dayName(start) });
  for (const page of windows) {
    await openApp(page, service, "#bookings");
    await expect(page.locator(".booking")).toHaveCount(3);
  }
  // 3 × 3 500,55 = 10 501,65 ₽; the two nights of 28 and 29 February make 7 001,10 ₽.
  await expect(booking(boris, `${year}-12-30`)).toContainText("10 501,65 ₽");
  await expect(booking(boris, `${leapYear}-02-28`)).toContainText("7 001,1 ₽");
  const starts = [`${year}-12-30`, `${leapYear}-01-01`];
  // Each window confirms a different one of the two rival requests. Which of them wins is left
  // open: the counts below expect one of the two and the February stay as confirmed, and the loser
  // still waiting.
  await Promise.all(
    windows.map((page, place) =>
      booking(page, starts[place] ?? "")
        .getByRole("button", { name: "Подтвердить заявку" })
        .click(),
    ),
  );
  await booking(boris, `${leapYear}-02-28`).getByRole("button", { name: "Подтвердить заявку" }).click();
  await boris.reload();
  const states = boris.locator(".booking .state");
  await expect(states.filter({ hasText: "Подтверждено" })).toHaveCount(2);
  await expect(states.filter({ hasText: "Ожидает подтверждения" })).toHaveCount(1);
  await expect(booking(boris, `${leapYear}-02-28`).locator(".state")).toHaveText("Подтверждено");

  // the guest of the other nights is told so by the calendar
  await booking(boris, `${leapYear}-02-28`).getByRole("button", { name: "Календарь объекта" }).click();
  await expect(boris.locator(".month .busy")).toHaveText(["28 ×", "29 ×"]);
  await context.close();
});
