/*
 * Writes notes while something fails, such as the network, the browser, the service or an answer,
 * and then compares the pages with the bodies in the database. openNotebook comes first in most
 * tests: it signs in, provides the topic and waits for the worker that the steps without a network
 * rely on. From there a text goes through write or save into a waiting row, is delivered by a call
 * to note-operations, and ends as a note in the list. The helper waiting looks at the first stage,
 * arrived at the database, and note at the last.
 */
import type { BrowserContext, Locator, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { openWindow } from "./killable-browser";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** What Anna writes into her notebook arrives once, wherever she writes it and whatever breaks in the middle. */

const waiting = (page: Page): Locator => page.locator(".unsent [data-operation]");
/**
 * Matches a part of the text, so "Хлеб" still finds the note after it has become "Хлеб и мёд".
 */
const note = (page: Page, text: string): Locator => page.locator("[data-note]", { hasText: text });
const dialog = (page: Page): Locator => page.locator("#modal");

/**
 * Serves new notes and edits alike, as both use the same dialog. A hidden dialog means that the
 * page has taken the text, not that it was delivered; this also works without a network.
 */
async function save(page: Page, text: string): Promise<void> {
  await dialog(page).locator("textarea").fill(text);
  await dialog(page).getByRole("button", { name: "Сохранить" }).click();
  await expect(dialog(page)).toBeHidden();
}

async function write(page: Page, text: string): Promise<void> {
  await page.locator("[data-note-action=new-note]").click();
  await save(page, text);
}

/** Anna's notebook with the topic "Дом". */
async function openNotebook(context: BrowserContext, service: TestService, at: { address: string }, page: Page) {
  // The insert ignores an existing row because two devices can open the notebook of the same
  // account on one service, and the second finds "home" already there. The address is a separate
  // argument, so that the page can go through the faulty network while the rows are written to the
  // service directly.
  const owner = await service.signIn(context, "Анна");
  service.change(({ run }) =>
    run("insert or ignore into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner),
  );
  await openApp(page, at, "#notebook");
  await expect(page.locator("[data-topic=home]")).toBeVisible();
  // Later steps go offline, some even reload there, and the page needs its installed worker for
  // that.
  await untilInstalled(page);
}

/**
 * Sorted by body, so the result doesn't depend on which note arrived first. It reads every row
 * regardless of topic or state, hence a duplicate shows as a repeated text.
 */
const arrived = (service: TestService): string[] =>
  service.change(({ all }) => all<{ body: string }>("select body from notes order by body").map(({ body }) => body));

test("from two windows without a network, after the browser was killed, over a slow line that loses the answers", async ({
  killable,
  service,
}) => {
  // Opened once for both runs of the browser. Browser storage belongs to an address, so the second
  // run has to use the same one to find what the first has left.
  const network = await openFaultyNetwork(service);
  let context = await killable.start();
  const page = await openWindow(context);
  await openNotebook(context, service, network, page);
  const other = await openWindow(context);
  await openApp(other, network, "#notebook");
  await context.setOffline(true);
  await write(page, "Купить соль");
  await write(other, "Позвонить маме");
  // The browser may be killed once both windows show their text as waiting. first() is needed
  // because a window can also list what the other one wrote, and two matches would fail.
  for (const one of [page, other]) await expect(waiting(one).first()).toContainText("Ожидает отправки");
  await killable.kill();

  network.delayMs = 1500;
  // The string is a short way to count: its two characters give two rounds, and so two lost
  // answers. They are ordered before the browser starts, ready for its first deliveries.
  for (const _ of "12") network.next("POST /api/note-operations", "lost answer");
  context = await killable.start();
  await service.signIn(context, "Анна");
  const pages = [await openWindow(context), await openWindow(context)];
  // Both windows open at the same time and find the same two notes waiting, so each could try to
  // send them. The exact comparison at the end would show a note that was stored twice.
  await Promise.all(pages.map((one) => openApp(one, network, "#notebook")));
  for (const one of pages) {
    await expect(waiting(one)).toHaveCount(0, { timeout: 60_000 });
    await expect(one.locator("[data-note]")).toHaveCount(2);
  }
  expect(arrived(service)).toEqual(["Купить соль", "Позвонить маме"]);
  await network.close();
});

test("and is there on a new device whose first minute ends without a network", async ({ context, page, service }) => {
  await openNotebook(context, service, service, page);
  // Waits for the preparation to finish before the network goes, so the reload below still finds
  // an app to start.
  await page.waitForSelector('[data-offline-preparation="ready"]', { state: "attached" });
  await context.setOffline(true);
  await write(page, "Купить соль");
  await expect(waiting(page)).toContainText("Купить соль");
  await page.reload();
  // the topics were read before the device could keep them
  const failure = page.getByRole("alert").filter({ hasText: "Не удалось загрузить" });
  // After the reload two things have to stand side by side: the note from the device and the
  // failure to load the rest. The failure must not hide what Anna wrote.
  await expect(waiting(page)).toContainText("Купить соль");
  await expect(failure).toBeVisible();
  await failure.getByRole("button", { name: "Попробовать снова" }).click();
  await expect(failure).toBeVisible();
  // From here nothing is pressed. The note has to be sent, the failure to disappear and the
  // waiting row to empty by themselves.
  await context.setOffline(false);
  await expect(note(page, "Купить соль")).toBeVisible({ timeout: 20_000 });
  await expect(failure).toHaveCount(0);
  await expect(waiting(page)).toHaveCount(0);
});

test("and a conflict keeps what both devices wrote", async ({ browser, context, page, service }) => {
  await openNotebook(context, service, service, page);
  await write(page, "Хлеб");
  await expect(note(page, "Хлеб")).toBeVisible();
  // A context of its own has its own cookies and storage, which makes it a second device. The test
  // opens it and therefore also closes it.
  const phone = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const onPhone = await phone.newPage();
  await openNotebook(phone, service, service, onPhone);
  // Cuts off the phone alone, after it has read "Хлеб". Both edits below thus start from the same
  // state of the note, but the phone's can't leave yet.
  await phone.setOffline(true);
  for (const [one, text] of [
    [onPhone, "Хлеб и чай"],
    [page, "Хлеб и мёд"],
  ] as const) {
    await note(one, "Хлеб").getByRole("button", { name: "Изменить" }).click();
    await save(one, text);
  }
  // The desk's edit must be in the database before the phone is back. If the phone were first, the
  // conflict would appear on the desk instead.
  await expect.poll(() => arrived(service)).toEqual(["Хлеб и мёд"]);
  await phone.setOffline(false);
  await expect(waiting(onPhone)).toContainText("Конфликт версий", { timeout: 20_000 });
  await onPhone.getByRole("button", { name: "Сохранить отдельной заметкой" }).click();
  await expect(waiting(onPhone)).toHaveCount(0);
  await expect(onPhone.locator("[data-note]")).toHaveCount(2);
  // whoever comes back to his desk sees it there, too
  await page.evaluate(() => void document.dispatchEvent(new Event("visibilitychange")));
  await expect(page.locator("[data-note]")).toHaveCount(2);
  expect(arrived(service)).toEqual(["Хлеб и мёд", "Хлеб и чай"]);
  // what another device has changed since stands there as soon as an older note was refused
  service.change(({ run }) => run("update notes set body = 'Творог', revision = 9 where body = 'Хлеб и мёд'"));
  // The row was changed directly in the database, so the page still shows the old body and knows
  // an older revision than 9. That makes this press a change to an outdated note, which is
  // refused.
  await note(page, "Хлеб и мёд").getByRole("button", { name: "В избранное" }).click();
  await expect(page.locator("#notice")).toHaveText("Заметка изменена на другом устройстве.");
  await expect(note(page, "Творог")).toBeVisible();
  await phone.close();
});

test("and one that is thrown away right after its delivery waits for nothing", async ({ context, page, service }) => {
  const network = await openFaultyNetwork(service);
  await openNotebook(context, service, network, page);
  // the list doesn't come after the delivery
  const [sent, listed] = ["POST /api/note-operations", "GET /api/notes"];
  // Closes the list at the moment of the delivery and not earlier, because opening the notebook
  // has to read it. The note is thus stored, while the page can't learn that from the list and
  // keeps its row as "Доставлено".
  network.onCall = ({ method, url }) => {
    if (`${method} ${url}` === sent) network.closed = listed;
  };
  await write(page, "Хлеб");
  await expect.poll(() => arrived(service)).toEqual(["Хлеб"]);
  await expect(waiting(page)).toContainText("Доставлено");
  // Puts the note into the trash while its row still waits to see it listed. Once the network
  // heals, the list comes without the note, and the row has to go all the same.
  service.change(({ run }) => run("update notes set state = 'trash', revision = 1"));
  network.heal();
  // it may have gone out by itself, and its button with it
  await page.locator("[data-note-action=send]").evaluateAll(([button]) => (button as HTMLElement | undefined)?.click());
  await expect(waiting(page)).toHaveCount(0);
  await expect(page.locator("[data-note]")).toHaveCount(0);
  await network.close();
});

test("and the next change is seen at once, though the list with the one before is still on its way", async ({
  context,
  page,
  service,
}) => {
  const network = await openFaultyNetwork(service);
  await openNotebook(context, service, network, page);
  await write(page, "Хлеб");
  await expect(note(page, "Хлеб")).toBeVisible();
  // The first note has to be fully through before the lists begin to hang, otherwise its own row
  // would remain among those counted below.
  await expect(waiting(page)).toHaveCount(0);
  // Every further call orders another unanswered list, so a repeated reading hangs as well and
  // can't help the page along.
  network.onCall = () => network.next("GET /api/notes", "no answer");
  await write(page, "Соль");
  await expect.poll(() => arrived(service)).toContain("Соль");
  await note(page, "Хлеб").getByRole("button", { name: "Изменить" }).click();
  await save(page, "Хлеб и чай");
  // Expects two rows in this order: "Соль", delivered but not yet listed, and the edit made after
  // it. The short limit demands that the edit appears without waiting for the hanging list.
  await expect(waiting(page)).toContainText(["Соль", "Хлеб и чай"], { timeout: 5000 });
  await network.close();
});

test("and nothing else is told than that it is safe", async ({ browser, service }) => {
  // without a worker the list can't be read at all
  const context = await browser.newContext({ serviceWorkers: "block" });
  // Prepares the account by hand, since openNotebook waits for an installed worker and this
  // context blocks workers.
  const owner = await service.signIn(context, "Анна");
  service.change(({ run }) =>
    run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner),
  );
  const page = await context.newPage();
  await openApp(page, service, "#notebook");
  await expect(page.getByText("Заметок нет")).toBeVisible();
  await context.setOffline(true);
  await write(page, "Хлеб");
  await expect(waiting(page)).toContainText("Ожидает отправки");
  // Compares the whole notice. A message about the list that can't be read would replace this one
  // and worry the writer although the text is kept.
  await expect(page.locator("#notice")).toHaveText("Изменение сохранено на устройстве и ожидает отправки");
  await context.close();
});

test("and before an exit", async ({ context, page, service }) => {
  await openNotebook(context, service, service, page);
  // Stops the service and not the network, so the note is written in a browser that believes it is
  // online. The page is closed before the service returns and can't deliver the note itself.
  await service.stop();
  await write(page, "Уже еду");
  await page.close();
  await service.start();
  const account = await context.newPage();
  await account.goto(`${service.address}/account`);
  // The account page is now the one open page, and it has to send what the closed notebook left
  // behind before it offers the exit.
  await account.getByRole("button", { name: "Выйти здесь" }).click();
  await expect(account.getByRole("dialog")).toContainText("Всё отправлено.");
  expect(arrived(service)).toEqual(["Уже еду"]);
});
