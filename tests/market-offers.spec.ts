/*
 * Checks where an offer turns up outside the market: above the chats, in the strip of offers
 * nearby, and on the beauty screen. Boris publishes by a direct request and the database marks the
 * listing as featured, then Anna moves through the app by its hash routes without a reload. That
 * way the test can count the requests of one visit and compare heights before and after the offers
 * arrive.
 */
import type { Page } from "@playwright/test";
import { expect } from "./service";
import { test } from "./two-people";

/** Somebody offers something to beauty salons; the service answers with its id. */
const publish = (page: Page, title: string) =>
  page.evaluate(async (title) => {
    const form = {
      title,
      body: "Почти новый",
      price: "4200",
      category: "Бьюти",
      kind: "Продаю",
      publication_days: "14",
      seller_type: "personal",
      item_condition: "new",
      rental_period: "unspecified",
      audiences: ["salons"],
      product_group: "equipment",
      city: "Казань",
    };
    const options = { method: "POST", headers: { "content-type": "application/json" }, body: JSON.stringify(form) };
    const listing = (await (await fetch("/api/listings", options)).json()) as { id: string; error?: string };
    // A refusal arrives as JSON with `error`. Throwing it ends the test with the service's reason
    // and not with a missing id later on.
    if (listing.error) throw new Error(listing.error);
    return listing.id;
  }, title);

const go = (page: Page, route: string) =>
  page.evaluate((name) => {
    // Changing only the hash keeps the page and what it has already read, which a real navigation
    // would throw away.
    location.hash = name;
  }, route);

test("what Boris offers stands above Anna's chats, near her, and among the masters", async ({
  anna,
  boris,
  service,
}) => {
  const id = await publish(boris, "Стул мастера");
  // The feature ends 60,000,000 ms from now, which is 16 hours and 40 minutes, long after the
  // test.
  service.change(({ run }) => run("update listings set feature_expires = ? where id = ?", Date.now() + 60_000_000, id));
  await go(anna, "more");
  // The chats must be gone from the page first, so that returning to them reads the offers anew
  // and finds the one just published.
  await expect(anna.locator(".inbox")).toHaveCount(0);
  const reads: string[] = [];
  // Listening starts after the chats were left, so the list holds only what is read from their
  // next opening on.
  anna.on("request", (request) => request.url().includes("/api/listings") && reads.push(request.url()));
  await go(anna, "chats");
  const card = anna.locator(".chat-promotion");
  await expect(card).toContainText("Стул мастера");

  // a conversation and back: nothing is read again
  await anna.locator(".chat-row", { hasText: "Борис" }).click();
  await anna.locator("#quilbaFloatingNav button").click();
  await expect(card).toBeVisible();
  // The whole list is compared, so a second read after the way back from the conversation would
  // fail here.
  expect(reads).toEqual([expect.stringContaining("/api/listings?limit=12")]);

  const strip = anna.locator("#marketPeek");
  // Click and measurement happen in one call within the page, so no answer can arrive between
  // them. This is the strip's height while it still waits for its offers.
  const waitingHeight = await anna
    .getByRole("button", { name: "Предложения рядом" })
    .evaluate((button: HTMLElement) => {
      button.click();
      return document.querySelector<HTMLElement>("#marketPeek")?.offsetHeight;
    });
  await expect(strip).toContainText("Новые объявления · Казань");
  await expect(strip.locator("[data-listing]", { hasText: "Стул мастера" })).toBeVisible();
  // the chats below have stayed where they were
  expect(await strip.evaluate((offers: HTMLElement) => offers.offsetHeight)).toBe(waitingHeight);

  await card.click();
  const detail = anna.locator("#modal");
  await expect(detail).toContainText("Почти новый");
  await expect(anna.locator("#marketSearch")).toHaveCount(1);
  // the listing belongs to this press, not to the way back
  expect(new URL(anna.url()).search).toBe("");
  // Closes the listing, so that the same text in the dialog at the end can only come from opening
  // it again.
  await anna.keyboard.press("Escape");

  await go(anna, "beauty");
  await expect(anna.locator(".featured-card")).toContainText("Стул мастера");
  await anna.getByText("Заказать · товары поставщиков").click();
  const goods = anna.locator(".beauty-order .listing", { hasText: "Стул мастера" });
  // The button is looked up within the card of Boris's listing, as other goods may have one with
  // the same name.
  await goods.getByRole("button", { name: "Заказать / уточнить" }).click();
  await expect(detail).toContainText("Почти новый");
});

test("where nobody offers anything the way to all offers is in sight", async ({ anna, service }) => {
  // Empties the market for everybody, including the sample listings.
  service.change(({ run }) => run("delete from listings"));
  await go(anna, "more");
  await expect(anna.locator(".inbox")).toHaveCount(0);
  await go(anna, "chats");
  await anna.getByRole("button", { name: "Предложения рядом" }).click();
  await expect(anna.getByText("Пока нет объявлений в этой локации")).toBeVisible();
  // A ratio of 1 asks for the whole button to be in view, so one that is cut off at the edge
  // doesn't pass.
  await expect(anna.getByRole("button", { name: "Все предложения и поиск" })).toBeInViewport({ ratio: 1 });
});
