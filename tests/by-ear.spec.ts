/*
 * Drives real pages and checks two things on them: which words reach a live region, and which
 * element holds the focus after a key press. A test that counts announcements first brings the
 * page to a quiet state, then installs an observer, acts, and reads what the observer has
 * gathered. The gathered list lives inside the page, so a full page load ends it and a new
 * observer has to be installed. Other tests look at the accessible names and descriptions of what
 * is on the screen, or measure it: the ring of the focus, colours, heights. The pages, their
 * accounts and the service come from fixtures, and several tests put their own data into the
 * service first.
 */
import { setTimeout } from "node:timers/promises";
import type { Locator, Page } from "@playwright/test";
import { startCall, talking, test as withCalls } from "./callers";
import { expect, openApp } from "./service";
import { test } from "./two-people";

/** People who only hear the screen, or only have a keyboard: what is said, and where the focus goes. */

const heard = (page: Page, text: string | RegExp) => page.getByRole("status").filter({ hasText: text });
/**
 * The selector doesn't match the body, so a count of 0 means that the focus was lost to the page
 * and a count of 1 that some element still holds it.
 */
const focused = (page: Page) => page.locator(":focus");

/** Notes what is read aloud from now on. The result gives it. */
async function listen(page: Page): Promise<() => Promise<string[]>> {
  // A handle refers to the array inside the page, which goes on growing. With evaluate, the test
  // would get a copy made before anything was said.
  const said = await page.evaluateHandle(() => {
    const said: string[] = [];
    // When text changes in place, the target is a text node, which has no closest, so the search
    // starts at its parent. A change outside of every live region gives undefined and is dropped
    // below.
    const lineOf = ({ target }: MutationRecord) =>
      (target instanceof Element ? target : target.parentElement)?.closest("[role=status], [role=alert], [aria-live]");
    new MutationObserver((changes) => {
      // a dialog silences what is outside of it
      const place = [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;
      // One batch may hold several changes of the same region, and the Set makes one entry of
      // them. A later batch gives a new entry even if the words are equal, so a repeated message
      // is counted again. A region that was just emptied has no text and adds nothing.
      for (const line of new Set(changes.map(lineOf)))
        if (line?.textContent && line.ariaLive !== "off" && place.contains(line) && line.checkVisibility())
          said.push(line.textContent);
    }).observe(document.body, { childList: true, characterData: true, subtree: true });
    // This is the array that the observer pushes into, not a copy of it.
    return said;
  });
  // Each call takes a fresh copy of the list as it stands, which is why the result can be given to
  // expect.poll. Nothing is removed by reading: later expectations have to include the earlier
  // entries.
  return () => said.jsonValue();
}

/**
 * Needs an open conversation. It returns after the click and doesn't wait for the server, so a
 * test that depends on the delivery has to wait for a sign of it.
 */
async function write(page: Page, text: string): Promise<void> {
  await page.getByRole("textbox", { name: "Текст сообщения" }).fill(text);
  await page.getByRole("button", { name: "Отправить сообщение" }).click();
}

test("news has a sender, in its conversation and outside of it", async ({ anna, boris }) => {
  // A locator is looked up at the time of use, so it can be made here, before the conversation is
  // open.
  const log = boris.getByRole("log");
  await write(anna, "Привет");
  await expect(heard(boris, "Новое сообщение: Анна")).toHaveCount(1);
  // the words and the time of the last message
  await expect(boris.getByRole("button", { name: /^Анна/ })).toHaveAccessibleDescription(/^Привет .+ \d\d:\d\d$/);

  await boris.getByRole("button", { name: /^Анна/ }).click();
  await expect(boris.getByRole("heading", { name: "Анна" })).toHaveCount(1);
  await expect(boris).toHaveTitle("Анна — Квилба");
  await write(boris, "Здравствуй");
  // With a list, toHaveText wants exactly this number of articles in this order: two messages, the
  // older one first.
  await expect(log.getByRole("article")).toHaveText([/^Анна: Привет/, /^Вы: Здравствуй/]);
  const menu = log.getByRole("button", { name: "Действия с сообщением" });
  // The menu buttons share one name, so the description has to tell whose menu it is. The last one
  // belongs to the answer that was just sent.
  await expect(menu.last()).toHaveAccessibleDescription("Здравствуй");
});

test("the very first message is said, and what a search has found", async ({ anna, boris, service }) => {
  await openApp(boris, service, "#people");
  await boris.getByRole("textbox", { name: "Что ищем" }).fill("Анна");
  await boris.getByRole("textbox", { name: "Что ищем" }).press("Enter");
  await expect(heard(boris, /^Найдено: \d+$/)).toHaveCount(1);
  // A search without a result has to speak as well, otherwise silence would sound like a search
  // that is still running.
  await boris.getByRole("textbox", { name: "Что ищем" }).fill("Такого нет");
  await boris.getByRole("textbox", { name: "Что ищем" }).press("Enter");
  await expect(heard(boris, "Ничего не найдено")).toHaveCount(1);

  await boris.getByRole("textbox", { name: "Что ищем" }).fill("Анна");
  await boris.getByRole("textbox", { name: "Что ищем" }).press("Enter");
  // The name alone could match more than one person, and a click on several matches is an error,
  // so the one with this surname is left out.
  const person = boris.locator(".person", { hasText: "Анна", hasNotText: "Белова" });
  await person.getByRole("button", { name: "Написать" }).click();
  // The empty conversation has to be on the screen before Anna writes. Only then does her message
  // arrive in a log that was there without any content.
  await expect(boris.getByText("Сообщений пока нет")).toBeVisible();
  await write(anna, "Привет");
  await expect(boris.getByRole("article")).toBeVisible();
  await expect(boris.getByRole("log")).toHaveAttribute("aria-live", "polite");
  await boris.getByRole("textbox", { name: "Поиск в переписке" }).fill("Привет");
  await expect(heard(boris, "Найдено: 1")).toHaveCount(1);

  await boris.getByRole("button", { name: "Поиск переписки" }).click();
  await boris.getByRole("textbox", { name: "Поиск переписки" }).fill("Анна");
  // The digit has to be 1 to 9, so "Чатов найдено: 0" wouldn't pass.
  await expect(heard(boris, /^Чатов найдено: [1-9]/)).toHaveCount(1);

  await openApp(boris, service, "#market");
  const wanted = boris.getByRole("textbox", { name: "Поиск объявлений" });
  await wanted.fill("кресло");
  await wanted.press("Enter");
  await expect(heard(boris, "Найдено: 1")).toHaveCount(1);
  await wanted.fill("Такого нет");
  await wanted.press("Enter");
  await expect(heard(boris, "Ничего не найдено")).toHaveCount(1);

  await boris.goto(`${service.address}/beauty.html`);
  await boris.getByRole("searchbox", { name: "Услуга, специалист или клиника" }).fill("Стрижка");
  await boris.getByRole("searchbox", { name: "Услуга, специалист или клиника" }).press("Enter");
  await expect(heard(boris, "Найдено: 1")).toHaveCount(1);
  // There is no first() here: the search above has left one offer, and a second button of this
  // name would make the press fail.
  await boris.getByRole("button", { name: "Свободное время" }).press("Enter");
  // Two digits are wanted, so the "Найдено: 1" of the search before can't pass for the answer to
  // this press.
  await expect(heard(boris, /^Найдено: \d\d$/)).toHaveCount(1);
});

/** Notes which messages are read aloud from now on. The result gives them. */
async function listenToMessages(page: Page): Promise<() => Promise<string[]>> {
  // This waits for a log to exist and then observes that very element. If the page puts another
  // log in its place, nothing more is noted.
  const said = await page.getByRole("log").evaluateHandle((log) => {
    const said: string[] = [];
    new MutationObserver((changes) => {
      for (const { target, addedNodes } of changes) {
        // The nearest region around the change decides, and the log itself counts as one. Its
        // aria-live is read when the callback runs, which is after the script that made the change
        // has finished, so switching it off for a moment and back on in the same script doesn't
        // hide an addition.
        const place = target instanceof Element ? target : target.parentElement;
        if (place?.closest("[aria-live], [role=status], [role=log]")?.ariaLive === "off") continue;
        // Every added node is an entry of its own, unlike in listen, where a batch is joined by
        // region. A message that is taken out and put in again therefore shows up twice.
        said.push(...[...addedNodes].map(({ textContent }) => textContent ?? ""));
      }
    }).observe(log, { childList: true, subtree: true });
    return said;
  });
  return () => said.jsonValue();
}

test("an own message is read once, whatever its way", async ({ anna }) => {
  const said = await listenToMessages(anna);
  await write(anna, "Привет");
  // The mark shows that the server has answered. Reading the list earlier would miss a second copy
  // that comes with the answer.
  await expect(anna.getByRole("img", { name: "Принято сервером" })).toBeVisible();
  expect(await said()).toEqual([expect.stringMatching(/^Вы: Привет/)]);
});

test("who writes before the history is there hears his message, and not the history", async ({
  anna,
  browser,
  service,
}) => {
  await write(anna, "Привет");
  // The message has to be on the server before the other person opens the conversation, otherwise
  // there would be no history to hold back.
  await expect(anna.getByRole("img", { name: "Принято сервером" })).toBeVisible();
  // a service worker would send the request past the route
  const context = await browser.newContext({ serviceWorkers: "block" });
  await service.signIn(context, "Борис");
  const other = await context.newPage();
  // The function given to a Promise runs at once, so answer is already the real resolve when the
  // route below is set up. The empty function only gives the variable a value until then.
  let answer = () => {};
  const isWritten = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Requests for the conversation wait here until answer() is called. After that the promise stays
  // resolved, so the later ones, such as those of the search, go through without a delay. The
  // route has to be there before the app opens.
  await other.route("**/api/thread?*", async (route) => {
    await isWritten;
    await route.continue();
  });
  await openApp(other, service);
  await other.getByRole("button", { name: /^Анна/ }).click();
  // The history is still held back at this point, so the observer sees both the own message and
  // the later arrival of the history.
  const said = await listenToMessages(other);
  await write(other, "Я в пути");
  // Exactly one article: the own message is shown although the history hasn't come.
  await expect(other.getByRole("article")).toHaveText([/^Вы: Я в пути/]);
  answer();
  // The history has to take its place above the message that was there first. Waiting for both
  // articles also makes sure that the list is read after the history was added.
  await expect(other.getByRole("article")).toHaveText([/^Анна: Привет/, /^Вы: Я в пути/]);
  expect(await said()).toEqual([expect.stringMatching(/^Вы: Я в пути/)]);
  // the end of a search brings the history back
  const search = other.getByRole("textbox", { name: "Поиск в переписке" });
  await search.fill("пути");
  await expect(other.getByRole("article")).toHaveCount(1);
  await search.fill("");
  await expect(other.getByRole("article")).toHaveCount(2);
  // Still the one entry from before: neither the filtered list nor the returned history was read
  // aloud.
  expect(await said()).toHaveLength(1);
  await context.close();
});

test("a question is heard and seen with its subject", async ({ anna, service }) => {
  const asked = (title: string) => anna.getByRole("dialog", { name: title });
  await write(anna, "Встречаемся в семь");
  await anna.getByRole("button", { name: "Действия с сообщением" }).click();
  await anna.getByRole("button", { name: "Удалить у всех" }).click();
  // The words of the message come first and the warning follows, so it's heard what would be
  // deleted before the consequence is.
  await expect(asked("Удалить у всех?")).toHaveAccessibleDescription(/^Встречаемся в семь Вместо текста/);
  // Leaves the question without confirming it.
  await anna.keyboard.press("Escape");

  await openApp(anna, service, "#people");
  await anna.getByRole("textbox", { name: "Что ищем" }).fill("Борис");
  await anna.getByRole("textbox", { name: "Что ищем" }).press("Enter");
  await anna.getByRole("button", { name: "Заблокировать" }).first().click();
  await expect(asked("Заблокировать пользователя?")).toHaveAccessibleDescription(/^Борис Пользователь перестанет/);
  await anna.keyboard.press("Escape");

  await openApp(anna, service, "#notebook");
  // The new account's notebook gets a topic first, and the note is then written into it.
  await anna.getByRole("button", { name: "Добавить тему" }).click();
  await anna.getByLabel("Название").fill("Дом");
  await anna.getByRole("button", { name: "Сохранить" }).click();
  // Without exact, a name matches by any part of it, so other buttons that contain this word would
  // match too.
  await anna.getByRole("button", { name: "Заметка", exact: true }).click();
  await anna.locator("#noteForm textarea").fill("Купить краску");
  await anna.locator("#noteForm [type=submit]").click();
  await anna.getByRole("article").getByRole("button", { name: "В корзину" }).click();
  await expect(asked("Переместить запись в корзину?")).toHaveAccessibleDescription(/^Купить краску .+ Её можно будет/);
});

test("a channel begins with its name, and a booking leads to the visits", async ({ anna, boris, service }) => {
  // The request is sent from inside Anna's page, so it carries her session and the channel belongs
  // to her. Boris then meets it as somebody who hasn't joined.
  await anna.evaluate(async () => {
    const channel = { title: "Ладога рядом", topic: "Путешествия", description: "Стоянки", format: "Канал" };
    const body = JSON.stringify({ ...channel, requestId: "channel", access: "open", radius: "5" });
    await fetch("/api/groups", { method: "POST", headers: { "content-type": "application/json" }, body });
  });
  await openApp(boris, service, "#groups");
  await boris
    .getByRole("article")
    .filter({ hasText: "Ладога рядом" })
    .getByText("Посмотреть и вступить")
    .press("Enter");
  // A loose match ignores case and would also take "Посмотреть и вступить", which was pressed just
  // before.
  await boris.getByRole("button", { name: "Вступить", exact: true }).press("Enter");
  // The button that was pressed belongs to the preview. The focus has to go on to the name of the
  // channel, where reading begins.
  await expect(focused(boris)).toHaveText("Ладога рядом");

  await boris.goto(`${service.address}/beauty.html`);
  await boris.getByRole("searchbox", { name: "Услуга, специалист или клиника" }).press("Enter");
  await boris.getByRole("button", { name: "Свободное время" }).first().press("Enter");
  await boris.locator("[data-book]").first().press("Enter");
  await boris.getByRole("button", { name: "Записаться", exact: true }).press("Enter");
  await expect(focused(boris)).toHaveText("Мои записи");
});

test("a form is silent while one types, and tells in the pause how its draft does", async ({
  anna,
  boris,
  service,
}) => {
  // Checks one form: exactly one announcement for the whole text, and none for a further change
  // with the same outcome.
  async function type(page: Page, field: Locator): Promise<void> {
    // The click comes before the observer, so that whatever is said on entering the field isn't
    // counted.
    await field.click();
    const said = await listen(page);
    // Twelve characters, 30 ms apart, take about a third of a second. A form that spoke after
    // every character would give several entries and fail the next line.
    await field.pressSequentially("Дача у озера", { delay: 30 });
    await expect.poll(said).toEqual([expect.stringContaining("сохранён")]);
    // the same again would be no news
    await field.press("Tab");
    await field.press("!");
    // That nothing is said can't be polled for, so the test has to let the time pass in which a
    // second announcement would come. A shorter wait could end before the draft is saved again.
    await page.waitForTimeout(1500);
    expect(await said()).toHaveLength(1);
  }
  await anna.getByRole("button", { name: "Прикрепить файл" }).click();
  await anna.getByRole("button", { name: "Опрос" }).click();
  await type(anna, anna.getByLabel("Вопрос опроса"));
  await openApp(boris, service, "#suggestions");
  await type(boris, boris.getByLabel("Ваше пожелание"));
  await openApp(boris, service, "#market");
  await boris.locator("[data-create-listing]").first().click();
  await type(boris, boris.locator("#listingForm [name=title]"));
  // a press is answered at once, at the field
  const question = anna.getByLabel("Вопрос опроса");
  // A space fills the field without saying anything, and it has to be refused like an empty one.
  await question.fill(" ");
  await anna.getByRole("button", { name: "Создать опрос" }).click();
  await expect(question).toBeFocused();
  await expect(question).toHaveAccessibleDescription(/Введите вопрос опроса/);
});

test("a price is said when its number is whole, or when somebody asks for it", async ({ page, service }) => {
  for (const address of ["prices.html", "advertising.html"]) {
    await page.goto(`${service.address}/${address}`);
    const said = await listen(page);
    // The field is emptied while the observer already runs, so an announcement for the missing
    // number would also count and fail the test.
    await page.getByLabel(/суток/).fill("");
    // On the way to 120 the field holds 1 and then 12, and each of them has a price of its own.
    // Just the one for 120 may be said.
    await page.getByLabel(/суток/).pressSequentially("120", { delay: 30 });
    await expect.poll(said, address).toEqual([expect.stringContaining("120 сут")]);
  }
  await page.goto(`${service.address}/prices.html`);
  // The page was loaded anew, which ended the observer of the loop, so another one is needed.
  const said = await listen(page);
  await page.getByLabel("Количество суток").fill("30");
  // Enter asks for the price directly. One entry is expected, not one for the key and one for the
  // pause after typing.
  await page.getByLabel("Количество суток").press("Enter");
  await expect.poll(said).toEqual([expect.stringContaining("30 сут")]);
});

test("what a toast says is heard once, over a dialog and also while one closes", async ({ anna, boris }) => {
  // The browser refuses access to the clipboard without this permission, and the text of the toast
  // would be a different one.
  await anna.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await write(anna, "Привет");
  await anna.getByRole("button", { name: "Действия с сообщением" }).click();
  // The menu is open by now, so only what follows the press is noted. That press closes the dialog
  // and brings the toast, and the words must not get lost between the two.
  const said = await listen(anna);
  await anna.getByRole("button", { name: "Копировать текст" }).click();
  await expect.poll(said).toEqual(["Скопировано"]);

  // The news of Anna's message has to be out before the observer starts below, otherwise it could
  // end up among the refusals.
  await expect(heard(boris, "Новое сообщение: Анна")).toHaveCount(1);
  await boris.getByLabel("Меню приложения").click();
  await boris.getByRole("button", { name: "Мой профиль и настройки" }).click();
  await boris.getByText("Ник и видимость телефона").click();
  const copy = boris.getByRole("button", { name: "Скопировать мой ник" });
  const refusal = "Сначала сохраните профиль с этим ником";
  const refused = await listen(boris);
  await copy.press("Enter");
  await expect.poll(refused).toEqual([refusal]);
  await copy.press("Enter");
  // The same words are due again after a second press. If the page left the region untouched
  // because the text is equal, the list would stay at one entry and a person listening would take
  // the key for dead.
  await expect.poll(refused).toEqual([refusal, refusal]);
});

test("shared affairs answer each press once, and say nothing of what only unfolds", async ({
  anna,
  boris,
  service,
}) => {
  await expect(anna.locator("#messageInput")).toBeVisible();
  await boris.goto(`${service.address}/agreements.html`);
  await boris.getByLabel("Название").fill("Юбилей");
  const said = await listen(boris);
  // The keyboard is used on purpose: each button has to work without a mouse. The exact name keeps
  // longer names out.
  const press = async (name: string) => boris.getByRole("button", { name, exact: true }).press("Enter");
  await press("Создать карточку");
  await expect.poll(said).toEqual(["Готово"]);
  // This only unfolds the card. The list is compared as a whole after the next press, so a word
  // said here would show up as one entry too many.
  await boris.getByText("Новая карточка").click();
  await boris.getByPlaceholder("Задача").fill("Забрать торт");
  await press("Предложить задачу");
  await expect.poll(said).toEqual(["Готово", "Готово"]);
  await boris.getByLabel("Кого пригласить").selectOption({ label: "Анна" });
  await press("Пригласить участника");
  await expect.poll(said).toEqual(["Готово", "Готово", "Готово"]);
  // The page's own status line has to be empty at the end, so that an answer isn't met there a
  // second time.
  await expect(boris.locator("#status")).toHaveText("");
});

test("who has no conversation yet counts among what is found, however late his name comes", async ({
  browser,
  service,
}) => {
  // a service worker would send the request past the route
  const context = await browser.newContext({ serviceWorkers: "block" });
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  // The list of people is held back for 700 ms, so that the search below can begin before the
  // names are there.
  await vera.route("**/api/people?*", async (route) => {
    await setTimeout(700);
    await route.continue();
  });
  await openApp(vera, service);
  await vera.getByRole("button", { name: "Поиск переписки" }).click();
  await vera.getByRole("textbox", { name: "Поиск переписки" }).fill("Гузель");
  // The count may start without her. It has to be corrected when the people arrive, and the
  // expectation repeats until it is.
  await expect(heard(vera, "Чатов найдено: 1")).toHaveCount(1);
  await context.close();
});

test("after a recording the focus is still in the conversation", async ({ boris, service }) => {
  await openApp(boris, service, "#people");
  await boris.getByRole("button", { name: "Написать" }).first().click();
  await boris.getByRole("button", { name: "Записать голосовое сообщение" }).press("Enter");
  // the first sound comes a moment later
  await boris.waitForTimeout(1000);
  await boris.getByRole("button", { name: "Готово" }).press("Enter");
  await expect(boris.getByText("Голосовое сообщение.webm")).toBeVisible();
  // The recording's buttons are no longer needed after the press. The space in the selector asks
  // for an element inside the conversation, so a focus that has fallen back to the page isn't
  // enough.
  await expect(boris.locator("#chatSpace :focus")).toHaveCount(1);
});

withCalls("a call says who calls and when it begins, and the focus stays on its screen", async ({ anna, boris }) => {
  // Starts before the call, so that everything Anna hears from the first ring on is in the list.
  const said = await listen(anna);
  await startCall(anna);
  await expect(boris.getByRole("dialog", { name: "Входящий звонок: Анна" })).toBeVisible();
  await boris.getByRole("button", { name: "Ответить на входящий звонок" }).press("Enter");
  await expect(boris.getByRole("dialog", { name: "Разговор: Анна" })).toBeVisible();
  // Other things may be said while it rings, so the list is filtered for this one sentence. It has
  // to come once, not with every change of the connection.
  await expect.poll(async () => (await said()).filter((text) => text === talking)).toHaveLength(1);
  await expect(focused(boris)).toHaveCount(1);
  await boris.getByRole("button", { name: "Завершить" }).press("Enter");
  await expect(boris.getByRole("dialog")).toBeHidden();
  // The call's dialog is gone, and its button with it, so the focus has to have been put somewhere
  // else on the screen.
  await expect(focused(boris)).toHaveCount(1);
});

test("on a phone the focus goes into the conversation and comes back to its row", async ({ anna, boris }) => {
  await write(anna, "Привет");
  await expect(boris.getByRole("button", { name: /^Анна/ })).toBeVisible();
  // Goes back through the function that the app puts on window. Where that function doesn't exist,
  // the call does nothing.
  const back = () => anna.evaluate(() => window.quilbaBack?.());
  // Anna has just written, so a conversation is open. This first step back leads to the list,
  // where the row can be pressed.
  await back();
  const row = anna.getByRole("button", { name: /^Борис/ });
  await row.press("Enter");
  // On a small screen the conversation takes the place of the list, so the focus has to move along
  // to its title.
  await expect(anna.getByRole("heading", { name: "Борис", level: 1 })).toBeFocused();
  await back();
  await expect(row).toBeFocused();
});

test("what the menu has opened gives the focus back to the menu", async ({ boris }) => {
  const menu = boris.getByLabel("Меню приложения");
  await menu.press("Enter");
  await boris.getByRole("button", { name: "Изменить дату рождения" }).press("Enter");
  await expect(boris.getByRole("dialog")).toBeVisible();
  await boris.keyboard.press("Escape");
  await expect(boris.getByRole("dialog")).toBeHidden();
  // The item that was pressed belongs to the menu, which was closed in the meantime. The button
  // that opens the menu is still there and takes the focus.
  await expect(menu).toBeFocused();
});

test("the row of an archived conversation hands the focus to the next one", async ({ anna, boris, service }) => {
  // Gives Boris a second conversation, which is the one that the focus can move to later.
  await write(anna, "Привет");
  const context = await anna.context().browser()?.newContext();
  // browser() may give null, and then there is no context either. The check also lets the lines
  // below use context without asking again.
  if (!context) throw new Error("no browser");
  await service.signIn(context, "Вера");
  const vera = await context.newPage();
  await openApp(vera, service, "#people");
  await vera.locator(".person", { hasText: "Борис" }).getByRole("button", { name: "Написать" }).click();
  await write(vera, "Добрый день");
  await boris.getByRole("button", { name: /^Вера/ }).focus();
  // Shift+F10 is the key combination for a context menu, so the archive can be reached without a
  // right click.
  await boris.getByRole("button", { name: /^Вера/ }).press("Shift+F10");
  await boris.getByRole("button", { name: "В архив" }).press("Enter");
  await expect(boris.getByRole("button", { name: /^Вера/ })).toHaveCount(0);
  // The row that had the focus no longer exists. The row of Anna's conversation has to take over,
  // not the top of the page.
  await expect(focused(boris)).toHaveAccessibleName(/^Анна/);
  await context.close();
});

test("who isn't interested in a post goes on with the next one, and likes nothing by accident", async ({
  boris,
  service,
}) => {
  await openApp(boris, service, "#vb");
  // Read before the press, because the list moves up afterwards and the same position would give
  // another post.
  const next = (await boris.locator(".post b").nth(1).textContent()) ?? "";
  await boris.getByRole("button", { name: "Не интересно" }).first().press("Enter");
  await expect(focused(boris)).toHaveAccessibleDescription(next);
  // The text is checked as well as the description: the focus has to land on the same kind of
  // button of the next post. Whoever presses Enter once more then dismisses that post and doesn't
  // set off something else.
  await expect(focused(boris)).toHaveText("Не интересно");
});

test("whoever blocks and unblocks somebody is still in the list", async ({ boris, service }) => {
  await openApp(boris, service, "#people");
  const people = boris.locator(".person");
  const block = people.nth(1).getByRole("button", { name: "Заблокировать" });
  // The name is kept because people.nth(1) is looked up anew each time. As soon as this person is
  // gone, it points to somebody else.
  const blocked = (await people.nth(1).getByRole("heading").textContent()) ?? "";
  await block.press("Enter");
  await boris.getByRole("dialog").getByRole("button", { name: "Заблокировать" }).press("Enter");
  await expect(people.filter({ hasText: blocked })).toHaveCount(0);
  await expect(boris.locator("#main :focus")).toHaveCount(1);
  await openApp(boris, service, "#privacy");
  await boris.getByRole("button", { name: "Разблокировать" }).press("Enter");
  await expect(boris.getByText("Нет заблокированных")).toBeVisible();
  // The last entry has gone together with the button that was pressed, so there is no neighbour to
  // go to. The focus still has to stay within the screen.
  await expect(boris.locator("#main :focus")).toHaveCount(1);
});

test("a booking page keeps the focus where something was pressed", async ({ boris, service }) => {
  await boris.goto(`${service.address}/beauty.html`);
  const offer = boris.locator(".offer", { hasText: "Стрижка и укладка" });
  await offer.getByRole("button", { name: "Свободное время" }).press("Enter");
  await expect(offer.locator(".times button").first()).toBeVisible();
  // Looks within the offer, so the focus has to be in the place where the times were unfolded, not
  // just anywhere on the page.
  await expect(offer.locator(":focus")).toHaveCount(1);
  await offer.locator(".times button").first().press("Enter");
  await boris.getByRole("button", { name: "Записаться" }).press("Enter");
  await expect(boris.getByRole("status").filter({ hasText: "Вы записаны" })).toBeVisible();
  await expect(focused(boris)).toHaveCount(1);
  await boris.getByRole("button", { name: "Отменить" }).press("Enter");
  await boris.getByRole("button", { name: "Отменить запись" }).press("Enter");
  await expect(boris.getByText("Предстоящих записей нет")).toBeVisible();
  // The entry was removed with its buttons, and the focus needs a place although the list is
  // empty.
  await expect(focused(boris)).toHaveCount(1);
});

test("a lamp is offered, asked for and promised by keyboard, and each press is answered once", async ({
  anna,
  boris,
  service,
}) => {
  const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).press("Enter");
  await openApp(boris, service, "#market");
  await press(boris, "Разместить");
  await boris.getByLabel("Заголовок").fill("Лампа");
  await boris.getByLabel("Описание и условия").fill("Медная");
  await boris.getByLabel("Цена / бюджет").fill("900");
  // The draft's own announcement has to be over before the observer starts, otherwise it would
  // stand in front of the two expected lines.
  await expect(heard(boris, "Черновик сохранён")).toHaveCount(1);
  const toSeller = await listen(boris);
  await press(boris, "Опубликовать");
  // Two lines in this order: the first says that the press was taken, the second how it ended.
  await expect.poll(toSeller).toEqual(["Сохраняем объявление…", "Объявление опубликовано"]);

  await openApp(anna, service, "#market");
  await press(anna, "Лампа");
  await anna.getByLabel("Ваше предложение").fill("Заберу завтра");
  const toBuyer = await listen(anna);
  await press(anna, "Отправить отклик");
  await expect.poll(toBuyer).toEqual(["Отклик отправлен"]);
  // The form for the offer has been replaced by the offer itself, so its heading takes the focus.
  await expect(focused(anna)).toHaveText("Мой отклик");
  await anna.getByLabel("5 ★").check();
  await anna.getByLabel("Ваш отзыв").fill("Быстро отвечает");
  await press(anna, "Опубликовать отзыв");
  // it is shown above the dialog, where nobody would hear it
  await expect.poll(toBuyer).toEqual(["Отклик отправлен", "Отзыв сохранён"]);

  await press(boris, "Лампа");
  await press(boris, "Выбрать");
  // This observer has been running since the listing was published, also while Anna answered.
  // Other news may be in its list, so it's enough that this line is there.
  await expect.poll(toSeller).toContain("Готово");
  await expect(focused(boris)).toHaveText("Подтвердить выполнение");
});

test("in forced colours icons, bubbles and fields can still be seen", async ({ anna, service }) => {
  await write(anna, "Привет");
  await anna.emulateMedia({ forcedColors: "active" });

  /** With a single colour, nothing is to be seen. */
  async function countColours(part: Locator): Promise<number> {
    // The picture travels into the page as text, because the browser can decode it there without a
    // library for the test.
    const picture = (await part.screenshot()).toString("base64");
    return part.page().evaluate(async (text) => {
      const bytes = Uint8Array.from(atob(text), (sign) => sign.charCodeAt(0));
      const image = await createImageBitmap(new Blob([bytes]));
      const brush = new OffscreenCanvas(image.width, image.height).getContext(
        "2d",
      ) as OffscreenCanvasRenderingContext2D;
      brush.drawImage(image, 0, 0);
      // A pixel has four bytes, one each for red, green, blue and opacity. Read as 32-bit numbers,
      // each pixel becomes one value, and the Set keeps the different ones. An icon in the very
      // colour of its background gives 1, which isn't greater than 1 and fails.
      return new Set(new Uint32Array(brush.getImageData(0, 0, image.width, image.height).data.buffer)).size;
    }, picture);
  }
  for (const name of ["Настройки переписки", "Прикрепить файл", "Действия с сообщением"])
    expect(await countColours(anna.getByRole("button", { name })), name).toBeGreaterThan(1);
  // Forced colours take away the background of a bubble, so a line around it has to show where it
  // begins and ends.
  await expect(anna.getByRole("article")).toHaveCSS("outline-style", "solid");
  await openApp(anna, service, "#people");
  await expect(anna.locator("label", { has: anna.getByLabel("Роль") })).toHaveCSS("outline-style", "solid");
});

test("with a zoom of 400 % there is room for messages, and the search comes when it is wanted", async ({ anna }) => {
  await write(anna, "Привет");
  // A window of 1280 by 800 at 400 % has 1280 / 4 = 320 by 800 / 4 = 200 CSS pixels, so a small
  // window stands for the zoom.
  await anna.setViewportSize({ width: 320, height: 200 });
  // What isn't visible has no box and counts as 0 high, so the polls below go on until it appears.
  const heightOf = async (part: Locator) => (await part.boundingBox())?.height ?? 0;
  await expect.poll(() => heightOf(anna.getByRole("log"))).toBeGreaterThan(80);
  const search = anna.getByRole("textbox", { name: "Поиск в переписке" });
  await search.focus();
  // The focus alone has to bring the search tools out. In so low a window they would otherwise
  // take the room of the messages.
  await expect.poll(() => heightOf(anna.locator(".thread-tools"))).toBeGreaterThan(40);
  await anna.getByRole("button", { name: "Назад к чатам" }).click();
  await expect(anna.getByRole("button", { name: /^Борис/ })).toBeVisible();
});

test("screens and dialogs have names, and keys do what they promise", async ({ anna, boris, service }) => {
  await expect(boris).toHaveTitle("Чаты — Квилба");
  await write(anna, "Привет");
  const box = anna.getByRole("checkbox", { name: "Выбрать сообщение" });
  // Ends when the box has its description, so the keys that follow meet a screen where messages
  // can already be picked.
  async function pickMessages(): Promise<void> {
    await anna.getByRole("button", { name: "Действия с сообщением" }).press("Enter");
    const menu = anna.getByRole("dialog", { name: "Сообщение" });
    await menu.getByRole("button", { name: "Выбрать сообщение" }).press("Enter");
    await expect(box).toHaveAccessibleDescription("Привет");
  }
  await pickMessages();
  await box.press("Escape");
  await expect(box).toHaveCount(0);
  // The box with the focus has been removed, so the focus must have been handed on.
  await expect(focused(anna)).toHaveCount(1);
  // a click beside the messages leaves the focus to the page
  await pickMessages();
  // Five pixels from the corner of the log is beside the bubbles, so no message is picked by the
  // click.
  await anna.getByRole("log").click({ position: { x: 5, y: 5 } });
  // Confirms that no element has the focus. The Escape that follows goes to the page itself and
  // has to end the picking all the same.
  await expect(focused(anna)).toHaveCount(0);
  await anna.keyboard.press("Escape");
  await expect(box).toHaveCount(0);

  await boris.goto(`${service.address}/prices.html`);
  // The arrow key has to move the choice and the focus together, so both are checked on the next
  // tab.
  await boris.getByRole("tab", { name: "Общая рекламная лента" }).press("ArrowRight");
  await expect(boris.getByRole("tab", { selected: true })).toHaveText("Мессенджер");
  await expect(boris.getByRole("tab", { selected: true })).toBeFocused();
});

/** Buttons and links of a screen that can't be told from each other by ear. */
async function findEqual(page: Page): Promise<string[]> {
  // The tree that assistive technology gets is read through the browser's DevTools protocol, which
  // Playwright offers for Chromium only.
  const devTools = await page.context().newCDPSession(page);
  const { result } = await devTools.send("Runtime.evaluate", { expression: "document.querySelector('main')" });
  // Without a name or a role to look for, the query returns the nodes below the main element. What
  // lies outside of it, such as the navigation, isn't compared.
  const { nodes } = await devTools.send("Accessibility.queryAXTree", { objectId: result.objectId ?? "" });
  const heard = nodes
    .filter(({ role, ignored }) => !ignored && ["button", "link"].includes(role?.value))
    .map(({ name, description }) => `${name?.value} · ${description?.value ?? ""}`);
  // Keeps an entry if the same text stood earlier in the list. From A, B, A the result is A, and
  // from A, B nothing, so an empty list means that all can be told apart.
  return heard.filter((text, index) => heard.indexOf(text) !== index);
}

/** The name of what has the focus, if a bar, a list or the window cuts its ring off. */
const findCutRing = (page: Page) =>
  page.evaluate(() => {
    // after the last one, the focus is in the browser's own bars
    const target = document.querySelector(":focus-visible");
    // No visible target means that there is no ring which could be cut off, and this counts as
    // fine.
    if (!target?.checkVisibility()) return "";
    const { outlineOffset, outlineWidth } = getComputedStyle(target);
    // How far the ring goes beyond the box: an offset of 2 px and a width of 3 px need 5 px of
    // room on each side.
    const reach = Number.parseFloat(outlineOffset) + Number.parseFloat(outlineWidth);
    const { left, top, right, bottom } = target.getBoundingClientRect();
    // One pixel of tolerance allows for rounding. With a reach of 5 and an edge at 0, a left side
    // at 4 gives -1 and passes, while one at 3 gives -2 and counts as cut.
    const goesBeyond = (edge: DOMRect) =>
      left - reach < edge.left - 1 ||
      top - reach < edge.top - 1 ||
      right + reach > edge.right + 1 ||
      bottom + reach > edge.bottom + 1;
    const edges = [new DOMRect(0, 0, innerWidth, innerHeight)];
    // Goes up through the parents and takes those that clip. Asking for one direction is enough
    // for scrolling boxes: if one direction is hidden, auto or scroll, the browser turns visible
    // in the other one into auto.
    for (let part = target.parentElement; part && part !== document.body; part = part.parentElement)
      if (getComputedStyle(part).overflowX !== "visible") edges.push(part.getBoundingClientRect());
    // Gives back the text of the element, or its markup if it has none, so that a failed test
    // names the culprit.
    return edges.some(goesBeyond) ? target.textContent?.trim() || target.outerHTML : "";
  });

test("whoever goes by keyboard sees the whole ring of the focus", async ({ anna, service }) => {
  for (const address of ["app#chats", "app#jobs", "app#market", "beauty.html"]) {
    // Two addresses that differ only after the # would not load the page again. The blank page in
    // between makes every round start anew, with the focus at the beginning.
    await anna.goto("about:blank");
    await anna.goto(`${service.address}/${address}`);
    await expect(anna.locator("main button").filter({ visible: true }).first()).toBeVisible();
    const cut = new Set<string>();
    for (let step = 0; step < 20; step++) {
      await anna.keyboard.press("Tab");
      // Elements whose ring is whole give an empty string, which is filtered out below.
      cut.add(await findCutRing(anna));
    }
    expect([...cut].filter(Boolean), address).toEqual([]);
  }
});

test("after a note from the calendar its topic is in sight, and so is the whole ring of the title", async ({
  browser,
  service,
}) => {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true });
  const galina = await service.signIn(context, "Галина");
  service.change(({ run }) => {
    // Ten topics are more than fit side by side in a window 390 px wide, so the eighth has to be
    // scrolled into view.
    for (let n = 0; n < 10; n++) run("insert into notebooks values (?, ?, ?, ?)", `topic-${n}`, galina, `Тема ${n}`, n);
    run(
      `insert into notes (id, owner, notebook, body, due_at, created, updated)
       values ('salt', ?, 'topic-8', 'Купить соль', ?, 1, 1)`,
      galina,
      Date.now() + 3_600_000,
    );
  });
  const page = await context.newPage();
  await openApp(page, service, "#calendar");
  await page.getByRole("button", { name: "Открыть заметку" }).press("Enter");
  await expect(page.locator("#noteForm textarea")).toHaveValue("Купить соль");
  await page.keyboard.press("Escape");
  await expect(page.getByRole("heading", { name: "Блокнот" })).toBeFocused();
  expect(await findCutRing(page)).toBe("");
  // A ratio of 1 asks for the whole button, not just an edge of it.
  await expect(page.getByRole("button", { name: "Тема 8" })).toBeInViewport({ ratio: 1 });
  await context.close();
});

test("equal buttons say what they are about", async ({ boris, service }) => {
  service.change(({ run }) => {
    // A subquery that finds the account by the name in its JSON profile. It's put into the
    // statements below as text, so the test needn't know the id. In this block the name hides the
    // page called boris.
    const boris = "(select id from accounts where profile ->> 'name' = 'Борис')";
    run(`insert into notebooks values ('home', ${boris}, 'Дом', 1)`);
    // Two notes are needed, because with a single one its buttons couldn't be confused with
    // others. The id is made from the words: "Купить хлеб" becomes "Купить-хлеб".
    for (const body of ["Купить хлеб", "Починить кран"])
      run(
        `insert into notes (id, owner, notebook, body, created, updated) values (?, ${boris}, 'home', ?, 1, 1)`,
        body.replace(" ", "-"),
        body,
      );
  });
  for (const [address, name, about] of [
    ["app#people", "Написать", "Илья Громов"],
    ["app#groups", "Посмотреть и вступить", "Кружок по интересам"],
    ["app#vb", "Подписаться", "Тимур Сафин"],
    ["app#jobs", "Подробнее", "Пеший курьер"],
    ["app#notebook", "В архив", "Купить хлеб"],
    ["beauty.html", "Свободное время", "Стрижка и укладка"],
  ] as const) {
    await boris.goto("about:blank");
    await boris.goto(`${service.address}/${address}`);
    const described = boris.getByRole("button", { name, description: about });
    // Waits until the list is there. findEqual reads the screen once and would find no duplicates
    // on an empty one.
    await expect(described.first(), address).toBeVisible();
    expect(await findEqual(boris), address).toEqual([]);
  }
});

test("what a screen finds out by itself is read, not announced; what was asked for is heard", async ({
  boris,
  service,
}) => {
  await openApp(boris, service, "#more");
  const version = boris.getByText(/^(У вас актуальная версия|Доступная версия)/);
  await expect(version).toBeVisible();
  // The version is on the screen, but not in a status region, since nobody has asked for it yet.
  await expect(heard(boris, /верси/)).toHaveCount(0);
  await boris.getByRole("button", { name: "Проверить обновление" }).press("Enter");
  await expect(heard(boris, /верси/)).toHaveCount(1);

  await openApp(boris, service, "#calls");
  const count = boris.locator("[data-call-people] [role=status]");
  await expect(count).toHaveText(/найдено/);
  // The count is a status by its role, yet it's switched off as long as it only reports what the
  // screen loaded by itself.
  await expect(count).toHaveAttribute("aria-live", "off");
  await boris.getByRole("button", { name: "Новый звонок" }).press("Enter");
  const said = await listen(boris);
  // Four letters, 400 ms apart, leave time for results in between, and still just the last count
  // may be said. The observer skips regions that are off, so the count has to be switched on by
  // now.
  await boris.getByLabel("Поиск собеседника").pressSequentially("анна", { delay: 400 });
  await expect.poll(said).toEqual([expect.stringContaining("найдено: 1")]);
});

test("a refused press leads to the first field at fault, with the reason", async ({ anna, page, service }) => {
  /** The field that has the focus says what is wrong with it. */
  async function expectFault(page: Page, name: RegExp, reason: string): Promise<void> {
    await expect(focused(page)).toHaveAccessibleName(name);
    await expect(focused(page)).toHaveAccessibleDescription(reason);
    await expect(focused(page)).toHaveAttribute("aria-invalid", "true");
  }
  await anna.getByRole("button", { name: "Прикрепить файл" }).click();
  await anna.getByRole("button", { name: "Мероприятие" }).click();
  // The name is given and the start is missing, so the first field at fault is the second one of
  // the form.
  await anna.getByLabel("Название").fill("Сбор");
  await anna.getByRole("button", { name: "Создать мероприятие" }).press("Enter");
  await expectFault(anna, /^Начало/, "Укажите название, будущее начало и окончание позже начала");

  await page.goto(`${service.address}/feedback`);
  await page.getByRole("button", { name: "Отправить владельцу" }).press("Enter");
  await expectFault(page, /^Сообщение/, "Заполните поле «Сообщение».");

  // Signs the visitor out, so that the form for a new account can be tried.
  await page.context().clearCookies();
  await page.goto(`${service.address}/login?new=1`);
  await page.getByLabel("Куда получить").selectOption("Почта");
  await page.getByLabel("Почта или телефон").fill("vera@mail.example");
  // One of the two consents is given. The focus therefore has to pass it by and stop at the other.
  await page.getByLabel(/публичную оферту/).check();
  await page.getByRole("button", { name: "Получить код" }).press("Enter");
  const consents = "Подтвердите отдельно условия сервиса и согласие на обработку персональных данных.";
  await expectFault(page, /^Даю согласие/, consents);
});

/** What can be pressed, but has a name without the words that are seen on it. Its own words would be its name otherwise. */
const findMisnamed = (page: Page) =>
  page.locator(":is(button, a, summary, [role=button])[aria-label]:visible").evaluateAll((all) => {
    // Lower case, letters and digits only, so that punctuation and capitals don't count as a
    // difference: "Аудио-звонок Анна" gives аудио, звонок, анна. Without any word, match gives
    // null, which becomes an empty list.
    const wordsOf = (text: string | null): string[] => text?.toLowerCase().match(/[\p{L}\d]+/gu) ?? [];
    const names = all.map((one) => [one.ariaLabel, one.textContent] as const);
    // Keeps the pairs where a word of the content is missing from the label. The order of the
    // words doesn't matter, and a button with nothing but an icon passes, as it has no words to
    // say.
    return names.filter(([name, text]) => wordsOf(text).some((word) => !wordsOf(name).includes(word)));
  });

test("whoever speaks to the device says the words that are seen", async ({ anna, boris, service }) => {
  await write(anna, "Привет");
  expect(await findMisnamed(anna)).toEqual([]);
  await expect(boris.getByRole("button", { name: "Анна Непрочитанных сообщений: 1" })).toBeVisible();
  // Only visible elements are examined, so the menu has to be open for its buttons to be included.
  await boris.getByLabel("Меню приложения").click();
  expect(await findMisnamed(boris)).toEqual([]);
  for (const [address, name] of [
    ["app#stories", "Статусы: Соня Юсупова"],
    ["app#calls", "Аудио-звонок Анна"],
    ["app#market", "Разместиться в горящей строке"],
    ["account", "Переключиться: Борис · текущий"],
  ] as const) {
    await boris.goto(`${service.address}/${address}`);
    // evaluateAll doesn't wait for anything. Without this line the check could run on a screen
    // that is still empty.
    await expect(boris.getByRole("button", { name }).first(), address).toBeVisible();
    expect(await findMisnamed(boris), address).toEqual([]);
  }
});

test("what a card says is met once", async ({ anna, service }) => {
  const poll = anna.getByRole("article");
  await anna.getByRole("button", { name: "Прикрепить файл" }).click();
  await anna.getByRole("button", { name: "Опрос" }).click();
  await anna.getByLabel("Вопрос опроса").fill("Где ночуем?");
  await anna.getByLabel("Вариант ответа 1").fill("У мыса");
  await anna.getByLabel("Вариант ответа 2").fill("На турбазе");
  await anna.getByRole("button", { name: "Создать опрос" }).click();
  await expect(poll.getByRole("radio")).toHaveCount(2);
  // The snapshot is the card as assistive technology gets it. All places where one of the two
  // texts occurs are collected, so a repeated question would give a third entry.
  expect((await poll.ariaSnapshot()).match(/Вы:|Где ночуем/g)).toEqual(["Вы:", "Где ночуем"]);

  await openApp(anna, service, "#market");
  const listing = anna.locator(".listing", { hasText: "Переплёт и ремонт книг" });
  await expect(listing.getByRole("button")).toHaveCount(2);
  // One match for both texts together: the title is there once, and the note about the missing
  // photo isn't there at all.
  expect((await listing.ariaSnapshot()).match(/Фото не добавлено|Переплёт и ремонт книг/g)).toHaveLength(1);
  // its photo still opens it
  await listing.click({ position: { x: 60, y: 60 } });
  await expect(anna.getByRole("dialog").getByRole("heading", { name: "Переплёт и ремонт книг" })).toBeVisible();
});

test("a status waits for whoever goes through it by keyboard", async ({ boris, service }) => {
  await openApp(boris, service, "#stories");
  await boris.getByRole("button", { name: "Статусы: Соня Юсупова" }).press("Enter");
  const progress = boris.getByRole("dialog").getByRole("progressbar").first();
  await expect(progress).toBeVisible();
  // The value has to stay where it is, which can't be waited for, so a second passes in which it
  // would have moved.
  await boris.waitForTimeout(1000);
  await expect(progress).toHaveAttribute("value", "0");
  // somebody who watches with the mouse sees it move
  await boris.keyboard.press("Escape");
  await boris.getByRole("button", { name: "Статусы: Соня Юсупова" }).click();
  await boris.mouse.move(600, 400);
  await expect(progress).not.toHaveAttribute("value", "0");
});

test("games tell how they stand", async ({ page, service }) => {
  const open = async (game: string) => {
    // the same address again would go on with the game before
    await page.goto("about:blank");
    await page.goto(`${service.address}/interactive.html?tab=kids`);
    await page.getByRole("button", { name: game }).click();
  };
  await open("Четыре в ряд");
  await expect(focused(page)).toHaveAccessibleName("Четыре в ряд · вдвоём");
  const column = page.getByRole("button", { name: "Опустить фишку в столбец 3" });
  await expect(column).toHaveAccessibleDescription("Пусто");
  // The players take turns, so two presses in the same column put down one piece of each colour.
  for (const _ of [1, 2]) await column.press("Enter");
  // The lowest piece is the first one that was dropped: red began and yellow lies on top of it.
  await expect(column).toHaveAccessibleDescription("Снизу вверх: красная, жёлтая");
  await open("Переливай цвета");
  await expect(page.getByRole("button", { name: "Стакан 1" })).toHaveAccessibleDescription(
    "Сверху вниз: голубой, розовый, розовый",
  );
  await open("Лабиринт");
  // The whole state stands in one sentence: where the fox is, where it can go and where the house
  // is.
  await expect(page.getByText(/^Лисёнок: ряд 1, столбец 1\. Можно: .+\. Домик: ряд 5, столбец 5\.$/)).toHaveCount(1);
});

test("headings lead through every list that can be searched", async ({ boris, service }) => {
  for (const address of ["app#people", "app#groups", "app#jobs", "beauty.html"]) {
    await boris.goto(`${service.address}/${address}`);
    // the screen before stays until this one is there
    const readLevels = async () => {
      // The names of the elements tell the levels in the order of the page: the screen, then the
      // list, then the first entry. A list with entries right under the h1 would skip a level and
      // fail.
      const levels = await boris.getByRole("heading").evaluateAll((all) => all.map(({ localName }) => localName));
      return levels.slice(0, 3);
    };
    await expect.poll(readLevels, address).toEqual(["h1", "h2", "h3"]);
  }
});
