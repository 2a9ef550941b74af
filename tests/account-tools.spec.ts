/*
 * Works through the account's header menu and the page of the reserve address as a user would,
 * then compares the outcome with the server's database. `details` and `writeCaption` go to the
 * database directly, while the `change…` and `choosePhoto` helpers only fill in a form and leave
 * the press to `save`. That split lets a test slip something in between, such as another account
 * signing in. The tests about a slow line first let the worker install and only then raise the
 * network's delay.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** What users see and change in the header menu of their account, and the page of the reserve address. */

const openMenu = (page: Page) => page.getByLabel("Меню приложения").click();

/**
 * In the database `exists` gives 1 or 0, hence the numbers for `photo` in the expected values.
 */
const details = (service: TestService, account: string) =>
  service.change(({ one }) =>
    one(
      "select caption, birth, exists (select 1 from avatars where account = id) as photo from accounts where id = ?",
      account,
    ),
  );

/**
 * Changes the text behind the app's back, as another device would: the open page isn't told.
 */
const writeCaption = (service: TestService, account: string, caption: string) =>
  service.change(({ run }) => run("update accounts set caption = ? where id = ?", caption, account));

async function changeInformation(page: Page, text: string): Promise<void> {
  await openMenu(page);
  await page.getByRole("button", { name: "Информация" }).click();
  await page.getByLabel("Несколько слов о себе").fill(text);
}

async function changeBirthDate(page: Page, date: string): Promise<void> {
  await openMenu(page);
  await page.getByRole("button", { name: "Изменить дату рождения" }).click();
  await page.getByLabel("Дата рождения", { exact: true }).fill(date);
}

async function choosePhoto(page: Page): Promise<void> {
  await openMenu(page);
  await page.getByLabel("Моя аватарка — добавить или изменить").click();
  await page.getByRole("button", { name: "Создать аватарку" }).click();
  await page.getByRole("button", { name: "Выбрать аватарку" }).click();
}

/**
 * The match is exact because "Сохранить" is also the beginning of the other two buttons' names.
 */
const save = (page: Page, words: string) => page.getByRole("button", { name: words, exact: true }).click();

test("information, birth date and photo survive a slow line and a change on another device", async ({
  page,
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const anna = await service.signIn(context, "Анна");
  writeCaption(service, anna, "Пеку хлеб");
  await openApp(page, network);
  await untilInstalled(page);
  const line = page.locator(".own-line");
  await openMenu(page);
  await expect(line).toHaveText("Пеку хлеб");
  // The second press closes the menu again. Left open, it would be closed by the next `openMenu`,
  // and the button after that couldn't be found.
  await openMenu(page);

  // the device's copy arrives before the server's answer
  writeCaption(service, anna, "Вожу в походы");
  // Answers now take 1.5 seconds, so the device's older text can be drawn first. The field has to
  // end up with the server's newer one, for which `toHaveValue` keeps looking until its timeout.
  network.delayMs = 1500;
  await openMenu(page);
  await page.getByRole("button", { name: "Информация" }).click();
  const field = page.getByLabel("Несколько слов о себе");
  await expect(field).toHaveValue("Вожу в походы");
  await expect(page.getByText("Информация (до 50 символов).")).toBeVisible();
  // The text has 43 characters, within the limit of 50. The closing bracket is part of the
  // address, and the check of the link below fails if the link stops before it.
  await field.fill("О хлебе: https://site.example/хлеб_(ржаной)");
  await save(page, "Сохранить");
  await expect(page.locator("#notice")).toHaveText("Информация сохранена.");

  await changeBirthDate(page, "1990-05-17");
  await save(page, "Сохранить дату рождения");
  await expect(page.locator("#notice")).toHaveText("Дата рождения сохранена.");

  await choosePhoto(page);
  await save(page, "Сохранить фото");
  await expect(page.locator("#notice")).toHaveText("Фото профиля сохранено.");
  await openMenu(page);
  await expect(page.getByAltText("Моя аватарка")).toBeVisible();
  await expect(line.getByRole("link")).toHaveText("https://site.example/хлеб_(ржаной)");
  expect(details(service, anna)).toEqual({
    caption: "О хлебе: https://site.example/хлеб_(ржаной)",
    birth: "1990-05-17",
    photo: 1,
  });
  await network.close();
});

// A row holds the words for the title, the step that fills in the form and the name of its save
// button.
for (const [what, prepare, words] of [
  ["information", (page: Page) => changeInformation(page, "Я Анна"), "Сохранить"],
  ["birth date", (page: Page) => changeBirthDate(page, "1990-05-17"), "Сохранить дату рождения"],
  ["photo", choosePhoto, "Сохранить фото"],
] as const)
  test(`an old tab leaves the ${what} of the next account alone`, async ({ page, context, service }) => {
    const anna = await service.signIn(context, "Анна");
    await openApp(page, service);
    await prepare(page);
    // otherwise the tab's own requests would reveal the switch, and it would leave before the press; a refusal would
    // count as a broken connection, and then nothing is sent
    await context.route("**/api/me", () => undefined);
    // Pages of one context share their cookies: the tab was drawn for the first account, but its
    // requests now carry the session of the second.
    const boris = await service.signIn(context, "Борис");
    // What a new account looks like. Both accounts are compared with it, so a write that lands in
    // either of them shows.
    const untouched = { caption: "", birth: "", photo: 0 };
    // Listens before the press, or a quick refusal could be missed.
    const reply = page.waitForResponse((response) => response.request().method() === "POST");
    await save(page, words);
    expect((await reply).status()).toBe(409);
    expect([details(service, anna), details(service, boris)]).toEqual([untouched, untouched]);
  });

test("the menu leads to the reserve address, which a slow line doesn't keep from being confirmed", async ({
  page,
  context,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  const anna = await service.signIn(context, "Анна");
  await openApp(page, network);
  await untilInstalled(page);
  network.delayMs = 1500;
  await openMenu(page);
  await page.getByRole("link", { name: "Вход и безопасность" }).click();
  const status = page.locator("#reserveStatus");
  await expect(status).toHaveText("Укажите отдельную резервную почту.");
  // Typed with capitals on purpose: the code and the stored login are looked up in small letters
  // below.
  await page.getByLabel("Резервная почта").fill("Anna.Reserve@mail.example");
  const request = page.getByRole("button", { name: "Получить код" });
  await expect(request).toBeDisabled();
  // The button for the code is disabled until the boxes are ticked. The click below waits for it
  // to become enabled.
  for (const box of await page.getByRole("checkbox").all()) await box.check();
  await request.click();
  await expect(status).toHaveText("Код отправлен. Почта ещё не подтверждена.");
  const code = page.getByLabel("Код из письма");
  const right = service.codeFor("anna.reserve@mail.example");
  // The wrong code has to differ from the right one even by chance: if the right one is all zeros,
  // ones are typed instead.
  await code.fill(right === "00000000" ? "11111111" : "00000000");
  await page.getByRole("button", { name: "Подтвердить почту" }).click();
  await expect(status).toHaveClass(/error/);
  // The text is kept as it is, so that the check after the pause notices any change of it.
  const refusal = (await status.textContent()) ?? "";
  // the countdown of the code must not replace the error text
  await page.waitForTimeout(1500);
  await expect(status).toHaveText(refusal);
  // One wrong attempt must not use up the code: the same one is accepted now.
  await code.fill(right);
  await page.getByRole("button", { name: "Подтвердить почту" }).click();
  await expect(status).toHaveText("Резервная почта подтверждена и привязана к аккаунту.");
  // The page's words aren't enough: the address has to be confirmed in the database and belong to
  // this account.
  const owner = service.change(({ one }) =>
    one("select account from logins where contact = 'anna.reserve@mail.example' and confirmed > 0"),
  );
  expect(owner).toEqual({ account: anna });
  await page.getByRole("link", { name: "Сеансы, PIN и выход" }).click();
  await expect(page.getByRole("heading", { name: "Добавить почту или телефон" })).toBeVisible();
  await network.close();
});
