/*
 * Checks conversations through what both sides see: receipts, answers, reactions, edits and
 * deletions, a slow or closed line, and texts that could be taken for markup. Small helpers find a
 * message by its text, send one, or press through its menu. Within a test the messages pile up, so
 * later steps lean on the texts and the order that earlier ones left behind. The slow-line test
 * brings its own network and reopens the app over it.
 */
import type { Locator, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp } from "./service";
import { test as base } from "./two-people";

/** Two people write to each other, each in a browser of his own. */

const test = base.extend({
  // Narrows the shared fixture: a test starts when the input has the focus, so the conversation is
  // already open on this side. The other side still has to press the row in the list.
  anna: async ({ anna }, use) => {
    await expect(anna.locator("#messageInput")).toBeFocused();
    await use(anna);
  },
});
test.use({ device: {} });

/**
 * Finds by a part of the text, so «Второе» still matches after the edit to «Второе, исправленное».
 * A quote inside an answer counts as text of its bubble, too.
 */
const bubble = (page: Page, text: string): Locator => page.locator(".bubble", { hasText: text });
const texts = (page: Page): Locator => page.locator(".message-text");
const tick = (page: Page, text: string): Locator => bubble(page, text).locator(".message-receipt");
const row = (page: Page): Locator => page.locator(".chat-row");

async function write(page: Page, text: string): Promise<void> {
  await page.locator("#messageInput").fill(text);
  await page.locator("#sendForm [type=submit]").click();
  // The emptied input shows that the message was taken. Without this wait the next one could be
  // filled in too early.
  await expect(page.locator("#messageInput")).toHaveValue("");
}

/** Opens the menu of a message and presses one thing after another in it. */
async function choose(page: Page, text: string, ...presses: string[]): Promise<void> {
  await bubble(page, text).locator("[data-message-menu]").click();
  for (const selector of presses) await page.locator(`#modal ${selector}`).click();
}

test("a conversation looks the same on both sides, also after a reload", async ({ anna, boris }) => {
  await test.step("what was sent counts as unread until it is read", async () => {
    await write(anna, "Первое");
    await write(anna, "Второе");
    await expect(row(boris).locator(".unread")).toHaveText("2");
    await expect(row(boris).locator("small")).toHaveText("Второе");
    // The receipt goes from accepted by the server to read, and it changes when the other side
    // opens the conversation.
    await expect(tick(anna, "Второе")).toHaveAccessibleName("Принято сервером");
    await row(boris).click();
    await expect(texts(boris)).toHaveText(["Первое", "Второе"]);
    await expect(row(boris).locator(".unread")).toHaveCount(0);
    await expect(tick(anna, "Второе")).toHaveAccessibleName("Прочитано");
  });

  await test.step("what arrives behind an open menu is delivered, and read when that closes", async () => {
    // With no presses given, the menu stays open and covers the conversation.
    await choose(boris, "Первое");
    // The sixty extra lines also make the conversation so long that the first message is out of
    // sight in the next step.
    await write(anna, `Длинное${"\nстрока".repeat(60)}`);
    await expect(tick(anna, "Длинное")).toHaveAccessibleName("Доставлено в приложение получателя");
    await boris.locator("[data-close]").click();
    await expect(tick(anna, "Длинное")).toHaveAccessibleName("Прочитано");
  });

  await test.step("an answer leads to its original", async () => {
    await choose(boris, "Первое", '[data-msg="reply"]');
    await expect(boris.locator("#replyComposer")).toContainText("Ответ: Анна");
    await expect(boris.locator("#messageInput")).toBeFocused();
    await write(boris, "Это ответ");
    const answer = bubble(anna, "Это ответ");
    await expect(answer).toBeInViewport();
    // The first bubble is taken by its place, since the answer quotes «Первое» and a search by
    // text would now find two.
    const original = anna.locator(".bubble").first();
    await expect(original).not.toBeInViewport();
    await answer.locator(".reply-quote", { hasText: "Первое" }).click();
    await expect(original).toBeInViewport();
  });

  await test.step("reactions, edits and deletions reach the other one", async () => {
    await choose(boris, "Второе", '[data-reaction="❤️"]');
    await expect(bubble(anna, "Второе").locator(".message-reaction-summary")).toHaveText("❤️ 1");
    await choose(anna, "Второе", '[data-msg="edit"]');
    await anna.locator("#modal textarea").fill("Второе, исправленное");
    await anna.locator("#modal [type=submit]").click();
    await expect(bubble(boris, "Второе, исправленное")).toContainText("изменено");
    // The second press answers the question whether to delete.
    await choose(anna, "Длинное", '[data-msg="delete"]', ".primary");
    await expect(texts(boris).nth(2)).toHaveText("Сообщение удалено");
    // Deleting leaves a placeholder on both sides, while hiding takes it away on one side. Of four
    // messages Boris keeps three and Anna still has four.
    await choose(boris, "Сообщение удалено", '[data-msg="hide"]', ".primary");
    await expect(texts(boris)).toHaveCount(3);
  });

  const common = ["Первое", "Второе, исправленное"];
  for (const [page, expected] of [
    [anna, [...common, "Сообщение удалено", "Это ответ"]],
    [boris, [...common, "Это ответ"]],
  ] as const) {
    // After the reload nothing is left of what the page had in memory, so both sides must get the
    // same state from what was kept.
    await page.reload();
    await expect(texts(page)).toHaveText(expected);
    await expect(bubble(page, "Второе").locator(".message-reaction-summary")).toHaveText("❤️ 1");
    await expect(bubble(page, "Второе")).toContainText("изменено");
    await expect(bubble(page, "Это ответ").locator(".reply-quote")).toContainText("Первое");
    await expect(row(page).locator("small")).toHaveText("Это ответ");
    await expect(row(page).locator(".unread")).toHaveCount(0);
  }
  await expect(tick(anna, "Второе")).toHaveAccessibleName("Прочитано");
  await expect(tick(boris, "Это ответ")).toHaveAccessibleName("Прочитано");
});

test("on a slow line a press is heard at once, and taken back when it was in vain", async ({ anna, service }) => {
  // The first message goes over the good line. The app is then opened again over the network that
  // the test can slow down.
  await write(anna, "Первое");
  await expect(tick(anna, "Первое")).toBeVisible();
  const network = await openFaultyNetwork(service);
  await openApp(anna, network);
  await row(anna).click();
  const reactions = bubble(anna, "Первое").locator(".message-reaction-summary");
  await expect(texts(anna)).toHaveText(["Первое"]);
  network.delayMs = 5000;
  // An answer takes 5000 ms and these checks wait 3000 ms, so they pass if the page shows the
  // change before the service has answered.
  const atOnce = { timeout: 3000 };

  await choose(anna, "Первое", '[data-reaction="❤️"]');
  await expect(reactions).toHaveText("❤️ 1", atOnce);
  await anna.locator("#messageInput").fill("Второе");
  await anna.locator("#messageInput").press("Enter");
  await expect(texts(anna)).toHaveText(["Первое", "Второе"], atOnce);

  await choose(anna, "Первое", '[data-msg="edit"]');
  await anna.locator("#modal textarea").fill("Исправлено");
  await anna.locator("#modal [type=submit]").click();
  // The dialog of an edit may stay until the slow answers are in, hence the long wait. Once it is
  // closed, the new text has to be there at once.
  await expect(anna.locator("#modal")).toBeHidden({ timeout: 20_000 });
  await expect(texts(anna).first()).toHaveText("Исправлено", atOnce);

  network.delayMs = 0;
  // Now the request for a reaction fails. The new one has to go and the earlier heart has to come
  // back, along with a notice.
  network.closed = "POST /api/message-action";
  await choose(anna, "Исправлено", '[data-reaction="👎"]');
  await expect(anna.locator("#notice")).toContainText(/Нет подтверждения|Не удалось связаться с сервером/);
  await expect(bubble(anna, "Исправлено").locator(".message-reaction-summary")).toHaveText("❤️ 1");
  await network.close();
});

/**
 * Each text tries something else: markup that would change the title if it ran, joined emoji,
 * writing from right to left, white space, great length, and links among brackets and punctuation.
 */
const written = {
  markup: `<img src="x" onerror="document.title='ran'"><script>document.title='ran'</script> &amp; <b>&lt;</b>`,
  emoji: "👩‍👩‍👧‍👦 🏴‍☠️ ❤️ 🇰🇿 é",
  rightToLeft: "שלום, עולם! 123 (ABC) مرحبا",
  spaces: "  отступ\n\n\tи строка",
  long: "Ж".repeat(4000),
  links:
    "(https://ru.wikipedia.org/wiki/Ключ_(значения)), https://a.example/?a=1&b=[2]. javascript:document.title='ran'",
};

test("messages are shown as they were written, and nothing in them runs", async ({ anna, boris }) => {
  for (const text of Object.values(written)) await write(anna, text);
  await row(boris).click();
  for (const page of [anna, boris]) {
    // Reading all texts at once doesn't wait, so the count has to be awaited first.
    await expect(texts(page)).toHaveCount(Object.keys(written).length);
    // White space at the ends is cut off: «  отступ» loses its two spaces, while the line breaks
    // and the tab inside stay.
    expect(await texts(page).allTextContents()).toEqual(Object.values(written).map((text) => text.trim()));
  }
  const links = boris.locator(".message-text a");
  // The bracket that belongs to the address stays and the one around it goes, as do the comma and
  // the full stop. The address with the script scheme doesn't become a link.
  expect(await links.allTextContents()).toEqual([
    "https://ru.wikipedia.org/wiki/Ключ_(значения)",
    "https://a.example/?a=1&b=[2]",
  ]);

  // The titles are kept here and compared at the end, after the markup has gone through the pin,
  // the preview and the quote.
  const titles = [await anna.title(), await boris.title()];
  await choose(boris, "<img", '[data-msg="pin"]');
  await expect(boris.locator("#pinnedMessages")).toContainText("<img");
  await boris.locator("#pinnedMessages button").click();
  expect(await boris.locator("#modal blockquote").textContent()).toBe(written.markup);
  await boris.locator('#modal [data-msg="reply"]').click();
  await write(boris, "Что это?");
  await expect(bubble(anna, "Что это?").locator(".reply-quote")).toContainText("<img");
  await expect(row(boris)).toContainText("Что это?");
  await choose(boris, written.long, '[data-msg="reply"]');
  await write(boris, "Ого");
  const quote = bubble(anna, "Ого").locator(".reply-quote");
  // The quote holds the whole text of 4000 letters, and its height must stay small nevertheless.
  await expect(quote).toContainText(written.long);
  // its beginning tells which one is meant
  expect((await quote.boundingBox())?.height).toBeLessThan(120);
  // The markup must be there as text, so the conversation may hold no image or script element.
  for (const page of [anna, boris]) expect(await page.locator("#chatSpace :is(img, script)").count()).toBe(0);
  expect([await anna.title(), await boris.title()]).toEqual(titles);
});
