/*
 * Takes the support form through two windows of one browser context, which share the storage of
 * the device. The first window checks that its draft outlives a paste that is cut short and a
 * second entry through another button. Then each window saves over the same draft, and the losing
 * text has to stay within reach as another version. Restoring one swaps it with the current text,
 * and a reload of the other window shows the result.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, test } from "./service";

const text = (page: Page) => page.getByLabel("Ваше пожелание");
const says = (page: Page, words: string) => expect(page.locator(".suggestion [role=status]")).toContainText(words);

test("a suggestion waits on the device, and two windows lose none of their texts", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service, "#more");
  await page.getByRole("button", { name: "Написать в поддержку" }).click();
  await page.getByLabel("Тема").selectOption("Ошибка");
  await text(page).fill("Список прыгает при звонке");
  await says(page, "Черновик сохранён на устройстве");
  await text(page).fill("ж".repeat(2500));
  // Copies the 2500 letters and pastes them behind themselves, which would make 5000. Keys are
  // used because fill sets the value without a paste.
  for (const keys of ["Control+a", "Control+c", "End", "Control+v"]) await text(page).press(keys);
  await expect(page.locator("#notice")).toContainText("Конец вставленного текста не вошёл.");
  await text(page).fill("Список прыгает при звонке");
  await says(page, "Черновик сохранён на устройстве");
  // nothing is lost, so nobody asks
  await page.getByRole("button", { name: "Назад в разделы" }).click();
  await page.getByRole("button", { name: "Предложить улучшение" }).click();
  await expect(text(page)).toHaveValue("Список прыгает при звонке");
  await expect(page.getByLabel("Тема")).toHaveValue("Ошибка");

  const other = await context.newPage();
  await openApp(other, service, "#suggestions");
  await expect(text(other)).toHaveValue("Список прыгает при звонке");
  await text(other).fill("Из второго окна");
  await says(other, "Черновик сохранён на устройстве");
  // This window still holds the text from before the other one saved, so its own save must neither
  // overwrite "Из второго окна" nor be dropped.
  await text(page).fill("Из первого окна");
  await says(page, "Ваша версия сохранена отдельно");

  await page.getByRole("button", { name: "Другие версии (1)" }).click();
  await page.getByRole("button", { name: "Восстановить эту версию" }).click();
  await says(page, "Версия восстановлена.");
  await page.getByRole("button", { name: "Открыть письмо в поддержку" }).click();
  await says(page, "Открываем почтовую программу.");
  // The reload makes the other window read what the device holds now. The count stays at one,
  // because the restored version left the list and "Из второго окна" took its place.
  await other.reload();
  await expect(text(other)).toHaveValue("Из первого окна");
  await other.getByRole("button", { name: "Другие версии (1)" }).click();
  await expect(other.getByRole("dialog")).toContainText("Ошибка: Из второго окна");
});
