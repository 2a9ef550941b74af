/*
 * Checks the wallets and documents of a salon in the CRM page while answers to its requests are
 * lost. Before each test Анна signs in, gets a salon with 250 clients and a viewport as narrow as
 * a phone's. Requests go through the faulty network, which carries one out but spoils its answer,
 * so the page reports an error for something that is already saved. The tests then repeat the
 * action and check in the lists that it took effect once.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, type TestService, test } from "./service";

/** What a salon gives its clients: wallets and papers. */

/** Anna's salon, with more clients than a select shows at once. */
function addSalon(service: TestService, owner: string): void {
  service.change(({ run, atomic }) =>
    atomic(() => {
      // The salon goes in first, since the branch and the clients refer to it by its id.
      run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", owner);
      run("insert into beauty_branches values ('baumana', 'salon', 'На Баумана', 'Казань, ул. Баумана, 38')");
      for (let number = 1; number <= 250; number++)
        run(
          "insert into crm_records (id, org, kind, version, payload) values (?, 'salon', 'client', 1, ?)",
          `client-${number}`,
          JSON.stringify({ name: `Клиент ${number}`, phone: "" }),
        );
    }),
  );
}

const status = (page: Page) => page.locator("#status");
const repeated = "Прежняя версия уже сохранена. Проверьте её: следующая отправка создаст ещё одну запись.";

test.beforeEach(async ({ context, service, page }) => {
  await page.setViewportSize({ width: 390, height: 844 });
  addSalon(service, await service.signIn(context, "Анна"));
});

test("what a client has left is right, though every answer gets lost on a slow line", async ({ page, service }) => {
  // Triples the time limit, as each answer is held back by 1.5 seconds.
  test.slow();
  const network = await openFaultyNetwork(service);
  await page.goto(`${network.address}/beauty-crm.html#clients`);
  const issue = page.locator("#create-wallet");
  const wallets = page.locator("section.card .records").first().locator("tbody tr");
  // The client is number 240 of 250, beyond what the select shows at first. The field is focused
  // as a user would do, and selectOption then waits for the option to exist.
  await issue.getByLabel("Клиент").focus();
  await issue.getByLabel("Клиент").selectOption("Клиент 240");
  await issue.getByLabel("Вид").selectOption("Сертификат");
  await issue.getByLabel("Название").fill("Новогодний");
  await issue.getByLabel("Количество").fill("1500.5");
  await issue.getByLabel("Действует до").fill("2099-12-31");
  network.delayMs = 1500;
  network.next("POST /api/beauty-crm/wallet-create", "broken answer");
  await issue.getByRole("button").click();
  await expect(status(page)).toHaveClass("error");
  // The row appears despite the error, so the certificate was issued and only the answer was lost.
  // \s also matches the non-breaking space that may group the digits.
  await expect(wallets).toHaveText([/Клиент 240.*Новогодний1\s500,50.*31\.12\.2099.*Действует/]);

  // whoever reloads now finds the same client in the form, and makes no second certificate
  await page.reload();
  await expect(issue.getByLabel("Клиент")).toHaveValue("client-240", { timeout: 15_000 });
  // The same values are sent again. The server's success together with a single row means that the
  // repeat was recognised as the first operation.
  await issue.getByRole("button").click();
  await expect(status(page)).toHaveText("Выпуск сохранён", { timeout: 15_000 });
  await expect(issue.getByLabel("Название")).toHaveValue("");
  await expect(wallets).toHaveCount(1);

  const move = page.locator("#wallet-move");
  await move.getByLabel("Количество").fill("500");
  await move.getByLabel("Основание").fill("Стрижка");
  network.next("POST /api/beauty-crm/wallet-move", "broken answer");
  await move.getByRole("button").click();
  await expect(status(page)).toHaveClass("error");
  // 1500.50 less 500 leaves 1000.50: the withdrawal was booked although its answer was lost.
  await expect(wallets).toHaveText([/1\s000,50/], { timeout: 15_000 });
  // changed, it is another operation, and that is said before it is done
  await move.getByLabel("Количество").fill("0.5");
  await move.getByRole("button").click();
  // The first press only warns and books nothing; the second one does it. 1000.50 less 0.50 makes
  // 1000.00, whereas a repeated withdrawal of 500 would show up as a much lower balance.
  await expect(status(page)).toHaveText(repeated, { timeout: 15_000 });
  await move.getByRole("button").click();
  await expect(status(page)).toHaveText("Операция сохранена", { timeout: 15_000 });
  await expect(wallets).toHaveText([/1\s000,00/], { timeout: 15_000 });
  await network.close();
});

test("a document of 10 000 characters is printed whole, and nothing else with it", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await page.goto(`${network.address}/beauty-crm.html#documents`);
  await expect(page.getByText("Для документа добавьте клиента и шаблон организации.")).toBeVisible();
  // 200 lines of 50 characters
  const text = `\n${"Клиент оплачивает услугу в день визита, наличными\n".repeat(200)}`.slice(0, 9_986);
  const form = page.locator("#template-create");
  await form.getByLabel("Название").fill("Соглашение <о предоплате>");
  await form.getByLabel("Текст").fill(`${text}\n   {{клиент}}`);
  expect(await form.getByLabel("Текст").inputValue()).toHaveLength(10_000);
  network.next("POST /api/beauty-crm/template-create", "broken answer");
  await form.getByRole("button").click();
  await expect(status(page)).toHaveClass("error");
  // The form has to become usable again after the error, with its text kept, because the next
  // press sends it unchanged.
  await expect(form.getByRole("button")).toBeEnabled();
  await form.getByRole("button").click();
  await expect(status(page)).toHaveText("Версия шаблона сохранена");
  await page.locator("#document-create").getByRole("button").click();
  await expect(status(page)).toHaveText("Черновик сохранён; подпись ещё не получена");

  await page.getByRole("button", { name: "Открыть для печати" }).click();
  const preview = page.locator("#document-preview");
  await expect(preview.getByText("Черновик · подпись не получена")).toBeVisible();
  // Compares the raw text, without the trimming that text matchers do: the first line break and
  // the indentation must survive, and the placeholder becomes the name of the client.
  expect(await preview.locator("pre").evaluate((pre) => pre.textContent)).toBe(`${text}\n   Клиент 1`);
  // Latin-1 maps each byte to one character, so the binary file can be searched. The \b in the
  // pattern keeps /Pages, the node of the page tree, out of the count. The text has 202 lines,
  // which at 42 a page need five pages.
  const pdf = (await page.pdf({ preferCSSPageSize: true })).toString("latin1");
  // 42 lines on each
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(5);
  await page.emulateMedia({ media: "print" });
  // Collects the visible parts directly under the body and in the preview. The dialog is all that
  // remains of the body, and its buttons are gone from the print.
  const printed = await page.evaluate(() =>
    [...document.querySelectorAll("body > *, #document-preview > *")].flatMap((part) =>
      part.checkVisibility() ? part.localName : [],
    ),
  );
  expect(printed).toEqual(["dialog", "h1", "p", "pre", "p"]);
  // Back to the screen styles before the next press, since the button is hidden in print.
  await page.emulateMedia({ media: null });
  await preview.getByRole("button", { name: "Закрыть" }).click();

  await page.getByRole("button", { name: "Отметить проверенным" }).click();
  await page.getByRole("button", { name: "Подтвердить" }).click();
  await expect(page.getByRole("button", { name: "Отметить проверенным" })).toBeHidden();
  await page.getByRole("button", { name: "Открыть для печати" }).click();
  await expect(preview.getByText("Проверен сотрудником · подпись не получена")).toBeVisible();
  await network.close();
});
