/*
 * Follows one message from a form to the page of the person it is meant for. A signed-in writer
 * fills in the form, fails to send it while the service is stopped, and sends it again once the
 * service runs with an owner set. A second account is then tied to the owner's address and reads
 * the message on the statistics page. The visit counts checked there depend on the pages opened
 * earlier in the same test, so an added or dropped visit changes them.
 */
import { expect, test } from "./service";

test.use({ colorScheme: "light" });

test("somebody writes to the owner, who reads it on his page", async ({ page, browser, context, service }) => {
  await service.signIn(context, "Анна");
  await page.goto(`${service.address}/account`);
  await page.getByRole("link", { name: "Сообщить об ошибке или предложить улучшение" }).click();
  await expect(page.getByRole("link", { name: /статистик/i })).toHaveCount(0);
  await page.getByLabel("Тема").selectOption("Ошибка");
  await page.getByLabel("Сообщение").fill("Первая строка\n<i>вторая</i>");
  // who goes back to the chats with it is asked first
  page.once("dialog", (question) => question.dismiss());
  // The dismissed question keeps the form open, so the click must not wait for a navigation that
  // never comes.
  await page.getByRole("link", { name: "Вернуться в чаты" }).click({ noWaitAfter: true });
  await service.stop();
  await page.getByRole("button", { name: "Отправить владельцу" }).click();
  await expect(page.getByRole("status")).not.toBeEmpty();
  await expect(page.getByLabel("Сообщение")).toHaveValue("Первая строка\n<i>вторая</i>");
  service.settings.OWNER = "owner@mail.example";
  await service.start();
  await page.getByRole("button", { name: "Отправить владельцу" }).click();
  await expect(page.getByRole("status")).toHaveText("Сообщение сохранено для владельца QUILBA.");
  await page.goto(`${service.address}/statistics`);
  await expect(page.getByRole("alert")).toHaveText("Статистика доступна только владельцу QUILBA");

  const own = await browser.newContext();
  const owner = await service.signIn(own, "Борис");
  // The contact equals the OWNER setting above, which ties that address to Борис. The row has to
  // exist before his account page loads, since the link to the statistics is expected there.
  service.change(({ run }) =>
    run("insert into logins (contact, account, confirmed) values ('owner@mail.example', ?, 0)", owner),
  );
  const reader = await own.newPage();
  await reader.goto(`${service.address}/account`);
  await reader.getByRole("link", { name: "Открыть статистику QUILBA" }).click();
  const letter = reader.locator("article");
  await expect(letter.getByRole("heading")).toHaveText("Ошибка");
  await expect(letter.locator("p")).toHaveText("Первая строка\n<i>вторая</i>");
  // the pages that both have opened: the first time without an owner, the last one is still open
  const visits = (name: string) => reader.getByRole("row", { name }).getByRole("cell");
  // Both accounts opened /account once each, which makes 2; the form below was opened by Анна
  // alone, which makes 1.
  await expect(visits("Вход и безопасность")).toHaveText(["2", "2", "0,0"]);
  await expect(visits("Обратная связь")).toHaveText(["1", "1", "0,0"]);
  await own.close();

  // Only Анна's context loses its session here. Without one the page must give a different message
  // from the one for a signed-in person who is not the owner.
  await context.clearCookies();
  await page.reload();
  await expect(page.getByRole("alert")).toHaveText("Не удалось загрузить данные. Проверьте вход и обновите страницу.");
});
