/*
 * Drives shared affairs through real browser pages against a test service: one affair from
 * invitation to archive, a message pressed without a network, and a message typed into an affair
 * that is archived meanwhile. Each person on screen has a browser context of his own, so sign-ins
 * and drafts stay apart. What the pages share is the service's data, and a test calls look where
 * one page has to catch up with the others. Repeated presses go through a network that spoils a
 * chosen answer, and counts show that nothing was stored twice.
 */
import type { Browser, Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { prepare } from "./preparation";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/**
 * Signing in acts on the context and comes before the page opens, so the app starts with the
 * account in place. The line is the address the page is loaded from: the service itself, or the
 * faulty network for Anna in the first test.
 */
async function openAffairs(browser: Browser, service: TestService, name: string, line = service.address) {
  const context = await browser.newContext(phone);
  await service.signIn(context, name);
  const page = await context.newPage();
  await openApp(page, { address: line }, "#more");
  await untilInstalled(page);
  await page.getByRole("link", { name: "Общие дела" }).click();
  await expect(page.locator("#create")).toBeAttached();
  return page;
}

const card = (page: Page, title: string) => page.locator(".affair", { hasText: title });
const task = (page: Page, title: string) => page.locator(".task", { hasText: title });
/** Comes back to the page, as from another window. */
const look = (page: Page) => page.evaluate(() => void document.dispatchEvent(new Event("visibilitychange")));

test("three people share an affair: invited, taken, refused, finished and left, on a line that loses answers", async ({
  browser,
  service,
}) => {
  test.slow();
  const network = await openFaultyNetwork(service);
  const boris = await openAffairs(browser, service, "Борис");
  const vera = await openAffairs(browser, service, "Вера");
  const anna = await openAffairs(browser, service, "Анна", network.address);

  /** The first answer gets lost; the second press is the same again. */
  async function pressTwice(name: string): Promise<void> {
    const button = anna.getByRole("button", { name, exact: true });
    network.next("POST /api/agreements", "broken answer");
    await button.click();
    // The error has to show before the second press, or that press could fall into the first
    // attempt. The callers then count cards, messages and tasks to see that two presses made one.
    await expect(anna.locator("#status")).toHaveClass("error", { timeout: 20_000 });
    await button.click();
    await expect(anna.locator("#status")).toHaveText("", { timeout: 20_000 });
  }
  // The tags have to appear as typed. Were the title put in as HTML, they would vanish from the
  // text and card would find nothing.
  await anna.locator("#create [name=title]").fill("Юбилей <b>бабушки</b>");
  await anna.locator("#create [name=due]").fill("2030-12-27T15:00");
  await pressTwice("Создать карточку");
  await expect(card(anna, "Юбилей <b>бабушки</b>")).toContainText("Семья · 27.12.2030, 15:00");
  await expect(anna.locator(".affair")).toHaveCount(1);

  for (const [person, page] of [
    ["Борис", boris],
    ["Вера", vera],
  ] as const) {
    await anna.locator("[name=peer]").selectOption({ label: person });
    await anna.getByRole("button", { name: "Пригласить участника" }).click();
    await expect(anna.locator(".members")).toContainText(`${person} (приглашение отправлено)`);
    await look(page);
    await expect(page.locator(".affair")).not.toContainText("Участники");
  }
  await boris.getByRole("button", { name: "Принять приглашение" }).click();
  await expect(boris.locator(".members")).toContainText("Борис (участвует)");
  await vera.getByRole("button", { name: "Отказаться" }).click();
  await expect(vera.locator(".affair")).toContainText("Приглашение отклонено");

  // what is typed elsewhere on the page outlives what others do, one's own presses, and the page
  await boris.getByPlaceholder("Сообщение участникам").fill("Колонку привезу");
  await look(anna);
  // The text is compared whole, so this also proves that Vera, who refused, isn't listed.
  await expect(anna.locator(".members")).toHaveText("Участники: Анна (участвует), Борис (участвует)");
  // These words stay unsent while three tasks are proposed from the same card, and the field must
  // still hold them afterwards.
  await anna.getByPlaceholder("Сообщение участникам").fill("Торт заказан");
  for (const title of ["Забрать торт", "Надуть шары", "Найти пластинки"]) {
    await anna.locator("[name=assignee]").selectOption({ label: "Борис" });
    await anna.getByPlaceholder("Задача").fill(title);
    if (title === "Забрать торт") await pressTwice("Предложить задачу");
    else await anna.getByRole("button", { name: "Предложить задачу" }).click();
    await expect(task(anna, title)).toContainText("Борис · Предложено");
  }
  await expect(anna.getByPlaceholder("Сообщение участникам")).toHaveValue("Торт заказан");
  await pressTwice("Отправить");
  await expect(anna.locator(".thread .entry")).toHaveCount(1);
  // Four presses proposed three tasks, the first of them twice. A fourth task here would mean that
  // the repeated request was taken for a new one.
  await expect(anna.locator(".task")).toHaveCount(3);

  await look(boris);
  await task(boris, "Забрать торт").getByRole("button", { name: "Беру" }).click();
  await task(boris, "Забрать торт").getByRole("button", { name: "Выполнено" }).click();
  await expect(task(boris, "Забрать торт")).toContainText("Борис · Выполнено");
  await task(boris, "Надуть шары").getByRole("button", { name: "Отказываюсь" }).click();
  await expect(task(boris, "Надуть шары")).toContainText("Борис · Отказ");
  await boris.reload();
  await expect(boris.getByPlaceholder("Сообщение участникам")).toHaveValue("Колонку привезу");

  await boris.getByRole("button", { name: "Выйти из карточки" }).click();
  await boris.locator(".question").getByRole("button", { name: "Отмена" }).click();
  await expect(boris.locator(".affair")).toHaveCount(1);
  await boris.getByRole("button", { name: "Выйти из карточки" }).click();
  // The search stays inside the question because "Выйти" is also part of the name "Выйти из
  // карточки", and a click needs a single match.
  await boris.locator(".question").getByRole("button", { name: "Выйти" }).click();
  await expect(boris.getByText("Создайте первую карточку.")).toBeVisible();
  await look(anna);
  // Leaving turns the task that Boris never answered into a refused one, while the finished one
  // keeps its state.
  await expect(task(anna, "Найти пластинки")).toContainText("Борис · Отказ");
  await expect(task(anna, "Забрать торт")).toContainText("Борис · Выполнено");

  await anna.getByRole("button", { name: "Выполнено · в архив" }).click();
  await expect(anna.locator(".affair h2")).toHaveText("✓ Архив · Юбилей <b>бабушки</b>");
  // Her field is empty, as its words were sent. An unsent draft would keep it in view, as the last
  // test shows.
  await expect(anna.getByPlaceholder("Сообщение участникам")).toBeHidden();
  await network.close();
});

test("a message that found no network leaves with the next press, as soon as there is one; more can follow", async ({
  browser,
  service,
}) => {
  const anna = await openAffairs(browser, service, "Анна");
  await anna.locator("#create [name=title]").fill("Ремонт");
  await anna.getByRole("button", { name: "Создать карточку" }).click();
  await prepare(anna);
  await anna.getByPlaceholder("Сообщение участникам").fill("Плитка приехала");
  const send = anna.getByRole("button", { name: "Отправить" });
  await anna.context().setOffline(true);
  await send.click();
  await expect(anna.locator("#status")).toContainText("Нет сети");
  await anna.context().setOffline(false);
  // The app itself has to notice the network before the next press. The text isn't typed again, so
  // it must still be in the field.
  await expect(anna.locator("html")).not.toHaveClass(/quilba-offline/);
  await send.click();
  await expect(anna.locator(".thread .entry")).toContainText("Плитка приехала");
  await expect(anna.locator("#status")).toHaveText("");

  // what has been said doesn't push the line out of view
  const line = anna.getByPlaceholder("Сообщение участникам");
  // One entry is there already, so the count starts at 2 and the loop adds nine. The line break is
  // typed as the Enter key: if Enter sent the message, the first round would end with 3 entries
  // instead of 2.
  for (let count = 2; count <= 10; count += 1) {
    await line.pressSequentially("Клей\nтоже");
    await send.click();
    await expect(anna.locator(".thread .entry")).toHaveCount(count);
    await expect(line).toBeInViewport({ ratio: 1 });
  }
});

test("whoever was writing into an affair that has been finished meanwhile keeps his words", async ({
  browser,
  context,
  service,
}) => {
  const owner = await service.signIn(context, "Анна");
  const boris = await openAffairs(browser, service, "Борис");
  // The affair is written straight into the database behind Boris's open page, so look has to
  // follow. Anna needs no page here: her account's id serves as owner and as member.
  service.change(({ run, one }) => {
    const member = one<{ id: string }>("select id from accounts where name = 'Борис'")?.id;
    run("insert into agreements (id, owner, title, scenario) values ('move', ?, 'Переезд', 'family')", owner);
    for (const account of [owner, member]) run("insert into agreement_members values ('move', ?, 'accepted')", account);
  });
  await look(boris);
  const line = boris.getByPlaceholder("Сообщение участникам");
  await line.fill("Грузчики будут к девяти");
  // No look follows, so Boris's page still offers the button, and he meets the archive only by
  // pressing it.
  service.change(({ run }) => run("update agreements set archived = 1"));
  await boris.getByRole("button", { name: "Отправить" }).click();
  await expect(boris.locator(".affair h2")).toContainText("Архив");
  await expect(boris.locator("#status")).toContainText("Карточка в архиве");
  await expect(line).toHaveValue("Грузчики будут к девяти");
  // they can still be copied the next day, and no button promises to send them
  await boris.reload();
  await expect(line).toHaveValue("Грузчики будут к девяти");
  await expect(boris.getByRole("button", { name: "Отправить" })).toBeHidden();
  // In an archived affair the field stays only for the sake of unsent words, so emptying it makes
  // it go.
  await line.fill("");
  await expect(line).toBeHidden();
});
