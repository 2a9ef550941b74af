/*
 * Follows one listing through edits from two windows of the same owner, a discount for those who
 * like it, and the end of its term. One window talks to the service directly and the other through
 * a network that can spoil answers. Both share one browser context and so one session, while Boris
 * has a context of his own and sees the listing as a stranger. The steps build on each other:
 * later prices, texts and the count of recipients come from earlier ones.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, test } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/**
 * Sends a request with the session of the given page, which must already be on the service's
 * address for the relative path to work. A refusal is thrown with the service's own text, so a
 * broken setup stops the test here and not at some later check.
 */
const post = (page: Page, path: string, body: object) =>
  page.evaluate(
    async ([path, body]) => {
      const reply = await fetch(`/api/${path}`, { method: "POST", body });
      if (!reply.ok) throw new Error(await reply.text());
      return (await reply.json()) as { id: string };
    },
    [path, JSON.stringify(body)] as const,
  );

/**
 * Title and body contain markup and a line break, which the checks below expect to see as plain
 * text.
 */
const flat = {
  requestId: "flat",
  kind: "Аренда",
  category: "Недвижимость",
  rental_period: "daily",
  price: "3500",
  title: "Студия <b>у парка</b>",
  body: "Тихо.\nОкна во двор.",
  seller_type: "personal",
  publication_days: "30",
  item_condition: "unspecified",
  product_group: "general",
  promotion_text: "",
  audiences: ["hotels"],
  photos: [],
  country: "Россия",
  city: "Казань",
  district: "",
  lat: null,
  lng: null,
  ad_requested: false,
};

test("two windows edit one listing, and a lost answer changes nothing twice", async ({ browser, service }) => {
  const network = await openFaultyNetwork(service);
  const context = await browser.newContext(phone);
  await service.signIn(context, "Анна");
  // Takes anything with an `address`, so the same steps open a window on the service or on the
  // faulty network.
  const open = async (address: Pick<typeof network, "address">) => {
    const page = await context.newPage();
    await openApp(page, address, "#market");
    return page;
  };
  const page = await open(service);
  const { id } = await post(page, "listings", flat);
  const other = await browser.newContext();
  await service.signIn(other, "Борис");
  const boris = await other.newPage();
  // Any page of the service will do here, as it only has to give the request below its origin.
  await boris.goto(`${service.address}/prices.html`);
  // This like makes Boris the one recipient of the discount that is worked out near the end.
  await post(boris, "listing-like", { listing: id, active: true });

  const first = await open(service);
  const second = await open(network);
  // Waits for the old price in the form. Both windows must have started from 3500 before either
  // saves, or there would be no conflict to test.
  const edit = async (window: Page) => {
    await window.locator(".listing-title", { hasText: "<b>у парка" }).click();
    await window.getByRole("button", { name: "Редактировать" }).click();
    await expect(window.getByLabel("Цена, ₽")).toHaveValue("3500");
  };
  const save = (window: Page) => window.getByRole("button", { name: "Сохранить изменения" }).click();
  await edit(first);
  await edit(second);

  network.next("POST /api/listings/edit", "broken answer");
  await second.getByLabel("Цена, ₽").fill("3600.5");
  await second.getByLabel("Кто размещает объект").selectOption("Риелтор");
  await save(second);
  await expect(second.locator("#marketEdit .form-error")).toContainText("Нет подтверждения от сервера");
  // The first save was stored, so this repeats an edit that already holds. It must end as a
  // success and not as a conflict with itself.
  await save(second);
  await expect(second.locator("#notice")).toHaveText("Изменения сохранены");
  await expect(second.locator("#modalBody")).toContainText("3 600,5 ₽");
  await openApp(boris, service, "#market");
  // Boris reads the listing from the service without the faulty network, which shows that the role
  // was really stored.
  await boris.locator(".listing-title", { hasText: "<b>у парка" }).click();
  await expect(boris.locator("#modalBody")).toContainText("Риелтор");

  await first.getByLabel("Описание").fill("Тихо, рядом пруд.");
  await first.getByLabel("Цена, ₽").fill("3700");
  // This window still starts from the price of 3500, while the service has 3600.5, so its save is
  // refused and its text stays in the form.
  await save(first);
  await expect(first.locator("#marketEdit .form-error")).toContainText("уже изменено в другом окне");
  await expect(first.getByLabel("Описание")).toHaveValue("Тихо, рядом пруд.");
  // whoever gives up sees what the other window has made of it
  await first.getByRole("button", { name: "Отмена" }).click();
  await first.locator(".question").getByRole("button", { name: "Закрыть" }).click();
  // The refused 3700 is gone, and the price stored by the other window is shown.
  await expect(first.locator("#modalBody .price")).toHaveText("3 600,5 ₽ / ночь");

  // each changes something else, and both changes hold
  for (const window of [first, second]) await window.getByRole("button", { name: "Редактировать" }).click();
  await first.getByLabel("Описание").fill("Тихо, рядом пруд.");
  await second.getByLabel("Кто размещает объект").selectOption("Собственник");
  // The first window stores its description. The second then saves a form that was opened before
  // that and still has the old description, so sending every field as its own change would undo
  // the first window's work.
  for (const window of [first, second]) {
    await save(window);
    await expect(window.locator("#marketEdit")).toHaveCount(0);
  }
  await expect(second.locator("#modalBody .description")).toHaveText("Тихо, рядом пруд.");
  await expect(second.locator("#modalBody .price")).toHaveText("3 600,5 ₽ / ночь");
  // Read from the database, since the page shows a label and not the stored value.
  const role = service.change(({ one }) => one("select property_role from listings where id = ?", id));
  expect(role).toEqual({ property_role: "owner" });

  // what a discount would cost is worked out for the new price
  await second.getByRole("button", { name: "Скидка для избранного" }).click();
  await second.getByLabel("Размер скидки").fill("10");
  await second.getByRole("button", { name: "Рассчитать рассылку" }).click();
  const quote = second.locator(".discount output");
  // Ten percent of 3600.5 is 360.05, which leaves 3240.45. A quote based on the first price of
  // 3500 would say 3150.
  await expect(quote).toContainText("«Студия <b>у парка</b>»: было 3 600,5 ₽, стало 3 240,45 ₽. Экономия 360,05 ₽.");
  await expect(quote).toContainText("1 получатель × 50 ₽ = 50 ₽");
  await second.locator(".discount [data-close]").click();

  // its term ends: nobody else sees it, and its owner learns what a new one takes
  service.change(({ run }) => run("update listings set published_until = 5 where id = ?", id));
  await boris.reload();
  // Waits until some listing is drawn, as the count of zero below would also hold on a page that
  // is still empty.
  await expect(boris.locator(".listing").first()).toBeVisible();
  await expect(boris.locator(".listing-title", { hasText: "<b>у парка" })).toHaveCount(0);
  await second.reload();
  // An expired listing has left the common list, so the owner finds it among his own, under its
  // state.
  await second.locator('.section-bar [data-market-tab="mine"]').click();
  await second.getByRole("button", { name: "Истёк срок · 1" }).click();
  await second.locator(".listing-title", { hasText: "<b>у парка" }).click();
  // A listing whose term has ended is offered to nobody, so there is no discount to send either.
  await expect(second.getByRole("button", { name: "Скидка для избранного" })).toHaveCount(0);
  await second.getByRole("button", { name: "Опубликовать повторно" }).click();
  await expect(second.getByRole("button", { name: "Оплата пока недоступна" })).toBeDisabled();
  await second.getByRole("button", { name: "Отмена" }).click();
  await context.close();
  await other.close();
  await network.close();
});
