/*
 * Drives the contacts page through writing, searching, drafts, offline use, changes of session and
 * very long lists. Most tests sign Ольга in, put rows into address_book directly, act on the page
 * and then compare what it shows with the rows. Changes made through service.change stand for
 * another device, since the open page takes no part in them. Tests that need the stored copy of
 * the page first open the installed app through install, and those about slow or lost answers go
 * through the faulty network's address instead of the service's own.
 */
import { type BrowserContext, chromium, type Page } from "@playwright/test";
import { chromiumPath } from "../scripts/machine.mjs";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** The page of contacts, which always shows the address book of the signed-in account. */

const entry = (page: Page, name: string) => page.getByRole("button", { name: `Открыть контакт ${name}` });
const status = (page: Page) => page.locator("#status");

/**
 * The words are matched exactly within the dialog, since the name of an entry or another action
 * might contain them.
 */
async function choose(page: Page, name: string, words: string): Promise<void> {
  await page.getByLabel(`Действия с контактом ${name}`).click();
  await page.getByRole("dialog", { name }).getByText(words, { exact: true }).click();
}

function addEntries(service: TestService, owner: string, names: readonly string[]): void {
  const sql = "insert into address_book (id, owner, name, phone, email, comment, info) values (?, ?, ?, ?, '', '', '')";
  service.change(({ run, atomic }) =>
    atomic(() => {
      // The index gives both the id and the number: the first name becomes c0 with +79051000000,
      // the second c1 with +79051000001. Later statements and expectations rely on this, so the
      // order of the names matters.
      for (const [index, name] of names.entries()) run(sql, `c${index}`, owner, name, `+7905${1000000 + index}`);
    }),
  );
}

/** Opens the page in the installed app, which stores it with its data for offline use. */
async function install(context: BrowserContext, service: TestService): Promise<Page> {
  const page = await context.newPage();
  await openApp(page, service);
  await untilInstalled(page);
  return page;
}

test("an entry is written, found, changed and deleted", async ({ page, context, service }) => {
  const olga = await service.signIn(context, "Ольга");
  addEntries(service, olga, ["Антон"]);
  await page.goto(`${service.address}/contacts.html`);
  await page.getByRole("button", { name: "Добавить контакт" }).click();
  await page.getByLabel("Имя", { exact: true }).fill("Марина");
  // Three digits are no number, so saving is refused and the form stays open with the name, which
  // isn't typed again.
  await page.getByLabel("Телефон").fill("916");
  await page.getByRole("button", { name: "Сохранить только в QUILBA" }).click();
  await expect(status(page)).toHaveText("Проверьте номер и выбранный код страны");
  await page.getByLabel("Телефон").fill("8 (916) 000-14-22");
  const download = page.waitForEvent("download");
  // This button does two things: it offers the file for the phone and also writes the entry, as
  // the list and the closed form show afterwards.
  await page.getByRole("button", { name: "Сохранить в телефон" }).click();
  expect((await download).suggestedFilename()).toBe("QUILBA-contact.vcf");
  // The number typed with a leading 8 is stored with +7 and belongs to a member, so the entry is
  // marked as one and has a picture.
  await expect(page.locator(".contact.member")).toHaveText(/Марина\s*\+79160001422/);
  await expect(page.locator(".contact.member img")).toBeVisible();
  await expect(page.locator("#form")).toBeHidden();

  await choose(page, "Марина", "Изменить");
  await page.getByLabel("Комментарий").fill("Ладога, котёл");
  // Enter in a field submits the form like the button that saves only in the app.
  await page.getByLabel("Почта").press("Enter");
  await expect(status(page)).toHaveText("Сохранено только в демо QUILBA. Уведомления никому не отправлены.");
  // Capitals find the lower-case "котёл" in the comment, so the search ignores case and covers
  // more than names.
  await page.getByLabel("Поиск", { exact: true }).fill("КОТЁЛ");
  await expect(page.getByRole("listitem")).toHaveCount(1);
  await choose(page, "Марина", "Удалить");
  await page.getByRole("button", { name: "Удалить", exact: true }).click();
  await expect(page.getByText("совпадений нет")).toBeVisible();
  await page.getByLabel("Поиск", { exact: true }).fill("");
  await choose(page, "Антон", "Пригласить в QUILBA");
  await expect(page.getByRole("link", { name: "Telegram" })).toBeVisible();
});

test("on a slow line the list has what was just saved, and a lost answer costs nothing", async ({
  context,
  service,
}) => {
  const olga = await service.signIn(context, "Ольга");
  addEntries(service, olga, ["Антон"]);
  const network = await openFaultyNetwork(service);
  const page = await install(context, { address: network.address } as TestService);
  const open = () => page.goto(`${network.address}/contacts.html`);
  await open();
  await expect(entry(page, "Антон")).toBeVisible();
  // The page has just shown the old name. With the delay, a stored copy would be at hand long
  // before the server's answer, yet the new name has to appear in the end.
  service.change(({ run }) => run("update address_book set name = 'Антон Ильич'"));
  network.delayMs = 1500;
  await open();
  await expect(entry(page, "Антон Ильич")).toBeVisible();
  await page.getByRole("button", { name: "Добавить контакт" }).click();
  await page.getByLabel("Имя", { exact: true }).fill("Соня");
  await page.getByLabel("Почта").fill("sonya@mail.example");
  // Only the next request of this kind is affected, so the second save gets through.
  network.next("POST /api/address-book", "broken answer");
  const save = page.getByRole("button", { name: "Сохранить только в QUILBA" });
  await save.click();
  await expect(status(page)).toHaveText("Сервер временно недоступен. Попробуйте позже.");
  // Opening the page anew discards everything in its memory; what was typed can return only from a
  // stored draft.
  await open();
  await expect(entry(page, "Антон Ильич")).toBeVisible();
  await expect(status(page)).toHaveText("Восстановлен незавершённый контакт.");
  await expect(page.getByLabel("Почта")).toHaveValue("sonya@mail.example");
  await save.click();
  await expect(status(page)).toHaveText(/^Сохранено только/);
  await open();
  // Exactly two entries: repeating the save after the lost answer must not add Соня twice. The
  // hidden form then shows that the successful save has also removed the draft.
  await expect(page.getByRole("listitem")).toHaveText([/Антон Ильич/, /Соня/]);
  await expect(page.locator("#form")).toBeHidden();
  await network.close();
});

test("without a network the book can be read and searched, but not written from an old copy", async ({
  context,
  service,
}) => {
  const olga = await service.signIn(context, "Ольга");
  addEntries(service, olga, ["Антон", "Соня"]);
  const page = await install(context, service);
  await page.goto(`${service.address}/contacts.html`);
  await expect(entry(page, "Соня")).toBeVisible();
  await service.stop();
  // With the service stopped, both the page and its list can come only from what the browser has
  // stored.
  await page.reload();
  await expect(entry(page, "Антон")).toBeVisible();
  await page.getByLabel("Поиск", { exact: true }).fill("соня");
  await expect(page.getByRole("listitem")).toHaveCount(1);
  // Reading and searching work on the stored copy, but the edit is refused at its start, before
  // anything can be typed that would rest on old data.
  await choose(page, "Соня", "Изменить");
  await expect(status(page)).toHaveText("Сервер сейчас недоступен. Изменить контакт можно, когда связь вернётся.");
});

// Each case pairs a word for the title with a function that ends Ольга's session from the other
// window. Both functions take the same three arguments, so the test below can call either; "as
// const" keeps the pairs as tuples and the words as literals.
for (const [how, leave] of [
  [
    "an exit",
    async (page: Page, _: BrowserContext, service: TestService) => {
      await page.goto(`${service.address}/account`);
      await page.getByRole("button", { name: "Выйти здесь" }).click();
      await page.getByRole("dialog").getByRole("button", { name: "Выйти" }).click();
    },
  ],
  [
    "a switch",
    async (_: Page, context: BrowserContext, service: TestService) => {
      // Signing in within the same context replaces the session that both windows share.
      await service.signIn(context, "Борис");
    },
  ],
] as const)
  test(`after ${how} in another window no name is left, and nothing is written`, async ({ context, service }) => {
    const olga = await service.signIn(context, "Ольга");
    addEntries(service, olga, ["Антон"]);
    const other = await install(context, service);
    const page = await context.newPage();
    await page.goto(`${service.address}/contacts.html`);
    await expect(entry(page, "Антон")).toBeVisible();
    await page.getByRole("button", { name: "Добавить контакт" }).click();
    await page.getByLabel("Имя", { exact: true }).fill("Соня");
    await page.getByLabel("Почта").fill("sonya@mail.example");
    await leave(other, context, service);
    // After a switch the page is made to send its form while another account is signed in. After
    // an exit nothing is pressed: the page has to leave by itself.
    if (how === "a switch") await page.getByRole("button", { name: "Сохранить только в QUILBA" }).click();
    await expect(page.getByText("Антон")).toBeHidden();
    await expect(page).not.toHaveURL(/contacts/);
    // the page may have been left again before it has loaded
    await page.goBack().catch(() => null);
    await expect(page.getByText("Антон")).toBeHidden();
    // The query names no owner, so it would also reveal Соня if she had been written into the book
    // of Борис.
    expect(service.change(({ all }) => all("select name from address_book"))).toEqual([{ name: "Антон" }]);
  });

test("a page that Back revives shows the book as it is now, and leaves when its session has ended", async ({
  service,
}) => {
  // Playwright switches the back-forward cache off by default, so this test needs a browser of its
  // own without that argument, and has to close it itself.
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    ignoreDefaultArgs: ["--disable-back-forward-cache"],
  });
  try {
    const context = await browser.newContext();
    addEntries(service, await service.signIn(context, "Ольга"), ["Антон"]);
    const page = await context.newPage();
    await page.goto(`${service.address}/contacts.html`);
    await expect(entry(page, "Антон")).toBeVisible();
    // The mark lives in the memory of the page. It is still there after Back only if the page was
    // revived and not loaded again, which the check further down relies on.
    await page.evaluate(() => Object.assign(window, { isRevived: true }));
    const comeBackAfter = async (change: string) => {
      await page.goto(`${service.address}/terms.html`);
      service.change(({ run }) => run(change));
      // A revived page fires no second load event, so waiting for the commit is all that can be
      // relied on.
      await page.goBack({ waitUntil: "commit" });
    };
    await comeBackAfter("update address_book set name = 'Антон Ильич'");
    expect(await page.evaluate(() => Reflect.get(window, "isRevived"))).toBe(true);
    await expect(entry(page, "Антон Ильич")).toBeVisible();
    // The revived page still holds the names in memory, so it has to notice by itself that its
    // session is gone.
    await comeBackAfter("delete from sessions");
    await expect(page).not.toHaveURL(/contacts/);
  } finally {
    await browser.close();
  }
});

test("what another device has written since is not undone by an edit", async ({ page, context, service }) => {
  addEntries(service, await service.signIn(context, "Ольга"), ["Антон"]);
  await page.goto(`${service.address}/contacts.html`);
  await expect(entry(page, "Антон")).toBeVisible();
  service.change(({ run }) => run("update address_book set comment = 'Электрик'"));
  // Puts the page's clock an hour ahead without firing its timers, so that the list it has read
  // looks an hour old when the edit begins.
  await page.clock.setSystemTime(Date.now() + 3_600_000);
  await choose(page, "Антон", "Изменить");
  await expect(page.getByLabel("Комментарий")).toHaveValue("Электрик");
  // Cancelling with the keyboard returns the focus to the button of the entry from which the edit
  // was opened.
  await page.getByRole("button", { name: "Отмена" }).press("Enter");
  await expect(page.getByLabel("Действия с контактом Антон")).toBeFocused();
});

test("an edit that was left takes over what has changed since, and saves only what was typed", async ({
  page,
  context,
  service,
}) => {
  const olga = await service.signIn(context, "Ольга");
  addEntries(service, olga, ["Антон", "Соня"]);
  const comment = page.getByLabel("Комментарий");
  const save = page.getByRole("button", { name: "Сохранить только в QUILBA" });
  // Starts an edit and abandons it without saving. The half second gives the page time to store
  // the draft before about:blank replaces it.
  const leave = async (name: string, text: string) => {
    await page.goto(`${service.address}/contacts.html`);
    await choose(page, name, "Изменить");
    await comment.fill(text);
    await page.waitForTimeout(500);
    await page.goto("about:blank");
  };
  const book = () => service.change(({ all }) => all("select name, phone, comment from address_book order by name"));

  await leave("Антон", "Электрик");
  service.change(({ run }) => run("update address_book set phone = '+79160001422' where id = 'c0'"));
  await page.goto(`${service.address}/contacts.html`);
  // Nobody has pressed "Изменить" here: the form reopens from the draft. The number was not
  // touched by the user, so it follows the server, while the typed comment stays.
  await expect(page.getByLabel("Телефон")).toHaveValue("+79160001422");
  await expect(comment).toHaveValue("Электрик");
  // and once more, while the form stands open
  service.change(({ run }) => run("update address_book set name = 'Антон Ильич' where id = 'c0'"));
  // Three changes meet here: the number came before the form opened, the name while it stood open,
  // and the comment from the user. The save must write only the comment, or the old name would
  // return.
  await save.click();
  await expect(status(page)).toHaveText(/^Сохранено только/);
  const anton = { name: "Антон Ильич", phone: "+79160001422", comment: "Электрик" };
  expect(book()).toEqual([anton, { name: "Соня", phone: "+79051000001", comment: "" }]);

  await leave("Соня", "Переплёт");
  service.change(({ run }) => run("delete from address_book where id = 'c1'"));
  await page.goto(`${service.address}/contacts.html`);
  await expect(status(page)).toHaveText("Этого контакта уже нет в адресной книге. Сохранение добавит его заново.");
  // The row no longer exists, so the draft has to hold the whole entry: name and number come back
  // along with the comment, though only the comment was typed.
  await save.click();
  await expect(status(page)).toHaveText(/^Сохранено только/);
  expect(book()).toEqual([anton, { name: "Соня", phone: "+79051000001", comment: "Переплёт" }]);

  await choose(page, "Антон Ильич", "Изменить");
  await comment.fill("Сантехник");
  service.change(({ run }) => run("delete from address_book where id = 'c0'"));
  // This time the deletion comes while the form is open, without a warning beforehand; the save
  // again restores the complete entry.
  await save.click();
  await expect(status(page)).toHaveText(/^Сохранено только/);
  expect(book()).toContainEqual({ ...anton, comment: "Сантехник" });
});

test("the edit of a second contact doesn't throw away what was typed about the first", async ({
  page,
  context,
  service,
}) => {
  addEntries(service, await service.signIn(context, "Ольга"), ["Антон", "Соня"]);
  await page.goto(`${service.address}/contacts.html`);
  await choose(page, "Антон", "Изменить");
  await page.getByLabel("Комментарий").fill("Электрик");
  // The form is still open with unsaved text, so this doesn't switch at once but asks. "Вернуться"
  // keeps the first edit as it was, name and comment included.
  await choose(page, "Соня", "Изменить");
  await page.getByRole("button", { name: "Вернуться", exact: true }).click();
  await expect(page.getByLabel("Комментарий")).toHaveValue("Электрик");
  await expect(page.getByLabel("Имя", { exact: true })).toHaveValue("Антон");
  await choose(page, "Соня", "Изменить");
  // Agreeing drops the text about Антон. The empty comment shows that it hasn't slipped into the
  // form of Соня.
  await page.getByRole("button", { name: "Закрыть", exact: true }).click();
  await expect(page.getByLabel("Имя", { exact: true })).toHaveValue("Соня");
  await expect(page.getByLabel("Комментарий")).toHaveValue("");
});

test("on the own machine the book is only tried out: nothing reaches the server", async ({
  page,
  context,
  service,
}) => {
  // The copy inherits everything from the service and replaces only the address, so the same
  // server and database are reached under 127.0.0.1. The sign-in goes through the copy too, as the
  // session has to belong to that host.
  const local: TestService = Object.create(service, { address: { value: `http://127.0.0.1:${service.port}` } });
  const olga = await local.signIn(context, "Ольга");
  addEntries(service, olga, ["Антон", "Соня"]);
  await page.goto(`${local.address}/contacts.html`);
  await choose(page, "Антон", "Удалить");
  await page.getByRole("button", { name: "Удалить", exact: true }).click();
  await expect(status(page)).toHaveText("Контакт удалён.");
  await choose(page, "Соня", "Изменить");
  await page.getByLabel("Имя", { exact: true }).fill("Соня, переплёт");
  await page.getByRole("button", { name: "Сохранить только в QUILBA" }).click();
  await expect(status(page)).toHaveText(/^Сохранено только/);
  // The deletion and the new name survive a reload although the database below still has both rows
  // unchanged, so they are kept in the browser.
  await page.reload();
  await expect(page.getByRole("listitem")).toHaveText([/Соня, переплёт/]);
  expect(service.change(({ all }) => all("select name from address_book order by name"))).toEqual([
    { name: "Антон" },
    { name: "Соня" },
  ]);
});

test("a page without a session says what is missing", async ({ page, service }) => {
  await page.goto(`${service.address}/contacts.html`);
  await expect(status(page)).toHaveText(/Войдите|войдите/);
});

test("of 5,000 entries only those near the view are drawn", async ({ page, context, service }) => {
  const olga = await service.signIn(context, "Ольга");
  addEntries(
    service,
    olga,
    Array.from({ length: 5000 }, (_, index) => `Контакт ${index}`),
  );
  await page.goto(`${service.address}/contacts.html`);
  await expect(entry(page, "Контакт 0")).toBeVisible();
  // The list scrolls inside #main, not in the window, so the scrolling has to happen there.
  await page.locator("#main").evaluate((main) => main.scrollTo(0, main.scrollHeight));
  await expect(entry(page, "Контакт 4999")).toBeInViewport();
  // The count isn't retried, so it comes after the last entry is in view, when the rows near the
  // end have been drawn.
  expect(await page.getByRole("listitem").count()).toBeLessThan(40);
  // editing an entry keeps the scroll position
  await choose(page, "Контакт 4999", "Изменить");
  await page.getByLabel("Комментарий").fill("Последний");
  await page.getByRole("button", { name: "Сохранить только в QUILBA" }).click();
  await expect(entry(page, "Контакт 4999")).toContainText("Последний");
  await expect(entry(page, "Контакт 4999")).toBeInViewport();
  // The list shrinks from 5,000 entries to one while the view is at its far end; the match must be
  // visible without further scrolling.
  await page.getByLabel("Поиск", { exact: true }).fill("Контакт 2599");
  await expect(entry(page, "Контакт 2599")).toBeInViewport();
});

test("the search also finds members who are not written down, and leads to a chat with them", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Ольга");
  await page.goto(`${service.address}/contacts.html`);
  await page.getByLabel("Поиск", { exact: true }).fill("марин");
  const members = page.getByRole("list", { name: "Участники QUILBA" });
  // The book has no such entry, so the match comes from the separate list of members. Half a name
  // in lower case suffices, and the click requires that just one member matches.
  await members.getByRole("button", { name: "Профиль" }).click();
  await expect(page.getByRole("dialog")).toContainText("Санкт-Петербург");
  await page.getByRole("dialog").getByRole("button", { name: "Закрыть" }).click();
  await members.getByRole("button", { name: "Написать" }).click();
  await expect(page.locator(".chat-title")).toContainText("Марина Ковалёва");
});
