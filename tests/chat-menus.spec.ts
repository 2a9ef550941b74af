/*
 * Plays a finger on Anna's phone and follows what she sets for a chat through the list, the
 * conversation and a reload. `hold` keeps the finger down until the menu is open and at rest, and
 * `press` then chooses in it by name. The `anna` fixture has already sent «Привет» and seen it
 * reach Boris, so the tests begin in a conversation with one message. For disappearing messages
 * the lifetime is shortened in the database, and both screens are watched until it runs out.
 */
import type { Locator, Page } from "@playwright/test";
import { expect } from "./service";
import { test as base } from "./two-people";

/** Anna, on a phone, and Boris at his desk set up the conversation that they have. */

const test = base.extend({
  // Extends the fixture of the same name. It asks for `boris` too, so his page is there even in a
  // test that doesn't name him.
  anna: async ({ anna, boris }, use) => {
    await write(anna, "Привет");
    await expect(boris.locator(".chat-row")).toContainText("Привет");
    await use(anna);
  },
});

async function write(page: Page, text: string): Promise<void> {
  await page.locator("#messageInput").fill(text);
  await page.locator("#sendForm [type=submit]").click();
  // Waits for the bubble, so the message is in the conversation when the caller goes on.
  await expect(bubble(page, text)).toBeVisible();
}

const bubble = (page: Page, text: string) => page.locator(".bubble", { hasText: text });
const row = (page: Page) => page.locator(".chat-row");
const back = (page: Page) => page.evaluate(() => window.quilbaBack?.());
/**
 * Looks inside the menu alone and for the full name, since the page behind it may have buttons
 * with similar words.
 */
const press = (page: Page, name: string) =>
  page.locator("#modal").getByRole("button", { name, exact: true }).click({ timeout: 10_000 });
/**
 * Gives the labels in the order of the icons. It reads them once, so a caller first waits until
 * the menu has closed.
 */
const marks = async (page: Page) => {
  const icons = row(page).locator(".row-meta [role=img]");
  return icons.evaluateAll((all) => all.map((icon) => icon.ariaLabel));
};

/** Holds something with a finger until its menu is there, and lets go. */
async function hold(page: Page, held: Locator, title: string): Promise<void> {
  const box = await held.boundingBox();
  // An ordinary tap lifts the finger at once. Here the touch is sent in two halves, through a
  // protocol session that Chromium alone offers.
  const touch = await page.context().newCDPSession(page);
  // The middle of the element: a box at x 20 that is 100 wide is touched at 70.
  const point = { x: (box?.x ?? 0) + (box?.width ?? 0) / 2, y: (box?.y ?? 0) + (box?.height ?? 0) / 2 };
  await touch.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [point] });
  await expect(page.getByRole("heading", { name: title })).toBeVisible();
  // The menu must have stopped moving, so that the finger is lifted over its final place.
  await page.locator("#modal").evaluate((sheet) => Promise.all(sheet.getAnimations().map((one) => one.finished)));
  await touch.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
}

test("what is set for a chat, in the list or inside, is there after a reload", async ({ anna }) => {
  await back(anna);
  await expect(row(anna)).toBeVisible();
  const wanted = ["Закреплено", "Избранное", "Звук отключён"];
  for (const [index, name] of ["Закрепить наверху", "В избранные чаты", "Без уведомлений"].entries()) {
    await hold(anna, row(anna), "Борис");
    // Holding the row must open the menu and not the chat as well.
    await expect(anna.locator(".messenger.open")).toHaveCount(0);
    await press(anna, name);
    await expect(anna.locator("#modal")).toBeHidden();
    // The marks add up in this order: after the second pass «Закреплено» and «Избранное» are
    // expected.
    expect(await marks(anna)).toEqual(wanted.slice(0, index + 1));
  }
  await row(anna).click();
  await anna.locator("#chatSettings").click();
  await press(anna, "Тема чата");
  await anna.getByRole("combobox", { name: "Тема чата" }).selectOption({ label: "Ночь" });
  await press(anna, "Сохранить");
  // The button names the present state, which the third pass in the list has set. So the setting
  // made outside is found inside.
  await press(anna, "Уведомления · без звука");
  await expect(anna.getByRole("combobox", { name: "Уведомления" })).toHaveValue("-1");
  await anna.getByRole("combobox", { name: "Уведомления" }).selectOption({ label: "Со звуком" });
  await press(anna, "Сохранить");
  await press(anna, "Ещё");
  // the server's mark; the one on the device follows
  await press(anna, "Убрать из избранных чатов");
  await press(anna, "Архивировать");
  await expect(anna.locator('[data-chat-action="archive"]')).toHaveText("Вернуть из архива");

  await anna.reload();
  // The reload comes back to the open chat, and its theme is there without being chosen again.
  await expect(anna.locator("#chatSpace")).toHaveAttribute("data-theme", "night");
  await back(anna);
  // The one chat is in the archive now, so the usual list has nothing to show.
  await expect(anna.locator(".inbox .empty")).toBeVisible();
  await anna.getByRole("button", { name: "Архив" }).click();
  await expect(row(anna)).toBeVisible();
  // Sound and favourites were changed back inside the chat; the pin was not touched and is left.
  expect(await marks(anna)).toEqual(["Закреплено"]);
  await anna.getByRole("button", { name: "Избранное" }).click();
  await expect(anna.locator("#modal")).toContainText("Избранных чатов пока нет.");
});

test("whoever holds a message and lets go over its menu has chosen nothing yet", async ({ anna }) => {
  const menu = anna.locator("#modal");
  for (let time = 0; time < 3; time += 1) {
    await hold(anna, bubble(anna, "Привет"), "Сообщение");
    // a press that was let through would have closed the menu, or opened the next step, by the next frames
    await anna.waitForTimeout(300);
    await expect(menu.getByRole("heading")).toHaveText("Сообщение");
    await press(anna, "Закрыть");
    // The next round needs a closed menu, otherwise its `hold` would find the old heading at once.
    await expect(menu).toBeHidden();
  }
  await hold(anna, bubble(anna, "Привет"), "Сообщение");
  // the finger's own press counts at once
  await press(anna, "Ответить");
  await expect(anna.locator("#replyComposer")).toContainText("Привет");
});

test("disappearing messages go for both, also from a device without a network", async ({ anna, boris, service }) => {
  await anna.locator("#chatSettings").click();
  await press(anna, "Ещё");
  await press(anna, "Исчезающие сообщения");
  await anna.getByRole("combobox", { name: "Исчезающие сообщения" }).selectOption({ label: "Через сутки" });
  await press(anna, "Сохранить");
  await press(anna, "Закрыть");
  // Boris is still in his list, and the banner stands inside the conversation.
  await row(boris).click();
  for (const page of [anna, boris]) await expect(page.locator("#ttlBanner")).toContainText("исчезают через 1 день.");

  // the day is over soon
  const lifetimeMs = 10_000;
  // The condition picks the chats where the setting is on. The message sent after this lives 10
  // seconds, and «Привет», sent before the setting, has to stay.
  service.change(({ run }) => run("update chats set ttl = ? where ttl > 0", lifetimeMs));
  await write(boris, "Код от подъезда 1408");
  await expect(bubble(anna, "1408")).toBeVisible();
  await back(anna);
  await expect(row(anna)).toContainText("1408");
  // From here the server can't tell Anna's page anything, so it has to notice the end of the
  // lifetime by itself.
  await anna.context().setOffline(true);
  await row(anna).click();
  await expect(bubble(anna, "1408")).toBeVisible();

  // Allows 20 seconds, twice the lifetime, for both pages.
  for (const page of [anna, boris]) await expect(bubble(page, "1408")).toHaveCount(0, { timeout: 2 * lifetimeMs });
  await expect(bubble(anna, "Привет")).toBeVisible();
  await back(anna);
  await expect(row(anna)).toContainText("Срок сообщения истёк");
  // Still without a network: what has expired must not come back from the device's storage.
  await anna.reload();
  await row(anna).click();
  await expect(bubble(anna, "Привет")).toBeVisible();
  await expect(bubble(anna, "1408")).toHaveCount(0);
  await anna.context().setOffline(false);
});
