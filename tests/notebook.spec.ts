/*
 * Drives the notebook in a real browser through its Russian labels and compares what the page
 * shows, in one case also the rows in the service's database. The helpers build on each other:
 * press finds a button by its exact name, and write and addTopic use it to fill in the forms.
 * Tests that need notes or topics in advance insert them through service.change before the
 * notebook is opened, so that the page reads them on its way in. Trouble comes in two ways:
 * setOffline cuts off the browser, while the tests under overBadLine spoil or slow calls through
 * the network they are given.
 */
import type { Page } from "@playwright/test";
import { expect, openApp } from "./service";
import { overBadLine, test } from "./two-people";

/** The notebook as somebody uses it all day: topics, marks, the search, and what he keeps of his conversations. */

const notes = (page: Page) => page.locator("[data-note]");
/**
 * hasText matches a part of the text, so a short text can find several rows: "Грядка 1" would
 * match 1 and 10 to 19, and a click on eleven rows fails. Choose a text that singles out one note.
 */
const note = (page: Page, text: string) => notes(page).filter({ hasText: text });
/**
 * The exact name matters. By default a part of the name is enough, and "Сохранить" would then also
 * find "Сохранить в «Важное»", which makes the click fail for having two targets.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

/**
 * Needs an open topic to write into. It returns once the note stands in the list, so a caller may
 * act on that note at once; it would wait in vain for a note that can't be delivered.
 */
async function write(page: Page, text: string): Promise<void> {
  await press(page, "Заметка");
  await page.locator("#noteForm textarea").fill(text);
  await page.locator("#noteForm [type=submit]").click();
  await expect(note(page, text)).toBeVisible();
}

/**
 * Returns right after the press, without waiting for the topic to be stored or listed. A caller
 * that goes offline or reloads next has to wait for that itself.
 */
async function addTopic(page: Page, title: string): Promise<void> {
  await press(page, "Добавить тему");
  await page.getByLabel("Название").fill(title);
  await press(page, "Сохранить");
}

const topics = (page: Page) => page.locator("[data-topic]");
const shownTopic = (page: Page) => page.locator("[data-topic][aria-pressed=true]");

test("a message is kept in a topic and in «Важное», which opens without a network", async ({
  anna,
  boris,
  context,
}) => {
  await anna.locator("#messageInput").fill("Код от подъезда 42");
  await anna.locator("#sendForm [type=submit]").click();
  // Goes through the list of chats each time, because the visits to the notebook in between leave
  // the conversation. The page must therefore show the chats before this is called.
  const openMenu = async () => {
    await boris.locator(".chat-row", { hasText: "Анна" }).click();
    await boris.locator("[data-message-id]", { hasText: "Код от" }).click({ button: "right" });
  };
  await openMenu();
  await press(boris, "В блокнот");
  // lime on dark, as everywhere, though the other buttons of a menu are rows
  await expect(boris.locator("#openNotebook")).toHaveCSS("color", "rgb(223, 255, 0)");
  // The first attempt finds no topic to save into. The way out leads through the notebook, where
  // "Дом" is made, and back to the same message, where the same menu entry now ends in a form that
  // can be saved.
  await press(boris, "Открыть блокнот");
  await expect(boris.getByText("Сначала добавьте тему")).toBeVisible();
  await addTopic(boris, "Дом");
  await press(boris, "Чаты");
  await openMenu();
  await press(boris, "В блокнот");
  await press(boris, "Сохранить");
  await expect(boris.locator("#notice")).toHaveText("Сохранено в блокноте");
  await openMenu();
  await press(boris, "Сохранить в «Важное»");
  await expect(boris.locator("#notice")).toHaveText("Личная копия сохранена в «Важное»");

  // Used with a network and again without one, with the same expectations, so both visits must
  // show the same. The list with one pattern demands exactly one note, and the s flag lets .* run
  // over the line breaks between the body and its source.
  const openImportant = async () => {
    await press(boris, "Важное");
    await expect(boris.getByRole("heading", { name: "Важное" })).toBeVisible();
    await expect(notes(boris)).toHaveText([/Код от подъезда 42.*Сообщение/s]);
  };
  await openImportant();
  // A list of patterns checks number and order as well: "Дом" first, "Важное" second, no third
  // topic.
  await expect(topics(boris)).toHaveText([/Дом/, /Важное/]);
  await press(boris, "Чаты");
  // The network goes after «Важное» has been opened once, so its notes have been read before they
  // have to come from the device.
  await context.setOffline(true);
  await openImportant();
  // no draft is spoken of where nobody has typed anything
  await press(boris, "В избранное");
  await expect(boris.locator("#notice")).toHaveText(/^Не удалось связаться с сервером/);
});

overBadLine(
  "a private copy whose answer got lost is one, also when a new menu is asked for it",
  async ({ anna, network, service }) => {
    await anna.locator("#messageInput").fill("Код от подъезда 42");
    await anna.locator("#sendForm [type=submit]").click();
    const openMenu = () => anna.locator("[data-message-menu]").last().click();
    await openMenu();
    // Ordered just before the press, so that the fault meets this request and the second press
    // further down gets a proper answer.
    network.next("POST /api/message-action", "broken answer");
    await press(anna, "Сохранить в «Важное»");
    await expect(anna.locator("#notice")).toContainText("Нет подтверждения");
    await press(anna, "Закрыть");
    // The retry has to come from a newly opened menu. Anything that identified the first request
    // and lived in the closed menu alone would be gone by now, and the copy would be made twice.
    await openMenu();
    await press(anna, "Сохранить в «Важное»");
    await expect(anna.locator("#notice")).toHaveText("Личная копия сохранена в «Важное»");
    // Counts rows in the database and not on the page: two presses went out, and a second row
    // would mean that the repeated one was taken for a new copy.
    expect(service.change(({ all }) => all("select body from notes"))).toHaveLength(1);
  },
);

test("whoever opens «Важное» for the first time sees no other topic on the way", async ({
  boris,
  context,
  service,
}) => {
  // "Соль" in "Дом" is the bait: without a note in another topic, nothing wrong could appear while
  // «Важное» is being prepared.
  service.change(({ run, one }) => {
    const owner = one<{ id: string }>("select id from accounts where name = 'Борис'")?.id;
    run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner);
    run(
      "insert into notes (id, owner, notebook, body, source, created, updated) values ('n', ?, 'home', 'Соль', '', 1, 1)",
      owner,
    );
  });
  // Takes the resolve function out of the promise, so that the test decides when the held request
  // goes on. The executor runs synchronously, hence answer is the real function before the route
  // is set up.
  let answer = () => {};
  const late = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds back the POST alone. The GET of the same address passes, so the topics can be listed
  // while the request of the first opening hangs.
  await context.route("**/api/notebooks", async (route) => {
    if (route.request().method() === "POST") await late;
    await route.continue();
  });
  await press(boris, "Важное");
  // These three lines look at the state in between. The loading text is awaited before the notes
  // are counted, because a count of zero would also be true before the page had reacted to the
  // press.
  await expect(topics(boris)).toHaveText([/Дом/]);
  await expect(boris.getByText("Загружаем заметки…")).toBeVisible();
  await expect(notes(boris)).toHaveCount(0);
  answer();
  await expect(boris.getByRole("heading", { name: "Важное" })).toBeVisible();
  await expect(boris.getByText("Заметок нет")).toBeVisible();
});

test("a topic that was just made is there without a network", async ({ boris, context, service }) => {
  await openApp(boris, service, "#notebook");
  // from now on nothing is read by itself
  await boris.waitForSelector('[data-offline-preparation="ready"]', { state: "attached" });
  // The listener is set up before the topic is added, since the reply could otherwise pass before
  // anybody waits for it. The method is checked because the POST that makes the topic has the same
  // address. Going offline before this reading is answered would leave the device without the new
  // topic.
  const isRead = boris.waitForResponse((reply) => /notebooks$/.test(reply.url()) && reply.request().method() === "GET");
  await addTopic(boris, "Дом");
  await isRead;
  await context.setOffline(true);
  // Reloading without a network makes the page and its topics come from the device, not from what
  // the window still had in memory.
  await boris.reload();
  await expect(shownTopic(boris)).toContainText("Дом");
});

test("without a network, before its first use, the other topics are there instead", async ({
  boris,
  context,
  service,
}) => {
  service.change(({ run }) =>
    run(
      "insert into notebooks (id, owner, title, created) select 'home', id, 'Дом', 1 from accounts where name = 'Борис'",
    ),
  );
  // This visit with a network lets the device read "Дом". «Важное» is not opened here, so its
  // first use falls into the time without a network.
  await openApp(boris, service, "#notebook");
  await press(boris, "Чаты");
  await context.setOffline(true);
  await press(boris, "Важное");
  await expect(boris.locator("#notice")).toContainText("сервер");
  await expect(shownTopic(boris)).toContainText("Дом");
});

overBadLine("what is pressed again after a lost answer is done once", async ({ anna, network }) => {
  await openApp(anna, network, "#notebook");
  await press(anna, "Добавить тему");
  await anna.getByLabel("Название").fill("Дача");
  // Spoils the answer to the first save. The form stays open with its title and the error, and the
  // second press sends the same form again; the list with one pattern then excludes a second
  // "Дача".
  network.next("POST /api/notebooks", "broken answer");
  await press(anna, "Сохранить");
  await expect(anna.locator("#topicForm .form-error")).toContainText("Нет подтверждения");
  await press(anna, "Сохранить");
  await expect(topics(anna)).toHaveText([/Дача/]);

  await write(anna, "Полить огурцы");
  network.next("POST /api/notes", "broken answer");
  // This button switches between two states. If both presses counted, the note would be back where
  // it began and the button would again read "В избранное" instead of "Убрать из избранного".
  await press(anna, "В избранное");
  await expect(anna.locator("#notice")).toContainText("Нет подтверждения");
  await press(anna, "В избранное");
  await expect(anna.getByRole("button", { name: "Убрать из избранного" })).toBeVisible();
  await press(anna, "В архив");
  await expect(anna.getByText("Заметок нет")).toBeVisible();
  await anna.getByLabel("Меню блокнота").selectOption("Архив");
  await expect(note(anna, "Полить огурцы")).toBeVisible();
});

overBadLine("a delivered change stands in its row as soon as it waits no more", async ({ anna, network }) => {
  await openApp(anna, network, "#notebook");
  await addTopic(anna, "Дача");
  await write(anna, "Полить огурцы");
  // Waits until the new note is delivered. Otherwise the operation looked for below could be this
  // one and not the edit.
  await expect(anna.locator("[data-operation]")).toHaveCount(0);
  // A second of delay keeps the waiting row on the page long enough to be seen before it
  // disappears.
  network.delayMs = 1000;
  await note(anna, "Полить")
    .getByRole("button", { name: "Изменить" })
    .click({ position: { x: 40, y: 20 } });
  await anna.locator("#noteForm textarea").fill("Полить всё");
  await anna.locator("#noteForm [type=submit]").click();
  await anna.locator("[data-operation]").waitFor();
  // Checks inside the page for the moment when the waiting row is gone. The text is then read
  // once, without the retries of a Playwright matcher, which would also pass if the old text had
  // stood there for a moment.
  await anna.waitForFunction(() => !document.querySelector("[data-operation]"));
  // an older row would offer an edit that conflicts with this one
  expect(await notes(anna).innerText()).toContain("Полить всё");
});

test("the screen stays as its reader has left it", async ({ boris, context, service }) => {
  service.change(({ run, one }) => {
    const owner = one<{ id: string }>("select id from accounts where name = 'Борис'")?.id;
    run(
      "insert into notebooks (id, owner, title, created) values ('home', ?, ?, 1), ('garden', ?, 'Дача', 2)",
      owner,
      "Подарки родственникам ".repeat(3),
      owner,
    );
    // The later the number, the older the note: "Грядка 0" is updated at 100, "Грядка 59" at 41.
    // Sixty rows are more than the window holds, so there is a place in the list to lose.
    for (let n = 0; n < 60; n += 1)
      run(
        `insert into notes (id, owner, notebook, body, source, created, updated) values (?, ?, 'garden', ?, '', 1, ?)`,
        `n${n}`,
        owner,
        `Грядка ${n}`,
        100 - n,
      );
  });
  await boris.locator('.inbox-tools [data-route="notebook"]').click();
  await topics(boris).filter({ hasText: "Дача" }).click();
  await expect(note(boris, "Грядка 0")).toBeVisible();
  // a long title doesn't push the others aside
  const column = boris.getByRole("group", { name: "Темы" });
  // Content wider than the column would make scrollWidth larger than clientWidth. A difference of
  // 0 means that the title of 66 characters is held within it.
  expect(await column.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);

  // a delivery leaves the search and the focus alone
  await context.setOffline(true);
  // Written step by step and not with write, which waits for a [data-note]. Without a network the
  // new note stands as a [data-operation] instead, and the search below accordingly finds no note.
  await press(boris, "Заметка");
  await boris.locator("#noteForm textarea").fill("Грядка новая");
  await boris.locator("#noteForm [type=submit]").click();
  await expect(boris.locator("[data-operation]")).toContainText("Ожидает отправки");
  const search = boris.getByLabel("Поиск заметок");
  // The search is typed while the note is still waiting, so the same words find nothing before the
  // delivery and one note after it. Nothing is pressed in between, as a press would take away the
  // focus that is checked at the end.
  await search.fill("новая");
  await expect(notes(boris)).toHaveCount(0);
  await context.setOffline(false);
  await expect(note(boris, "Грядка новая")).toBeVisible({ timeout: 40_000 });
  await expect(notes(boris)).toHaveCount(1);
  await expect(boris.locator("[data-operation]")).toHaveCount(0);
  await expect(search).toHaveValue("новая");
  await expect(search).toBeFocused();

  // and Back finds the topic and the place again
  await search.fill("");
  // Goes down in steps, because each call waits for its row to exist. A list that grows while it
  // is scrolled gets the chance to bring in the next rows.
  for (const text of ["Грядка 10", "Грядка 20", "Грядка 30"]) await note(boris, text).scrollIntoViewIfNeeded();
  await press(boris, "Чаты");
  await expect(boris.locator(".inbox")).toBeVisible();
  await boris.goBack();
  await expect(shownTopic(boris)).toContainText("Дача");
  await expect(note(boris, "Грядка 30")).toBeInViewport();
});
