/*
 * Follows one journey in a phone-sized page: a dating draft is made behind a PIN, the PIN is
 * forgotten and replaced with a code sent to the phone, and both texts are found again. The text
 * that was saved with the button opens under the new PIN, while the later one is kept as a copy
 * that needs the old PIN. The steps share one page and build on each other, so their order
 * matters.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, test } from "./service";

const phone = "+79001234567";

/**
 * Fills just the named fields and submits; a field that is left out keeps what it holds. The later
 * call with { repeat: "4321" } counts on the code and the PIN still standing in the form.
 */
async function typePin(page: Page, form: string, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.locator(`${form} [name=${name}]`).fill(value);
  await page.locator(`${form} [type=submit]`).click();
}

test.use({ viewport: { width: 390, height: 844 } });

test("a forgotten PIN is replaced by a code from the phone, and the old text opens with the old PIN", async ({
  page,
  context,
  service,
}) => {
  const anna = await service.signIn(context, "Анна");
  service.change(({ run }) => {
    run("update accounts set birth = '1990-05-01' where id = ?", anna);
    run("insert into logins (contact, account, confirmed) values (?, ?, 1)", phone, anna);
  });
  await openApp(page, service, "#dating");
  await page.getByText("Хочу создать отдельную пустую анкету").click();
  await page.getByRole("button", { name: "Создать черновик" }).click();
  await page.locator("#datingSetup").getByText("Мне исполнилось 18 лет").click();
  await typePin(page, "#datingSetup", { pin: "1234", repeat: "1234" });
  const about = page.getByLabel("О себе");
  await about.fill("Люблю горы");
  await page.getByRole("button", { name: "Сохранить закрытый черновик" }).click();
  await expect(page.locator("#notice")).toContainText("Черновик сохранён. Он не опубликован.");
  // Never saved with the button, so after the reset this text can come back only from the copy on
  // the device.
  await about.fill("Только на этом устройстве");
  // who leaves waits for the device
  await page.getByRole("button", { name: "Чаты" }).click();
  await expect(page.locator(".inbox")).toBeVisible();
  await page.reload();
  await page.goBack();
  await page.getByRole("button", { name: "Забыли PIN?" }).click();
  await page.getByRole("button", { name: "Отправить SMS с кодом" }).click();
  await expect(page.getByText("Код отправлен на +7 ••••• 67.")).toBeVisible();
  await page.getByLabel("Новый PIN").fill("4321");
  // the message is read in another app
  await page.evaluate(() => {
    // An own property hides the getter that document inherits, and deleting it uncovers the real
    // value again. Listeners run within dispatchEvent, so they still see true.
    Object.defineProperty(document, "hidden", { configurable: true, value: true });
    document.dispatchEvent(new Event("visibilitychange"));
    Reflect.deleteProperty(document, "hidden");
  });
  await expect(page.getByLabel("Новый PIN")).toHaveValue("");
  const code = service.codeFor(phone);
  await typePin(page, "#datingResetConfirm", { code, pin: "4321", repeat: "4312" });
  await expect(page.getByText("Коды не совпадают")).toBeVisible();
  await typePin(page, "#datingResetConfirm", { repeat: "4321" });
  await expect(about).toHaveValue("Люблю горы");

  await page.getByRole("button", { name: "Сохранённые копии прежних PIN (1)" }).click();
  await typePin(page, "#datingRetainedForm", { pin: "4321" });
  await expect(page.getByText("Не удалось открыть локальный черновик с этим PIN")).toBeVisible();
  await typePin(page, "#datingRetainedForm", { pin: "1234" });
  await expect(page.getByLabel("Старая копия")).toHaveValue("Только на этом устройстве");
  await page.getByRole("button", { name: "Назад к текущему черновику" }).click();
  await expect(about).toHaveValue("Люблю горы");
});
