/*
 * Two people meet at one channel post: Anna reaches the service directly, Boris through a network
 * that can spoil or delay an answer. `publish` prepares the channel by requests from inside Anna's
 * page, so she must be signed in and have the app open before it; the rest goes through the
 * buttons. What one of them does is then awaited on the other's screen without a reload. The steps
 * lean on one another: the comment count, the new button and the poll all come from earlier
 * actions.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test } from "./service";

/** Under the posts of a channel its readers write, and the owner chooses what is open there. */

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/** As the page itself asks. */
const post = (page: Page, path: string, body: object): Promise<Record<string, string>> =>
  page.evaluate(
    async ([path, body]) => {
      // The request is made inside the page, so the relative path follows the address the page was
      // opened at. For Boris that is the faulty network.
      const headers = { "content-type": "application/json" };
      const reply = await fetch(`/api/${path}`, { method: "POST", headers, body });
      // A refusal stops the test here, with the server's own words, and not later at some button
      // that failed to appear.
      if (!reply.ok) throw new Error(await reply.text());
      return reply.json();
    },
    [path, JSON.stringify(body)] as const,
  );

/** A channel of Anna's with one post, whose comments are open. */
async function publish(anna: Page): Promise<{ group: string; post: string }> {
  const form = { requestId: "channel", title: "Ладога рядом", topic: "Путешествия", description: "Стоянки и тропы" };
  const { id: group = "" } = await post(anna, "groups", { ...form, format: "Канал", access: "open", radius: "5" });
  const body = "Стоянка у мыса Далёкого открыта. Есть навес, дрова и родник в двухстах метрах.";
  await post(anna, "thread", { scope: "group", target: group, id: "first", body, media: null });
  // Questions start closed, because opening them is the owner's step later on. Direct messages are
  // open from the start, and Boris uses them at the end.
  const actions = { comments: true, discuss: false, question: false, direct: true, pollId: null };
  await post(anna, "channel-posts/options", { group, post: "first", actions });
  return { group, post: "first" };
}

/**
 * Returns when the buttons under the post are there, so a caller can press them straight away.
 */
async function openChannel(page: Page, service: Pick<TestService, "address">): Promise<void> {
  await openApp(page, service);
  await page.locator(".chat-row", { hasText: "Ладога рядом" }).click();
  await expect(page.locator(".channel-post-actions")).toBeVisible();
}

test("a reader comments once, whatever the line does, and the owner opens one more way to answer", async ({
  page: anna,
  context,
  browser,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(anna, service);
  const { group } = await publish(anna);
  await openChannel(anna, service);
  // what a post tells its owner stays in it on a narrow phone, too
  const desk = anna.viewportSize() ?? { width: 1280, height: 800 };
  await anna.setViewportSize({ width: 320, height: 640 });
  // Measures the right edge in the page's own pixels. The two edges are read once, without
  // retries.
  const rightOf = (selector: string) => anna.locator(selector).evaluate((part) => part.getBoundingClientRect().right);
  expect(await rightOf(".posts .group-receipts")).toBeLessThan(await rightOf(".posts > .bubble"));
  // The narrow size was for the measurement alone; the owner's later steps run at the size she
  // began with.
  await anna.setViewportSize(desk);

  const network = await openFaultyNetwork(service);
  const reading = await browser.newContext(phone);
  await service.signIn(reading, "Борис");
  const boris = await reading.newPage();
  await openApp(boris, network);
  // Joining comes first, because `openChannel` looks for the channel among his chats.
  await post(boris, "groups/join", { group });
  await openChannel(boris, network);
  // A reader has no message field in a channel. The same field is filled further down, once the
  // private conversation is open.
  await expect(boris.locator("#messageInput")).toBeHidden();

  await boris.getByRole("button", { name: "Комментировать" }).click();
  const field = boris.getByRole("textbox", { name: "Комментарий к публикации" });
  await field.fill("Берём палки и термос");
  await expect(boris.getByText("Черновик сохранён")).toBeVisible();
  const send = boris.getByRole("button", { name: "Отправить комментарий" });
  // Set before the press, since it applies to the next call of this kind.
  network.next("POST /api/channel-posts/comments", "broken answer");
  await send.click();
  await expect(boris.getByText("Нет подтверждения отправки.")).toBeVisible();
  // the text and its number survive the page
  await boris.reload();
  await boris.getByRole("button", { name: "Комментировать" }).click();
  await expect(field).toHaveValue("Берём палки и термос");
  // The second attempt gets through, but late: the field must be emptied and the entry shown after
  // a wait of 1.5 s.
  network.delayMs = 1500;
  await send.click();
  await expect(boris.getByText("Комментарий отправлен")).toBeVisible();
  // A single string demands a single `.entry`, so a comment stored by both attempts would fail
  // here. Name and text stand together because nothing separates them in the element's text.
  await expect(boris.locator(".entry")).toHaveText("БорисБерём палки и термос");
  await expect(field).toHaveValue("");
  network.delayMs = 0;

  // The 1 is the number of comments. Two attempts have to count as one for Anna as well.
  await expect(anna.getByRole("button", { name: "Комментировать 1" })).toBeVisible();
  await anna.getByRole("button", { name: "Настроить кнопки" }).click();
  await anna.getByRole("checkbox", { name: "Вопросы" }).check();
  await anna.getByRole("button", { name: "Сохранить кнопки" }).click();
  await expect(anna.getByText("Кнопки этой публикации сохранены")).toBeVisible();

  // At least two buttons have this name by now, and index 1 takes the second.
  await anna.getByRole("button", { name: "Настроить кнопки" }).nth(1).click();
  await anna.getByRole("button", { name: "Создать опрос" }).click();
  await anna.getByRole("textbox", { name: "Вопрос опроса" }).fill("Едем в субботу?");
  await anna.getByRole("textbox", { name: "Вариант ответа 1" }).fill("Да");
  await anna.getByRole("textbox", { name: "Вариант ответа 2" }).fill("Нет");
  // The same name opened the form a few lines above; here it sends it.
  await anna.getByRole("button", { name: "Создать опрос" }).click();
  await expect(anna.getByText("Опрос создан и добавлен к публикации")).toBeVisible();

  await boris.getByRole("button", { name: "К публикации" }).click();
  // Names match as substrings and without regard to case, and «Задать вопрос» contains «опрос».
  // Without `exact` both buttons would match.
  await boris.getByRole("button", { name: "Опрос", exact: true }).click();
  const poll = boris.locator("#channelPostPanel");
  await poll.getByRole("radio", { name: "Да" }).check();
  await poll.getByRole("button", { name: "Сохранить ответ" }).click();
  await expect(poll.getByText("участников: 1")).toBeVisible();
  await boris.getByRole("button", { name: "К публикации" }).click();
  await expect(boris.getByRole("button", { name: "Задать вопрос" })).toBeVisible();
  await boris.getByRole("button", { name: "Написать в директ" }).click();
  await expect(boris.locator("#notice")).toContainText("Личная переписка с автором. Публикация: Стоянка у мыса");
  await expect(boris.locator(".chat-title")).toContainText("Анна");
  await boris.locator("#messageInput").fill("Мы придём втроём");
  await boris.getByRole("button", { name: "Отправить сообщение" }).click();
  // Anna is still in her channel, so the message has to reach the row in her list by itself.
  await expect(anna.locator(".chat-row", { hasText: "Борис" })).toContainText("Мы придём втроём");
  // This context was made by hand from the browser, so the test closes it itself, and does so
  // before the network it runs on.
  await reading.close();
  await network.close();
});
