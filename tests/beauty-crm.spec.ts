import type { Page } from "@playwright/test";
import { type FaultyNetwork, openFaultyNetwork } from "./faulty-network";
import { expect, type TestService, test } from "./service";

/** The back office of a salon, over lines that break, and in several windows. */

const save = "POST /api/beauty-crm/save";

/** Anna's salon with two branches. */
function addSalon(service: TestService, owner: string): void {
  service.change(({ run }) => {
    run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", owner);
    for (const [id, title] of [
      ["baumana", "На Баумана"],
      ["mira", "Дербышки"],
    ])
      run("insert into beauty_branches (id, org, title, address) values (?, 'salon', ?, 'Казань')", id, title);
  });
}

const section = (page: Page, name: string) => page.locator("#nav a", { hasText: name }).click();
const openForm = (page: Page) => page.locator(".adding summary").first().click();
const saveForm = (page: Page) => page.locator("form[data-kind] [type=submit]").first().click();
const rows = (page: Page) => page.locator(".records tbody tr");
const status = (page: Page) => page.locator("#status");

async function openClients(page: Page, { address }: Pick<FaultyNetwork, "address">, branch = ""): Promise<void> {
  await page.goto(`${address}/beauty-crm.html?business=salon&branch=${branch}#clients`);
  await expect(page.getByRole("heading", { name: "Клиенты" })).toBeVisible();
  await expect(page.locator("#branch")).toHaveValue(branch);
  await expect(page.locator("form[data-kind=client]")).toBeAttached();
}

test.beforeEach(async ({ context, service, page }) => {
  await page.setViewportSize({ width: 390, height: 844 });
  addSalon(service, await service.signIn(context, "Анна"));
});

test("a client whose answer was lost is one client, and a changed text becomes another", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network);
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера Ким");
  network.next(save, "broken answer");
  await saveForm(page);
  await expect(status(page)).toHaveClass("error");
  // the page has looked what became of it
  await expect(rows(page)).toHaveText([/Вера Ким/]);
  await expect(page.getByLabel("Имя")).toHaveValue("Вера Ким");

  await page.reload();
  await expect(page.getByLabel("Имя")).toHaveValue("Вера Ким");
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await expect(rows(page)).toHaveCount(1);
  await openForm(page);
  await expect(page.getByLabel("Имя")).toHaveValue("");

  await page.getByLabel("Имя").fill("Марат");
  network.next(save, "broken answer");
  await saveForm(page);
  await expect(rows(page)).toHaveCount(2);
  await page.getByLabel("Имя").fill("Марат Габдуллин");
  await saveForm(page);
  await expect(status(page)).toContainText("следующая отправка создаст ещё одну запись");
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await expect(rows(page)).toHaveText([/Вера Ким/, /Марат/, /Марат Габдуллин/]);
  await network.close();
});

test("a change whose answer was lost is followed by the next one", async ({ page, service }) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network);
  await openForm(page);
  await page.getByLabel("Имя").fill("Вера");
  await saveForm(page);
  network.delayMs = 1500;
  await page.getByRole("button", { name: "Изменить" }).click();
  await page.getByLabel("Имя").fill("Вера Ким");
  network.next(save, "broken answer");
  await saveForm(page);
  await expect(status(page)).toHaveClass("error");
  await expect(rows(page)).toHaveText(/Вера Ким/);
  await page.getByLabel("Телефон").fill("+7 905 000-21-77");
  await saveForm(page);
  await expect(status(page)).toHaveText("Сохранено на сервере");
  await expect(rows(page)).toHaveText(/Вера Ким.*21-77/);
  await expect(page.getByText("Редактирование")).toBeHidden();
  await network.close();
});

test("while another branch loads nothing can be saved, and a failure leads back to what is shown", async ({
  page,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  await openClients(page, network, "baumana");
  await section(page, "Продвижение");
  await openForm(page);
  await page.getByLabel("Название").fill("Скидка");
  await page.getByLabel("Условия").fill("По вторникам");

  network.next("GET /api/beauty-crm/loyalty", "outage");
  await page.locator("#branch").selectOption("mira");
  await expect(status(page)).toHaveClass("error");
  await expect(page.locator("#branch")).toHaveValue("baumana");
  expect(page.url()).toContain("branch=baumana");
  await expect(page.getByLabel("Название")).toHaveValue("Скидка");

  network.delayMs = 700;
  await page.locator("#branch").selectOption("mira");
  await expect(page.locator("#content")).toHaveAttribute("inert");
  network.delayMs = 0;
  await expect(page.locator("#content")).not.toHaveAttribute("inert");
  await expect(page.getByLabel("Название")).toHaveValue("");
  await page.locator("#branch").selectOption("baumana");
  await expect(page.getByLabel("Название")).toHaveValue("Скидка");
  await saveForm(page);
  await expect(rows(page)).toHaveText([/Скидка/]);
  const branches = service.change(({ all }) => all("select branch from crm_records"));
  expect(branches).toEqual([{ branch: "baumana" }]);
  await network.close();
});

test("two windows write in one form: each saves its own client", async ({ page, context, service }) => {
  await openClients(page, service);
  const other = await context.newPage();
  await other.setViewportSize({ width: 390, height: 844 });
  await openClients(other, service);
  for (const [window, name] of [
    [page, "Вера"],
    [other, "Марат"],
  ] as const) {
    await openForm(window);
    await window.getByLabel("Имя").fill(name);
    await expect(window.getByText("Черновик сохранён на этом устройстве")).toBeVisible();
  }
  for (const window of [page, other]) {
    await saveForm(window);
    await expect(status(window)).toHaveText("Сохранено на сервере");
  }
  await expect(rows(other)).toHaveText([/Вера/, /Марат/]);
});
