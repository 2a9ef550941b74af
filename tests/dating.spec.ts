/*
 * Walks through the dating draft as its owner meets it: who may make one, how it is locked, and
 * when leaving it is held back. The first test uses two windows of one browser to bring about a
 * conflict between drafts. The second puts a faulty network between page and service, to tell what
 * comes from the device from what comes from the server. In both, the local status line and the
 * notice show which copy of the text has been saved.
 */
import { type BrowserContext, expect, type Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { openApp, type TestService, test, untilInstalled } from "./service";

/**
 * Signs Анна in and writes her birth date straight into the database, so a test can begin with an
 * adult or a child without using the form.
 */
const age = async (service: TestService, context: BrowserContext, birth: string) => {
  const id = await service.signIn(context, "Анна");
  service.change(({ run }) => run("update accounts set birth = ? where id = ?", birth, id));
};

const about = (page: Page) => page.getByRole("textbox", { name: "О себе" });

async function unlock(page: Page, pin: string): Promise<void> {
  await page.getByLabel("Введите PIN из четырёх цифр").fill(pin);
  // Names are otherwise matched by substring, so another button whose name contains this word
  // would match too.
  await page.getByRole("button", { name: "Открыть", exact: true }).click();
}

test("a profile for dating: made by an adult, closed by a PIN, and not left before its text is safe", async ({
  page,
  context,
  service,
}) => {
  await age(service, context, "2015-01-01");
  await openApp(page, service, "#more");
  const tile = page.getByRole("button", { name: "Знакомства" });
  // Waits for a neighbouring tile first. toBeHidden also passes for an element that doesn't exist,
  // and would prove nothing before the section is drawn.
  await expect(page.getByRole("button", { name: "Клиники" })).toBeVisible();
  await expect(tile).toBeHidden();
  await openApp(page, service, "#dating");
  await page.reload();
  await page.getByRole("button", { name: "Дата рождения" }).click();
  await page.getByLabel("Дата рождения").fill("1990-01-01");
  await page.getByRole("button", { name: "Сохранить дату рождения" }).click();
  await page.getByLabel("Хочу создать отдельную пустую анкету знакомств").check();
  await page.getByRole("button", { name: "Создать черновик" }).click();
  const setup = page.locator("#datingSetup");
  await setup.getByLabel("PIN из четырёх цифр").fill("2714");
  await setup.getByLabel("Повторите PIN").fill("2714");
  await setup.getByLabel("Мне исполнилось 18 лет").check();
  await setup.getByRole("button", { name: "Использовать с PIN" }).click();
  await about(page).fill("Люблю горы");
  await expect(page.locator("#datingDraft").getByText("Выбрать на карте")).toBeVisible();

  await page.getByRole("button", { name: "Разделы" }).click();
  await tile.click();
  await unlock(page, "2714");
  // Nobody pressed the save button before leaving, so this text was kept by the way out itself.
  await expect(about(page)).toHaveValue("Люблю горы");

  // whoever reads isn't locked out by a line that comes and goes
  await page.evaluate(() => window.dispatchEvent(new Event("quilba-online")));
  await expect(about(page)).toHaveValue("Люблю горы");

  // the same account in a second window writes meanwhile
  const second = await context.newPage();
  // Pages of one context share cookies and storage, so this window changes the very draft that the
  // first one has open.
  await openApp(second, service, "#dating");
  await unlock(second, "2714");
  await about(second).fill("Люблю море");
  await expect(second.locator("#datingLocalStatus")).toHaveText("Черновик сохранён на устройстве");
  await about(page).fill("Люблю горы и лес");
  await expect(page.locator("#datingLocalStatus")).toContainText("Черновик изменён в другом окне");
  // Tries the browser's way back and the app's own navigation. Each has to end with the notice,
  // the same address and the unsaved text still in its field.
  for (const leave of [() => page.goBack(), () => page.getByRole("button", { name: "Чаты" }).click()]) {
    await leave();
    await expect(page.locator("#notice")).toContainText("Не закрывайте форму.");
    await expect(page).toHaveURL(/#dating$/);
    await expect(about(page)).toHaveValue("Люблю горы и лес");
  }
  // Saving by hand settles the conflict, and the same step back that was refused before now leaves
  // the form.
  await page.getByRole("button", { name: "Сохранить закрытый черновик" }).click();
  await expect(page.locator("#notice")).toContainText("Черновик сохранён. Он не опубликован.");
  await page.goBack();
  await expect(page).toHaveURL(/#more$/);
  await expect(tile).toBeVisible();
});

test("without a network and on a slow line the profile opens from the device, and finds the server again", async ({
  page,
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  await age(service, context, "1990-01-01");
  // The page is opened at the address of the network, not of the service; otherwise the delay
  // below wouldn't touch its requests.
  await openApp(page, network, "#dating");
  await page.getByLabel("Хочу создать отдельную пустую анкету знакомств").check();
  await page.getByRole("button", { name: "Создать черновик" }).click();
  const without = page.locator("#datingWithoutPin");
  await without.getByLabel("Мне исполнилось 18 лет").check();
  await without.getByRole("button", { name: "Использовать без PIN" }).click();
  await about(page).fill("Люблю горы");
  await expect(page.locator("#datingLocalStatus")).toHaveText("Черновик сохранён на устройстве");
  // The reload without a network can be answered by nothing but the device, so the app has to be
  // installed there first.
  await untilInstalled(page);

  await context.setOffline(true);
  await page.reload();
  const offline = "Работа без интернета. Изменения сохраняются на устройстве.";
  await expect(page.locator("#datingLocalStatus")).toHaveText(offline);
  await about(page).fill("Люблю горы и лес");
  await expect(page.locator("#datingLocalStatus")).toHaveText("Черновик сохранён на устройстве · без интернета");
  await context.setOffline(false);
  // The connection is back, but each request now waits 1.7 s. The offline status after the reload
  // shows that the page opened its local copy instead of waiting for the server.
  network.delayMs = 1700;
  await page.reload();
  await expect(page.locator("#datingLocalStatus")).toHaveText(offline);
  await expect(about(page)).toHaveValue("Люблю горы и лес");
  await page.getByRole("button", { name: "Проверить соединение" }).click();
  // The delay still applies: three requests in a row would already take 5.1 s, hence the longer
  // limit.
  await expect(page.locator("#datingLocalStatus")).toContainText("Серверная версия отличается", { timeout: 15_000 });
  await page.getByRole("button", { name: "Сохранить закрытый черновик" }).click();
  await expect(page.locator("#notice")).toContainText("Он не опубликован.");
  await network.close();
});
