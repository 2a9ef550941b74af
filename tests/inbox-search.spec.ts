/*
 * Searches from the chat list, for messages and for communities. writeChat and direct inserts
 * prepare the data before the app starts. The first test follows a hit deep in a long chat to its
 * place, online, after going back, and offline after a reload; the second joins an open group at
 * once and a closed one by a request that is then accepted.
 */
import type { Page } from "@playwright/test";
import { prepare } from "./preparation";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** The search over everything, from the chat list. */

/** Ten o'clock in Moscow, where the browser is. */
const day = Date.UTC(2026, 0, 5, 7);

/** A personal chat of `count` messages, a minute apart. */
function writeChat(site: TestService, owner: string, peer: string, count: number): void {
  // The two accounts are stored in sorted order, so a pair looks the same whoever is named first.
  const [first, second] = [owner, peer].sort();
  // The chat takes the peer's account as its id, and messages add their place to it. This is how a
  // test can name message 100 without asking for it.
  site.change(({ atomic, run }) =>
    atomic(() => {
      run(
        "insert into chats (id, scope, first, second, created) values (?, 'chat', ?, ?, ?)",
        peer,
        first,
        second,
        day,
      );
      // Both have read everything up to now, so no message counts as new.
      for (const account of [owner, peer])
        run("insert into members (chat, account, read_at) values (?, ?, ?)", peer, account, Date.now());
      // Place 100 is written 100 minutes after ten, at 11:40 in Moscow, and is the only one with
      // the key. The chat of three messages does not reach that place.
      for (let place = 0; place < count; place += 1)
        run(
          "insert into messages (id, chat, sender, body, created) values (?, ?, ?, ?, ?)",
          `${peer}-${place}`,
          peer,
          peer,
          place === 100 ? "Ключ под <b>Ковриком</b>" : `Сообщение ${place}`,
          day + place * 60_000,
        );
    }),
  );
}

const search = (page: Page) => page.getByRole("textbox", { name: "Поиск переписки" });
const results = (page: Page) => page.getByRole("region", { name: "Результаты поиска в сообщениях" });

test("a word deep in a long conversation is found, with and without a network, and leads to its place", async ({
  page,
  context,
  service,
}) => {
  await page.setViewportSize({ width: 390, height: 844 });
  const boris = await service.signIn(context, "Борис");
  const vera = await service.signIn(context, "Вера");
  // All three sign in on the same context, and the last one stays: the page belongs to Anna.
  const anna = await service.signIn(context, "Анна");
  writeChat(service, anna, boris, 900);
  writeChat(service, anna, vera, 3);
  await openApp(page, service);
  await untilInstalled(page);

  await page.getByRole("button", { name: "Найти" }).click();
  await expect(search(page)).toBeFocused();
  await search(page).fill("коврик");
  // The tags are part of the name because they must appear as the text somebody wrote. Taken as
  // markup, they would vanish from it.
  const hit = results(page).getByRole("button", { name: "Ключ под <b>Ковриком</b>" });
  await expect(hit).toBeVisible();
  await expect(results(page).getByRole("status")).toHaveText("Сообщений найдено: 1");
  await hit.click();
  const message = page.locator(`[data-message-id="${boris}-100"]`);
  // The ratio of 1 asks for the whole message, not just an edge of it.
  await expect(message).toBeInViewport({ ratio: 1 });

  // Back leads to what was found
  await page.goBack();
  await expect(hit).toBeVisible();
  await expect(search(page)).toHaveValue("коврик");

  await prepare(page);
  await context.setOffline(true);
  // The hit is about 800 messages behind the newest, so the device must search more than the end
  // of the chat. The status still has to admit what it could not look through.
  await search(page).fill("под");
  await expect(results(page).getByRole("status")).toHaveText(
    "Сообщений найдено: 1 · история проверена не полностью · каталог сообществ недоступен",
  );
  // Still offline, so the app itself has to start from the device.
  await page.reload();
  await page.getByRole("button", { name: "Найти" }).click();
  // A time is searched like a word. The 900 messages run from 10:00 to 00:59, so 11:40 occurs
  // once.
  await search(page).fill("11:40");
  await hit.click();
  await expect(message).toBeInViewport({ ratio: 1 });
});

test("a community that was found is entered at once, or after its owner agrees", async ({ page, context, service }) => {
  const owner = await service.signIn(context, "Борис");
  await service.signIn(context, "Анна");
  service.change(({ run }) => {
    // Both titles begin with the same stem, so one search finds both. Only the owner becomes a
    // member, which leaves Anna outside.
    for (const [id, title, access] of [
      ["open", "Лесной хор", "open"],
      ["closed", "Лесная школа", "closed"],
    ]) {
      const sql = `insert into chats (id, scope, owner, title, topic, format, access, description, created)
        values (?, 'group', ?, ?, 'Лес', 'Чат', ?, 'По субботам', 1)`;
      run(sql, id, owner, title, access);
      run("insert into members (chat, account) values (?, ?)", id, owner);
    }
  });
  await openApp(page, service);
  await page.getByRole("button", { name: "Поиск переписки" }).click();
  // The button pressed before bears the same name as this field; search asks for a text box and so
  // can't hit the button.
  await search(page).fill("лес");

  const found = page.locator(".post", { hasText: "Лесная школа · Группа" });
  await expect(found).toContainText("Вступление по заявке");
  await found.getByRole("button").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Расскажите о себе").fill("Пою");
  await dialog.getByRole("button", { name: "Подать заявку" }).click();
  await expect(dialog).toContainText("Содержание откроется после одобрения.");
  await dialog.getByRole("button", { name: "Закрыть" }).click();
  // The row in the results must change by itself, without a new search.
  await expect(found).toContainText("Заявка отправлена");

  await page.getByRole("button", { name: "Лесной хор · Группа" }).click();
  await dialog.getByRole("button", { name: "Вступить" }).click();
  await expect(page.locator(".chat-title")).toContainText("Лесной хор");
  await expect(page.locator('.chat-row[data-chat="open"]')).toBeVisible();

  // the owner has agreed meanwhile
  service.change(({ run }) => run("update members set status = 'accepted' where chat = 'closed'"));
  // Whether the page has noticed the approval yet decides where the group stands, among the
  // results or in the chat list. The selector accepts both.
  await page.locator('[data-inbox-catalog-group="closed"], [data-chat="closed"]').click();
  await expect(page.locator(".chat-title")).toContainText("Лесная школа");
});
