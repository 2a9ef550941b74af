/*
 * Drives the organisation cabinet in real browsers, one context per person, against the test
 * service and its database. A cabinet is opened at the service's own address or at that of a
 * faulty network, which can delay, break or refuse answers. The first test sends forms again after
 * lost answers and counts the rows, the second walks the browser history and a dismissal. What one
 * person does reaches the other's page only when that page reads again, hence the reloads between
 * their turns.
 */
import type { Browser, Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/** The cabinet of somebody who can be called by a nickname. */
async function openCabinet(
  browser: Browser,
  service: TestService,
  name: string,
  nickname: string,
  line = service.address,
) {
  // A context of its own keeps the sign-in of one person apart from the other's, so two cabinets
  // can be open in one test.
  const context = await browser.newContext(phone);
  const account = await service.signIn(context, name);
  // The nickname goes straight into the database before any page opens, because the tests invite
  // people by it.
  service.change(({ run }) => run("update accounts set nickname = ? where id = ?", nickname, account));
  const page = await context.newPage();
  await openApp(page, { address: line });
  await untilInstalled(page);
  await page.goto(`${line}/beauty-business.html`);
  await expect(page.getByRole("heading", { name: "Создать организацию" })).toBeVisible();
  return page;
}

const status = (page: Page) => page.locator("#status");
const agree = (page: Page, name: string) => page.locator(".question").getByRole("button", { name }).click();
/**
 * Matches any paragraph that contains the text, so a text found in several lines would make the
 * single-line expectations fail.
 */
const line = (page: Page, text: string) => page.locator(".lines > p", { hasText: text });

/** Fills a form and sends it; the answer gets lost, the second press is the same again. */
async function sendTwice(
  page: Page,
  network: FaultyNetwork,
  form: string,
  fields: Record<string, string>,
  path: string,
) {
  for (const [name, value] of Object.entries(fields)) await page.locator(`#${form} [name=${name}]`).fill(value);
  const button = page.locator(`#${form} button`).first();
  // The fault has to be armed before the press, and it is spent on one answer, so the second press
  // gets through.
  network.next(`POST /api/beauty-business/${path}`, "broken answer");
  await button.click();
  // Seeing the error first proves that the answer was lost. Without this wait the final
  // "Сохранено" could belong to the first press.
  await expect(status(page)).toHaveClass("error", { timeout: 20_000 });
  await expect(button).toBeEnabled();
  await button.click();
  await expect(status(page)).toHaveText("Сохранено", { timeout: 20_000 });
}

test("a salon is founded on a slow line that loses every answer, and its master comes and goes", async ({
  browser,
  service,
}) => {
  test.slow();
  const network = await openFaultyNetwork(service);
  const anna = await openCabinet(browser, service, "Анна", "anna", network.address);
  const boris = await openCabinet(browser, service, "Борис", "boris");
  // The delay starts after both cabinets are open, so only the forms suffer from it.
  network.delayMs = 1500;

  // The title carries markup on purpose: the heading must show the tags as plain text.
  await sendTwice(anna, network, "create", { title: "Студия <b>Верба</b>" }, "create");
  await expect(anna.getByRole("heading", { name: "Студия <b>Верба</b>" })).toBeVisible();
  await expect(anna.locator("[data-room-state]")).toHaveText("Сначала добавьте филиал");
  await sendTwice(anna, network, "branch", { title: "Центр", address: "Казань, ул. Баумана, 38" }, "branch");
  await expect(line(anna, "Казань, ул. Баумана, 38")).toHaveCount(1);
  await expect(anna.locator("#branch [name=title]")).toHaveValue("");
  await expect(anna.locator("#businessService button").first()).toBeEnabled({ timeout: 20_000 });
  const haircut = { title: "Стрижка", nickname: "@Boris", price: "1500", duration: "60" };
  await sendTwice(anna, network, "businessService", haircut, "service");
  await expect(line(anna, "Стрижка")).toHaveText(/^Стрижка · Борис · 1500 ₽ · 60 мин · Активна/);
  await expect(line(anna, "Приглашён")).toHaveText(/^Борис · Мастер · Приглашён/);
  // Both forms were sent twice, yet one row each may exist. Rows whose id starts with "sample-"
  // are left out of the count.
  expect(
    service.change(({ one }) =>
      one(`select (select count(*) from beauty_orgs where id not like 'sample-%') as orgs,
        (select count(*) from beauty_services where id not like 'sample-%') as services`),
    ),
  ).toEqual({ orgs: 1, services: 1 });
  network.heal();

  // His page was loaded before the invitation existed.
  await boris.reload();
  await boris.getByRole("button", { name: "Принять" }).click();
  await boris.getByRole("button", { name: "Студия <b>Верба</b>" }).click();
  await expect(line(boris, "Казань, ул. Баумана, 38")).toBeVisible();
  // A master may look at the organisation but gets no form to change it.
  await expect(boris.locator("form")).toHaveCount(0);
  await boris.getByRole("button", { name: "Выйти из организации" }).click();
  await agree(boris, "Выйти");
  await expect(boris.getByText("Организаций пока нет.")).toBeVisible();

  await anna.reload();
  await expect(line(anna, "Стрижка")).toContainText("Доступ мастера отозван");
  await expect(line(anna, "Отклонено / выход").getByRole("button")).toHaveCount(0);
  await network.close();
});

test("Back leads from an organisation to the list, and who is dismissed meanwhile finds himself there", async ({
  browser,
  service,
}) => {
  const anna = await openCabinet(browser, service, "Анна", "anna");
  const boris = await openCabinet(browser, service, "Борис", "boris");
  await anna.locator("#create [name=title]").fill("Студия");
  await anna.locator("#create button").click();
  await anna.locator("#invite [name=nickname]").fill("boris");
  await anna.locator("#invite [name=role]").selectOption("Администратор");
  await anna.locator("#invite button").click();
  await expect(line(anna, "Борис · Администратор · Приглашён")).toBeVisible();
  await anna.goBack();
  await expect(line(anna, "Студия · Владелец")).toBeVisible();
  await anna.goForward();
  await expect(line(anna, "Борис")).toBeVisible();
  // what one types isn't lost on the way
  await anna.locator("#branch [name=title]").fill("Новый филиал");
  await anna.locator(".top [data-icon=back]").click();
  await line(anna, "Студия").getByRole("button").click();
  await expect(anna.locator("#branch [name=title]")).toHaveValue("Новый филиал");

  await boris.reload();
  await boris.getByRole("button", { name: "Принять" }).click();
  await boris.getByRole("button", { name: "Студия" }).click();
  await expect(boris.getByText("Ваш доступ: Администратор")).toBeVisible();
  await anna.getByRole("button", { name: "Отозвать доступ" }).click();
  await expect(anna.locator(".question")).toContainText("Предстоящих записей к нему нет.");
  await agree(anna, "Отозвать доступ");
  await expect(line(anna, "Доступ отозван")).toBeVisible();
  // The event makes the open page read again without a reload, so he is moved to the list from
  // inside the organisation and told why.
  await boris.evaluate(() => window.dispatchEvent(new Event("quilba-online")));
  await expect(boris.getByText("Организаций пока нет.")).toBeVisible();
  await expect(status(boris)).toHaveText("У вас нет доступа к этой организации.");
});
