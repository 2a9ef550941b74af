/*
 * Plays out what happens around one listing between its seller Boris and a buyer, Anna: replies,
 * comments, reviews, the choice of a buyer, and the closing. Data is set up by direct requests to
 * the service, while the steps under test go through the page. Where a test takes the `network`
 * fixture, Anna's page goes through it, and an answer is spoilt just before the press that should
 * lose it. The tests then check that what arrived isn't taken for unsent, and that what didn't
 * arrive is still in its field.
 */
import { expect, type Page } from "@playwright/test";
import { openApp } from "./service";
import { post, overBadLine as test } from "./two-people";

/**
 * The title contains markup on purpose: the tests look it up as visible text, so it is found only
 * if the page shows the tags as characters.
 */
const chair = {
  kind: "Продаю",
  category: "Товары",
  seller_type: "personal",
  item_condition: "used",
  audiences: [],
  rental_period: "unspecified",
  publication_days: "30",
  title: "Кресло <b>честерфилд</b>",
  body: "Кожа и бук",
  price: "18500",
  city: "Казань",
  photos: [],
  allow_messages: true,
  allow_calls: true,
};

const openListing = async (page: Page, title: string) => {
  await page.locator(".listing-title", { hasText: title }).click();
  // Reviews in the dialog show that the listing itself has been drawn, so callers can use its
  // fields at once.
  await expect(page.locator("#modal .reviews")).toBeVisible();
};

test("somebody answers with a price although the answer is lost, and the owner chooses him", async ({
  anna,
  boris,
  network,
  service,
}) => {
  // Sent from Boris's own page, so the relative address and his session apply.
  await boris.evaluate(async (form) => {
    const headers = { "content-type": "application/json" };
    await fetch("/api/listings", { method: "POST", headers, body: JSON.stringify(form) });
  }, chair);
  await openApp(anna, network, "#market");
  await openListing(anna, chair.title);
  const hers = anna.locator("#modal");
  await hers.getByLabel("Комментарий").fill("Какая ширина?");
  // The tags and the trailing space are both deliberate: Boris must later see the tags as plain
  // characters.
  await hers.getByLabel("Ваше предложение").fill("Заберу <i>сегодня</i> ");
  await hers.getByLabel("Цена, ₽").fill("17000.5");
  // it arrives, and nobody hears of it
  network.next("POST /api/listing-reply", "broken answer");
  await hers.getByRole("button", { name: "Отправить отклик" }).click();
  // The page can't know whether the reply was stored, so it may claim neither success nor refusal.
  await expect(hers.locator(".form-error.error")).toContainText("Нет подтверждения");
  // the page was killed meanwhile
  await anna.reload();
  await openListing(anna, chair.title);
  // After the reload the reply comes from the service, which proves that it was stored although
  // its answer was lost.
  await expect(hers.locator(".reply")).toContainText("Ожидает решения");
  // what was not sent is still there
  await expect(hers.getByLabel("Комментарий")).toHaveValue("Какая ширина?");
  network.next("POST /api/listing-comment", "broken answer");
  await hers.getByRole("button", { name: "Опубликовать комментарий" }).click();
  await expect(hers.locator(".form-error.error")).toContainText("Нет подтверждения");
  // The second press repeats a comment that may already be stored. The locator below has to match
  // a single entry, so a duplicate would fail the test.
  await hers.getByRole("button", { name: "Опубликовать комментарий" }).click();
  await expect(hers.locator(".listing-comments .entry")).toContainText("Какая ширина?");

  await hers.getByText("4 ★").click();
  // The line break at the end makes the typed text differ from the stored one, which matters for
  // the check of drafts at the exit.
  await hers.getByLabel("Ваш отзыв").fill("Быстро ответил\n");
  network.next("POST /api/listing-review", "broken answer");
  await hers.getByRole("button", { name: "Опубликовать отзыв" }).click();
  await expect(hers.locator("#reviewForm .form-error")).toContainText("Нет подтверждения");

  // what has arrived is no draft, though its answer was lost and the service has trimmed it
  await anna.goto(`${network.address}/account`);
  await anna.getByRole("button", { name: "Выйти здесь" }).click();
  await expect(anna.locator(".question")).toContainText("Всё отправлено.");

  await openApp(boris, service, "#chats");
  await openApp(boris, service, "#market");
  await openListing(boris, chair.title);
  const his = boris.locator("#modal");
  // One reply, although Anna was told that there was no confirmation.
  await expect(his.locator(".reply")).toHaveCount(1);
  // 17000.5 is shown as 17 000,5 ₽, with a comma and a grouped thousand.
  await expect(his.locator(".reply")).toContainText("Анна · 17 000,5 ₽Заберу <i>сегодня</i>");
  await his.getByRole("button", { name: "Выбрать" }).click();
  await expect(his.locator(".reply")).toContainText("Исполнитель выбран");
  // a second buyer comes, and the seller is reminded of the first
  const vera = await boris.context().browser()?.newContext();
  // `browser()` may return null, and without a browser there is no separate session for a third
  // person.
  if (!vera) throw new Error("no browser");
  await service.signIn(vera, "Вера");
  const second = await vera.newPage();
  await openApp(second, service, "#market");
  await openListing(second, chair.title);
  await second.locator("#modal").getByLabel("Ваше предложение").fill("Заберу завтра");
  await second.locator("#modal").getByLabel("Цена").fill("18000");
  await second.locator("#modal").getByRole("button", { name: "Отправить отклик" }).click();
  await expect(second.locator(".reply")).toContainText("Ожидает решения");
  await vera.close();
  // The dialog was opened before Vera replied, so it is closed and opened again to show her reply.
  await his.locator("[data-close]").first().click();
  await openListing(boris, chair.title);
  // The click needs exactly one matching button, so the reply chosen earlier must no longer offer
  // it.
  await his.getByRole("button", { name: "Выбрать" }).click();
  const question = boris.getByRole("dialog", { name: "Выбрать ещё одного?" });
  await expect(question).toContainText("уже выбран отклик: Анна");
  await question.getByRole("button", { name: "Отмена" }).click();
  // Cancelling the question leaves Vera's reply undecided.
  await expect(his.locator(".reply", { hasText: "Вера" })).toContainText("Ожидает решения");
  await his.getByRole("button", { name: "Снять с публикации" }).click();
  await expect(his).toBeHidden();
  await expect(boris.locator(".listing-title", { hasText: chair.title })).toBeHidden();

  // what was agreed outlives the closing
  await boris.getByRole("button", { name: "Мои", exact: true }).click();
  // The listing has left the open market, so its owner reaches it through his own closed ones.
  await boris.getByRole("button", { name: "Снятые · 1" }).click();
  await openListing(boris, chair.title);
  await his.getByRole("button", { name: "Подтвердить выполнение" }).click();
  const first = his.locator(".reply", { hasText: "Анна" });
  await expect(first).toContainText("Выполнено");
  await first.getByRole("button", { name: "Переписка" }).click();
  await expect(boris.locator("#messageInput")).toBeVisible();
});

test("a reply follows the price until somebody types one, and its text isn't lost in silence with the listing", async ({
  anna,
  boris,
  service,
}) => {
  // The id is kept because the edit and the closing below go straight to the service, behind the
  // back of Anna's page.
  const { id } = await post(boris, "listings", chair);
  await openApp(anna, service, "#market");
  await openListing(anna, chair.title);
  const hers = anna.locator("#modal");
  const [offer, price] = [hers.getByLabel("Ваше предложение"), hers.getByLabel("Цена, ₽")];
  await offer.fill("Заберу сегодня");
  await hers.locator("[data-close]").first().click();
  const { title, body } = chair;
  // `expected` holds the values that the edit starts from. The old price is a number there, while
  // the new one is text as a form would send it.
  await post(boris, "listings/edit", { id, title, body, price: "15000", expected: { title, body, price: 18_500 } });
  await openListing(anna, chair.title);
  await expect(offer).toHaveValue("Заберу сегодня");
  // Anna has typed a text but no price, so the field moves from 18500 to the new 15000. Once she
  // types 14000, that value survives closing and opening.
  await expect(price).toHaveValue("15000");
  await price.fill("14000");
  await hers.locator("[data-close]").first().click();
  await openListing(anna, chair.title);
  await expect(price).toHaveValue("14000");

  // Anna's dialog is still open, so she learns of the closing only from the refusal of her reply.
  await post(boris, "listings/close", { id });
  await hers.getByRole("button", { name: "Отправить отклик" }).click();
  await expect(hers.locator(".form-error.error")).toContainText("снято с публикации");
  await expect(offer).toHaveValue("Заберу сегодня");
  await hers.locator("[data-close]").first().click();
  // Closing the dialog would now lose the text for good, so the page asks first and she confirms.
  await anna.locator(".question").getByRole("button", { name: "Закрыть" }).click();
  // nobody can find back to that text, so an exit doesn't ask for it
  await anna.goto(`${service.address}/account`);
  await anna.getByRole("button", { name: "Выйти здесь" }).click();
  await expect(anna.locator(".question")).toContainText("Всё отправлено.");
});

test("a review that was taken back after a lost answer stays taken back, also after a reload", async ({
  anna,
  boris,
  network,
}) => {
  const { id } = await post(boris, "listings", chair);
  // With a review already stored, the form offers to update it, which is the button that the test
  // looks for.
  await post(anna, "listing-review", { listing: id, rating: 4, body: "Быстро ответил" });
  await openApp(anna, network, "#market");
  await openListing(anna, chair.title);
  const [review, save] = [anna.getByLabel("Ваш отзыв"), anna.getByRole("button", { name: "Обновить отзыв" })];
  await review.fill("Торгуется");
  network.next("POST /api/listing-review", "broken answer");
  await save.click();
  await expect(anna.locator(".reviews .form-error")).toContainText("Нет подтверждения");
  // This is the text that the page first loaded, but the service now holds the other one.
  // Comparing with the first text would wrongly find nothing to save.
  await review.fill("Быстро ответил");
  // the listing is read anew, and has what was taken back
  await anna.locator("[data-listing-like]").click();
  // The entry shows what the service has stored, and the field beside it must keep what Anna
  // typed.
  await expect(anna.locator(".reviews .entry")).toContainText("Торгуется");
  await expect(review).toHaveValue("Быстро ответил");
  await anna.reload();
  await openListing(anna, chair.title);
  await expect(review).toHaveValue("Быстро ответил");
  // The save has to send the old text again, and the entry then follows it.
  await save.click();
  await expect(anna.locator(".reviews .entry")).toContainText("Быстро ответил");
});
