/*
 * Has people share their place in a chat, and checks what the other side sees and what the service
 * keeps once the sharing ends. The helpers build on one another: a position is set for the
 * browser, then the attachment menu, the sharing dialog and the start button are gone through. The
 * tests go on to move, stop, cut the network, reload the page or lose an answer, and look at the
 * other person's card or at the live_places rows. The last one opens a service of its own, with
 * settings for a map.
 */
import type { BrowserContext, Page } from "@playwright/test";
import { countCard } from "../service/groups/chat-cards";
import { openMapScript } from "./map-script";
import { expect, openApp, TestService } from "./service";
import { overBadLine, test } from "./two-people";

const kazan = { latitude: 55.79, longitude: 49.12, accuracy: 15 };

async function standIn(context: BrowserContext, place = kazan): Promise<void> {
  // Permission and position belong to the browser context, so they outlast a reload, and two
  // people can stand in different places only with a context each.
  await context.grantPermissions(["geolocation"]);
  await context.setGeolocation(place);
}

async function openPlaces(page: Page): Promise<void> {
  await page.locator("#attachFile").click();
  await page.getByRole("button", { name: "Местоположение" }).click();
}

async function openSharing(page: Page): Promise<void> {
  await openPlaces(page);
  await page.getByRole("button", { name: "Делиться местоположением на время" }).click();
}

async function share(page: Page): Promise<void> {
  await openSharing(page);
  await page.getByRole("button", { name: "Начать передачу геопозиции" }).click();
  // The stop button shows that the sharing is under way on this screen. Callers move, reload or
  // cut the network right after this, so share must not return earlier.
  await expect(own(page).getByRole("button", { name: "Остановить передачу" })).toBeVisible();
}

const own = (page: Page) => page.locator(".mine .chat-live-location-card");
const theirs = (page: Page) => page.locator(".bubble:not(.mine) .chat-live-location-card");
const link = (card: ReturnType<typeof own>) => card.getByRole("link", { name: "Посмотреть точку" });

test("two people share their places, follow each other, and stop", async ({ anna, boris, service }) => {
  test.slow();
  await standIn(anna.context());
  await share(anna);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  // The link puts longitude before latitude and writes six decimals, so 55.79 and 49.12 become
  // 49.120000,55.790000.
  await expect(link(theirs(boris))).toHaveAttribute("href", /pt=49\.120000,55\.790000/);
  await standIn(boris.context(), { ...kazan, latitude: 55.7 });
  await share(boris);
  await expect(theirs(anna)).toContainText("Последняя полученная точка");

  // on the way
  await anna.context().setGeolocation({ ...kazan, latitude: 55.8 });
  await expect(link(theirs(boris))).toHaveAttribute("href", /pt=49\.120000,55\.800000/, { timeout: 15_000 });

  // a closed app tells nothing more
  await boris.close();
  // Moves the last update back by 40000 instead of waiting for the point to grow old. Inside this
  // callback own is the database and hides the card helper of the same name.
  service.change((own) => {
    own.run("update live_places set updated = updated - 40000");
    for (const { id } of own.all<{ id: string }>("select id from chats")) countCard(own, id, "places");
  });
  await expect(theirs(anna)).toContainText("Точка давно не обновлялась.", { timeout: 10_000 });

  await own(anna).getByRole("button", { name: "Остановить передачу" }).click();
  await expect(own(anna)).toContainText("Передача завершена");
  const points = service.change(({ all }) => all("select lat from live_places where stopped = 1"));
  // Two people shared, but one row is expected: closing the app is no stop, so only the pressed
  // button marks a row. The latitude must be gone as well, not merely flagged.
  expect(points).toEqual([{ lat: null }]);
});

test("a stop without a network holds here at once, and reaches the others at the next connection", async ({
  anna,
  boris,
}) => {
  test.slow();
  await standIn(anna.context());
  await share(anna);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  await expect(link(theirs(boris))).toBeVisible();

  const waiting = "Подтверждение сервера ожидает подключения.";
  await anna.context().setOffline(true);
  await own(anna).getByRole("button", { name: "Остановить передачу" }).click();
  await expect(own(anna)).toContainText(waiting);
  // The reload shows that the waiting stop is kept on the device and not just in the memory of the
  // page. It happens offline, so the app has to open without the network too.
  await anna.reload();
  await expect(own(anna)).toContainText(waiting);
  await expect(link(own(anna))).toHaveCount(0);
  // The service hasn't heard of the stop yet, so the other person still has the link to the point.
  await expect(link(theirs(boris))).toBeVisible();

  await anna.context().setOffline(false);
  await expect(theirs(boris)).toContainText("Передача завершена", { timeout: 15_000 });
  await expect(link(theirs(boris))).toHaveCount(0);
  await expect(own(anna)).toContainText("Передача завершена");
});

test("what was shared when the page closed is followed again by the next one", async ({ anna, boris }) => {
  test.slow();
  await standIn(anna.context());
  await share(anna);
  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  // Nobody presses stop before the page goes. The position changes only after the reload, so 55.9
  // can have been sent by the new page alone.
  await anna.reload();
  await anna.context().setGeolocation({ ...kazan, latitude: 55.9 });
  await expect(link(theirs(boris))).toHaveAttribute("href", /55\.900000/, { timeout: 20_000 });
});

for (const [answer, fault] of [
  ["has not come yet", "no answer"],
  ["was lost", "broken answer"],
] as const) {
  overBadLine(
    `whoever closes the dialog while the answer ${answer} isn't seen any more`,
    async ({ anna, service, network }) => {
      const places = () => service.change(({ all }) => all("select hours, stopped, lat from live_places"));
      await standIn(anna.context());
      await openSharing(anna);
      await anna.getByLabel("Как долго делиться геопозицией").selectOption("8 ч");
      network.next("POST /api/chat-live-locations", fault);
      await anna.getByRole("button", { name: "Начать передачу геопозиции" }).click();
      // The service has stored the sharing although the page has no confirmation of it. This must
      // be seen before the dialog is closed, or the last check would not prove that a running
      // sharing was ended.
      await expect.poll(places).toEqual([{ hours: 8, stopped: 0, lat: 55.79 }]);
      if (fault === "broken answer") await expect(anna.getByText("Нет подтверждения от сервера.")).toBeVisible();
      await anna.keyboard.press("Escape");
      await expect(anna.locator("dialog[open]")).toHaveCount(0);
      // The same single row must now be stopped and without its latitude, though the page was
      // never told that the sharing had begun.
      await expect.poll(places).toEqual([{ hours: 8, stopped: 1, lat: null }]);
    },
  );
}

test("a place is chosen on the map, and goes into the message as a link", async ({ page, context }) => {
  const maps = await openMapScript("ключ");
  // The key and the address of the map script are settings given when a service opens, so the
  // shared fixture can't be used here. For the same reason this test closes both servers itself,
  // even after a failure.
  const service = await TestService.open(undefined, { MAP_KEY: "ключ", MAP_API: maps.address });
  try {
    // Both sign-ins use one context, so their order matters: the app opens for the later one, and
    // the earlier one leaves an account to be found among the people.
    await service.signIn(context, "Борис");
    await service.signIn(context, "Анна");
    await standIn(context);
    await openApp(page, service, "#people");
    await page.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
    await openPlaces(page);
    await page.getByRole("button", { name: "Выбрать на карте" }).click();
    await expect(page.locator(".place-map .center")).toHaveText("37.6176 55.7558 × 10");
    await page.getByRole("button", { name: "Текущее местоположение" }).click();
    await expect(page.locator(".place-map .center")).toHaveText("49.12 55.79 × 16");
    await page.locator(".place-map").click();
    // The text of the centre reads longitude, latitude and zoom. A press on this map gives a point
    // 0.1 further on both axes: from 49.12 55.79 to 49.22 55.89, which the message then carries
    // with the zoom of 16.
    await expect(page.getByRole("img", { name: "Выбранная точка" })).toHaveAttribute("title", "49.22 55.89");
    await page.getByRole("button", { name: "Прикрепить выбранную точку" }).click();
    await expect(page.locator("#messageInput")).toHaveValue(/^Местоположение: https:.*pt=49\.220000,55\.890000&z=16$/);

    await openApp(page, service, "#places");
    await page.getByRole("button", { name: "Показать встроенную карту" }).click();
    await expect(page.locator(".places [role=status]")).toContainText("Обзорная карта Москвы.");
    await expect(page.locator(".place-map .center")).toContainText("× 12");
    // Two maps were shown in this test, yet the script may be asked for just once. The key has
    // letters outside ASCII and must arrive percent-encoded.
    expect(maps.asked).toEqual([`/v3/?apikey=${encodeURIComponent("ключ")}&lang=ru_RU`]);
  } finally {
    await service.close();
    maps.close();
  }
});
