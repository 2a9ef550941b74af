import type { Page } from "@playwright/test";
import { addListing } from "../bench/_listings";
import { expect, openApp, untilInstalled } from "./service";
import { post, test } from "./two-people";

const hour = 3_600_000;
const tomorrow = Date.now() + 24 * hour;
/** As the fields of a form have it: the browsers live in Moscow. */
const local = (ms: number) => new Date(ms + 3 * hour).toISOString().slice(0, 16);
const day = (days: number) => local(Date.now() + days * 24 * hour).slice(0, 10);

const go = (page: Page, route: string) =>
  page.evaluate((name) => {
    location.hash = name;
  }, route);

/** What stands in somebody's calendar when he looks at it again. */
async function expectEntries(page: Page, titles: string[]): Promise<void> {
  await page.evaluate(() => void document.dispatchEvent(new Event("visibilitychange")));
  await expect(page.locator(".event h3")).toHaveText(titles);
}

test("events, stays and notes of three people stand in the right calendars, and leave them", async ({
  anna,
  boris,
  browser,
  service,
}) => {
  test.slow();
  const context = await browser.newContext({ locale: "ru-RU", timezoneId: "Europe/Moscow" });
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  await openApp(vera, service);
  await untilInstalled(vera);

  // a walk that Anna organises, and Boris and Vera join
  const form = { title: "Поход", topic: "Лес", format: "Чат", access: "open", description: "В субботу" };
  const { id: group } = await post(anna, "groups", { ...form, requestId: "g1" });
  for (const page of [boris, vera]) await post(page, "groups/join", { group });
  const walk = {
    id: "walk",
    title: "Прогулка",
    location: "",
    description: "",
    startsAt: tomorrow,
    endsAt: tomorrow + hour,
  };
  await post(anna, "chat-events", { action: "create", scope: "group", target: group, ...walk });
  for (const page of [boris, vera]) await post(page, "chat-events", { action: "respond", id: "walk", status: "going" });

  // Vera stays at Boris's from the day after tomorrow
  const flat = service.change((all) => {
    const owner = all.one<{ id: string }>("select id from accounts where name = 'Борис'")?.id ?? "";
    const rental = { kind: "Аренда", category: "Недвижимость", rental_period: "daily" };
    return addListing(all, owner, { ...rental, title: "Студия", price: 3500 });
  });
  await post(vera, "rental-bookings", { listing: flat, start: day(3), end: day(5), requestId: "r1" });
  await go(boris, "bookings");
  await boris.getByRole("button", { name: "Подтвердить заявку" }).click();
  await expect(boris.locator(".booking .state")).toHaveText("Подтверждено");

  // work takes the time of the walk: only what one has written down oneself is in the way
  await go(boris, "calendar");
  await boris.getByRole("button", { name: "Событие" }).click();
  await boris.getByLabel("Название").fill("Смена");
  await boris.getByLabel("Начало").fill(local(tomorrow - hour));
  await boris.getByLabel("Конец").fill(local(tomorrow + hour));
  await boris.getByRole("button", { name: "Сохранить", exact: true }).click();

  // a note with a date is written without a network, and arrives
  await go(vera, "notebook");
  await vera.getByRole("button", { name: "Добавить тему" }).click();
  await vera.locator("#modal input:visible").first().fill("Дела");
  await vera.locator("#modal [type=submit]").click();
  await expect(vera.locator("#modal")).toBeHidden();
  await context.setOffline(true);
  await vera.locator("[data-note-action=new-note]").click();
  await vera.getByLabel("Текст").fill("Собрать рюкзак");
  await vera.getByLabel("Добавить в календарь").check();
  await vera.getByLabel("Дата и время").fill(local(tomorrow - 2 * hour));
  await vera.getByRole("button", { name: "Сохранить", exact: true }).click();
  await expect(vera.locator(".unsent")).toContainText("Собрать рюкзак");
  await context.setOffline(false);
  await expect(vera.locator(".notes .note")).toContainText("Собрать рюкзак", { timeout: 40_000 });

  for (const page of [anna, vera]) await go(page, "calendar");
  const stay = ["Заезд: Студия", "Выезд: Студия"];
  await expectEntries(anna, ["Прогулка"]);
  await expectEntries(boris, ["Смена", "Прогулка", ...stay]);
  await expectEntries(vera, ["Собрать рюкзак", "Прогулка", ...stay]);

  // the note is done: its way leads into the notebook, and it leaves the calendar
  await vera.getByRole("button", { name: "Открыть заметку" }).click();
  await expect(vera.getByLabel("Текст")).toHaveValue("Собрать рюкзак");
  await vera.getByRole("button", { name: "Закрыть" }).click();
  await vera.getByRole("button", { name: "В архив" }).click();
  await expect(vera.getByText("Заметок нет")).toBeVisible();
  await go(vera, "calendar");
  await expectEntries(vera, ["Прогулка", ...stay]);

  // her time in the group is over; nobody else's is
  service.change(({ run }) =>
    run(
      "update members set expires = 1 where chat = ? and account = (select id from accounts where name = 'Вера')",
      group,
    ),
  );
  await expectEntries(vera, stay);
  await go(vera, "bookings");
  await vera.getByRole("button", { name: "Отменить бронирование" }).click();
  await vera.locator(".question").getByRole("button", { name: "Отменить бронирование" }).click();
  await expect(vera.locator(".booking .state")).not.toHaveText("Подтверждено");
  await go(vera, "calendar");
  await expect(vera.getByText("Календарь пуст")).toBeVisible();
  await expectEntries(boris, ["Смена", "Прогулка"]);

  await post(anna, "chat-events", { action: "cancel", id: "walk" });
  await expectEntries(boris, ["Смена"]);
  await expectEntries(anna, []);
  // without a network the device tells the same
  await boris.context().setOffline(true);
  await boris.reload();
  await expect(boris.locator(".event h3")).toHaveText(["Смена"]);
  await context.close();
});
