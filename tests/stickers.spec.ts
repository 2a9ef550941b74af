/*
 * Takes a picture from one person's emoji and sticker panel to another person's own stickers. Анна
 * sends a text with an emoji and a sticker, then Борис saves the received picture and attaches it
 * to a message of his own.
 */
import { card, press } from "./recordings";
import { expect } from "./service";
import { test } from "./two-people";

test("emoji, stickers and a photo that becomes one", async ({ anna, boris }) => {
  await anna.locator("#messageInput").fill("Доброе утро, !");
  // The caret moves in front of the exclamation mark, so the emoji must land at the caret and not
  // at the end.
  await anna.locator("#messageInput").press("ArrowLeft");
  await press(anna, "Прикрепить файл");
  await press(anna, "Эмодзи");
  // now the tab
  await anna.locator(".stickers").getByRole("button", { name: "Эмодзи", exact: true }).click();
  await press(anna, "🐱");
  await expect(anna.locator("#messageInput")).toHaveValue("Доброе утро, 🐱!");
  await press(anna, "Эмодзи и стикеры");
  await press(anna, "☀️ Всё получится");
  await expect(card(anna)).toContainText("quilba-sticker-5.png");
  await press(anna, "Отправить сообщение");

  await boris.locator(".chat-row", { hasText: "Анна" }).click();
  const bubble = boris.locator(".bubble", { hasText: "Доброе утро, 🐱!" });
  // The width stays 0 until the picture has loaded, hence the poll.
  await expect.poll(() => bubble.locator("img").evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(512);
  await bubble.getByRole("button", { name: "Действия с сообщением" }).click();
  await press(boris, "Сохранить как стикер");
  await expect(boris.locator("#notice")).toContainText("Стикер сохранён в «Мои» на этом устройстве. Это личная копия.");
  await press(boris, "Эмодзи и стикеры");
  await press(boris, "Мои");
  await press(boris, "Выбрать");
  // The saved copy carries a name of its own, not that of the sticker it came from.
  await expect(card(boris)).toContainText("quilba-photo-sticker.png");
});
