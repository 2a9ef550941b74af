import type { Page } from "@playwright/test";
import { fillDevice } from "./filled-device";
import { expect } from "./service";
import { post, overBadLine as test } from "./two-people";

/** Whose phone has no room for another letter can still write, as long as the line is good. */

const publication = {
  audience: "all",
  topic: "Дом",
  allow_comments: true,
  media: null,
  country: "",
  city: "",
  district: "",
  lat: null,
  lng: null,
};

const png = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

test("messages and a photo arrive once, and what has not arrived stays in the field", async ({
  anna,
  boris,
  network,
}) => {
  const field = anna.locator("#messageInput");
  const press = () => anna.locator("#sendForm [type=submit]").click();
  const texts = (page: Page) => page.locator("#messages .message-text");
  await fillDevice(anna);
  await field.pressSequentially("Привет");
  await press();
  await expect(anna.locator(".bubble.mine .message-receipt")).toBeAttached();
  await expect(field).toHaveValue("");

  network.closed = "POST /api/thread";
  await field.fill("Буду в семь");
  await press();
  await expect(anna.locator("#notice")).toContainText("На устройстве нет места, чтобы сохранить написанное");
  await expect(field).toHaveValue("Буду в семь");
  network.heal();
  await press();
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(2);

  await anna.locator("#chatUpload").setInputFiles({ name: "Ладога.png", mimeType: "image/png", buffer: png });
  await expect(anna.locator("#attachmentPreview")).toContainText("На устройстве закончилось место");
  await field.fill("Вот она");
  await press();
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(3);
  await expect(anna.locator("#attachmentPreview b")).toHaveCount(0);

  network.next("POST /api/thread", "broken answer");
  await field.fill("Пока");
  await press();
  // the history shows that it has arrived
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(4);
  await expect(field).toHaveValue("");

  await boris.locator("[data-chat]", { hasText: "Анна" }).click();
  await expect(texts(boris)).toHaveText(["Привет", "Буду в семь", "Вот она", "Пока"]);
  await expect(boris.locator("#messages .message-media")).toHaveCount(1);
});

test("a message arrives although its page is loaded anew at the press", async ({ anna, boris, network }) => {
  await fillDevice(anna);
  network.delayMs = 1500;
  await anna.locator("#messageInput").fill("Уже еду");
  const begun = anna.waitForRequest("**/api/me");
  await anna.locator("#sendForm [type=submit]").click();
  await begun;
  await anna.reload();
  network.heal();
  await boris.locator("[data-chat]", { hasText: "Анна" }).click();
  await expect(boris.locator("#messages .message-text")).toHaveText(["Уже еду"]);
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(1);
  await expect(anna.locator("#messageInput")).toHaveValue("");
});

test("a message arrives once, although its answer is lost and its page loaded anew before the next press", async ({
  anna,
  boris,
  network,
  service,
}) => {
  const press = () => anna.locator("#sendForm [type=submit]").click();
  await anna.locator("#messageInput").fill("Уже еду");
  await expect.poll(() => service.change(({ one }) => one("select 1 from members where draft <> ''"))).toBeTruthy();
  await fillDevice(anna);
  network.next("POST /api/thread", "broken answer");
  network.closed = "GET /api/thread";
  await press();
  await expect(anna.locator("#notice")).toContainText("сервер его пока не подтвердил");
  // the press comes before anything that the server knows, also on a busy machine
  network.delayMs = 20_000;
  await anna.reload({ waitUntil: "commit" });
  await press();
  network.heal();
  await expect(anna.locator("#messageInput")).toHaveValue("", { timeout: 40_000 });
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(1);
  await boris.locator("[data-chat]", { hasText: "Анна" }).click();
  await expect(boris.locator("#messages .message-text")).toHaveText(["Уже еду"]);
});

test("a note, a comment, an answer to a status, a forwarded message and a listing arrive, too", async ({
  anna,
  boris,
  service,
}) => {
  const notebook =
    "insert into notebooks (id, owner, title, created) select 'home', id, 'Дом', 1 from accounts where name = 'Анна'";
  service.change(({ run }) => run(notebook));
  await post(boris, "posts", { ...publication, kind: "post", client_id: "snow", body: "Метёт" });
  await anna.locator("#messageInput").fill("Привет");
  await anna.locator("#sendForm [type=submit]").click();
  await expect(anna.locator(".bubble.mine .message-receipt")).toBeAttached();
  await fillDevice(anna);

  await anna.locator(".bubble.mine [data-message-menu]").click();
  await anna.locator("#modal").getByRole("button", { name: "Переслать" }).click();
  await anna.locator("#modal").getByRole("button", { name: "Борис" }).click();
  await expect(anna.locator(".bubble.mine .message-receipt")).toHaveCount(2);

  await anna.locator('.bottom [data-route="stories"]').click();
  await anna.getByRole("button", { name: "Статусы: Марина" }).click();
  const viewer = anna.locator(".viewer");
  await viewer.getByLabel("Ответить на статус").fill("И мы туда");
  await viewer.getByLabel("Отправить ответ").click();
  await expect(viewer).toContainText("Ответ отправлен");
  await anna.keyboard.press("Escape");

  await anna.locator('.bottom [data-route="vb"]').click();
  await anna.locator('.feed .chat-filters [data-route="feed"]').click();
  await anna.locator('#post-snow [data-post-action="comments"]').click();
  await anna.getByLabel("Комментарий").fill("У нас тоже");
  await anna.getByRole("button", { name: "Отправить" }).click();
  await expect(anna.locator("#modal .entry")).toHaveText(["АннаУ нас тоже"]);
  await expect(anna.getByLabel("Комментарий")).toHaveValue("");
  await anna.keyboard.press("Escape");

  await anna.evaluate(() => {
    location.hash = "#notebook";
  });
  await anna.locator("[data-note-action=new-note]").click();
  await anna.locator("#modal textarea").fill("Купить соль");
  await anna.locator("#modal").getByRole("button", { name: "Сохранить" }).click();
  await expect(anna.locator("#notice")).toContainText("Заметка сохранена");
  await expect(anna.locator("[data-note]", { hasText: "Купить соль" })).toBeVisible();

  await anna.evaluate(() => {
    location.hash = "#market";
  });
  await anna.locator(".section-bar [data-create-listing]").click();
  await anna.getByLabel("Заголовок").fill("Лыжи");
  await anna.getByLabel("Описание и условия").fill("Почти новые");
  await anna.getByLabel("Цена / бюджет, ₽").fill("4200");
  await anna.locator("#listingForm [type=submit]").click();
  await expect(anna.locator("#notice")).toContainText("Объявление опубликовано");
});

test("an own status with its photo and a post of a channel are published", async ({ anna, service, network }) => {
  const channel = { requestId: "lake", title: "Ладога рядом", topic: "Озеро", description: "Про озеро" };
  const { id } = await post(anna, "groups", { ...channel, format: "Канал", access: "open" });
  await anna.getByRole("button", { name: "Чаты" }).click();
  await anna.locator(`[data-chat="${id}"]`).click();
  await expect(anna.locator(".chat-head")).toContainText("Ладога рядом");
  await fillDevice(anna);
  await anna.locator("#chatSettings").click();
  await anna.getByRole("button", { name: "Новая публикация с кнопками" }).click();
  const form = anna.locator("#channelPublicationForm");
  await form.getByLabel("Текст публикации").fill("Топим в субботу");
  await form.locator("[type=submit]").click();
  await expect(form).toBeHidden();

  await anna.locator('.bottom [data-route="stories"]').click();
  await anna.getByRole("button", { name: "Опубликовать" }).click();
  await anna.getByLabel("Текст Stories").fill("Стою у второго мыса");
  await anna
    .locator("#postForm [type=file]")
    .first()
    .setInputFiles({ name: "Ладога.png", mimeType: "image/png", buffer: png });
  await anna.getByRole("button", { name: "Применить" }).click();
  network.next("POST /api/posts", "broken answer");
  const publish = anna.getByRole("button", { name: "Опубликовать Stories" });
  await publish.click();
  await expect(anna.getByRole("alert").getByText("нет места, чтобы сохранить написанное")).toBeVisible();
  await publish.click();
  await expect(anna.locator("#notice")).toContainText("Stories опубликована");
  const written = service.change(({ all }) => [
    all("select body from messages where chat = ?", id),
    all("select body, media is not null as hasPhoto from posts where kind = 'story' and body like 'Стою%'"),
  ]);
  expect(written).toEqual([[{ body: "Топим в субботу" }], [{ body: "Стою у второго мыса", hasPhoto: 1 }]]);
});
