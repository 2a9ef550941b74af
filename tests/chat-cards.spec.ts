/*
 * Three browsers look at one group, and what one person does is awaited on all three screens.
 * `openGroup` writes the group straight into the database and then opens it in the pages;
 * `everywhere` repeats a check on them in turn. Boris alone is behind the faulty network, so a
 * broken answer strikes him, while Anna and Vera show what the server has taken. The counts carry
 * over from step to step, so moving a step changes the numbers expected after it.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test, untilInstalled } from "./service";

/** Polls and events that live in a conversation, as three people see them. */

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/** Anna's group, open in three browsers. Boris is on a line that goes wrong on demand. */
async function openGroup(service: TestService, pages: { page: Page; name: string; address: string }[]): Promise<void> {
  const accounts: string[] = [];
  // Signing in goes one by one, so the accounts keep the order of the pages and `accounts[0]` is
  // the first person.
  for (const { page, name } of pages) accounts.push(await service.signIn(page.context(), name));
  const group = randomUUID();
  service.change(({ run }) => {
    const names = "id, scope, owner, title, format, created";
    // The first account owns the group. That is why Anna can later end a poll that Boris made.
    run(`insert into chats (${names}) values (?, 'group', ?, 'Поход', 'Чат', ?)`, group, accounts[0], Date.now());
    for (const account of accounts) run("insert into members (chat, account) values (?, ?)", group, account);
  });
  for (const { page, address } of pages) {
    await openApp(page, { address });
    // All pages are made ready here, long before Vera's is reloaded without a network.
    await untilInstalled(page);
    await page.locator(".chat-row").click();
  }
}

const pollOf = (page: Page) => page.locator(".chat-poll-card");
const eventOf = (page: Page) => page.locator(".chat-event-card");
const choose = async (page: Page, option: string) => {
  await pollOf(page).getByLabel(option).check();
  // Two quick presses have to count as one answer.
  await pollOf(page).getByRole("button", { name: "Сохранить ответ" }).dblclick();
};

test("three people answer a poll and an event, and all read the same numbers", async ({ browser, service }) => {
  const network = await openFaultyNetwork(service);
  // Two phones with a desk between them, in the order in which the names are given out below.
  const contexts = await Promise.all([phone, {}, phone].map((device) => browser.newContext(device)));
  const [anna, boris, vera] = (await Promise.all(contexts.map((context) => context.newPage()))) as [Page, Page, Page];
  const { address } = service;
  await openGroup(service, [
    { page: anna, name: "Анна", address },
    { page: boris, name: "Борис", address: network.address },
    { page: vera, name: "Вера", address },
  ]);
  const everywhere = async (check: (page: Page) => Promise<void>) => {
    for (const page of [anna, boris, vera]) await check(page);
  };
  // Takes the number of people first and then the votes for each option from top to bottom: (3, 1,
  // 2) means three voters, one for the first option and two for the second.
  const expectVotes = (voters: number, ...counts: number[]) =>
    everywhere(async (page) => {
      await expect(pollOf(page)).toContainText(`участников: ${voters}`);
      // A list demands exactly as many numbers as it has, in this order.
      await expect(pollOf(page).locator("b")).toHaveText(counts.map(String));
    });
  const expectAnswers = (...counts: number[]) =>
    everywhere((page) => expect(eventOf(page).locator(".answers b")).toHaveText(counts.map(String)));

  await boris.locator("#attachFile").click();
  await boris.getByRole("button", { name: "Опрос" }).click();
  await boris.getByLabel("Вопрос опроса").fill("Где ночуем?");
  await boris.getByLabel("Вариант ответа 1").fill("У мыса");
  await boris.getByLabel("Вариант ответа 2").fill("На турбазе");
  // The first attempt to create the poll ends in an error, and the presses after it are the retry.
  network.next("POST /api/chat-polls", "broken answer");
  await boris.getByRole("button", { name: "Создать опрос" }).click();
  await expect(boris.locator("#modal [role=status].error")).toBeVisible();
  await boris.getByRole("button", { name: "Создать опрос" }).dblclick();
  // The check works on one card, so a second poll, from the retry or the double press, would fail
  // it.
  await expectVotes(0, 0, 0);

  await choose(anna, "У мыса");
  await choose(vera, "На турбазе");
  // the server has it, and Boris hears nothing of that
  network.next("POST /api/chat-polls", "broken answer");
  await choose(boris, "На турбазе");
  // Anna chose the first option, Vera and Boris the second: 1 and 2. Boris's page must come to the
  // same numbers although his answer was lost.
  await expectVotes(3, 1, 2);
  await choose(boris, "У мыса");
  await pollOf(vera).getByRole("button", { name: "Отозвать ответ" }).click();
  // Boris moved from the second option to the first, which makes 2 and 1, and Vera took hers back:
  // two voters, 2 and 0.
  await expectVotes(2, 2, 0);
  // Vera neither made the poll nor owns the group. The count before it shows that her card is
  // there, so the missing button is not just a late one.
  await expect(pollOf(vera).getByRole("button", { name: "Завершить опрос" })).toHaveCount(0);
  await pollOf(anna).getByRole("button", { name: "Завершить опрос" }).click();
  // «Завершить опрос» contains this word too, so the name has to match in full.
  await anna.getByRole("button", { name: "Завершить", exact: true }).click();
  await everywhere((page) => expect(pollOf(page)).toContainText("завершён"));
  await expectVotes(2, 2, 0);

  await boris.locator("#attachFile").click();
  await boris.getByRole("button", { name: "Мероприятие" }).click();
  await boris.getByLabel("Название").fill("Сбор у вокзала");
  // Far enough ahead that the event is still to come whenever the test runs.
  await boris.getByLabel("Начало").fill("2090-05-01T07:20");
  await boris.getByLabel("Окончание").fill("2090-05-01T07:40");
  network.next("POST /api/chat-events", "broken answer");
  await boris.getByRole("button", { name: "Создать мероприятие" }).click();
  await expect(boris.locator("#modal [role=status].error")).toBeVisible();
  // the page closes, and the form comes back with what it has sent
  await boris.reload();
  await boris.locator("#attachFile").click();
  await boris.getByRole("button", { name: "Мероприятие" }).click();
  await expect(boris.getByLabel("Название")).toHaveValue("Сбор у вокзала");
  await boris.getByRole("button", { name: "Создать мероприятие" }).dblclick();
  // Three numbers in all mean one card: the attempt before the reload and the two presses after it
  // made one event.
  await expectAnswers(0, 0, 0);

  // «Не пойду» contains the same word, so the name matches two buttons and the first is taken.
  await eventOf(anna).getByRole("button", { name: "Пойду", exact: false }).first().dblclick();
  await eventOf(vera).getByRole("button", { name: "Возможно" }).click();
  network.next("POST /api/chat-events", "broken answer");
  await eventOf(boris).getByRole("button", { name: "Возможно" }).click();
  // Anna goes, Vera and Boris may come: 1, 2, 0. The double press and the lost answer add nothing.
  await expectAnswers(1, 2, 0);
  await eventOf(vera).getByRole("button", { name: "Не пойду" }).click();
  await eventOf(anna).getByRole("button", { name: "Отозвать ответ" }).click();
  // Vera moved from the second answer to the third and Anna took hers back, which leaves 0, 1, 1.
  await expectAnswers(0, 1, 1);
  await eventOf(boris).getByRole("button", { name: "Отменить мероприятие" }).click();
  // The button that confirms has the same name as the one on the card, so it is looked for inside
  // the question.
  await boris.locator(".question").getByRole("button", { name: "Отменить мероприятие" }).click();
  await everywhere((page) => expect(eventOf(page)).toContainText("Мероприятие отменено"));
  // One poll and one event are all that the conversation holds after every retry; changes to them
  // have left no messages of their own.
  await everywhere((page) => expect(page.locator("#messages > *")).toHaveCount(2));

  // without a network they are read from the device
  await vera.context().setOffline(true);
  // The reload drops what the page had in memory, so the cards have to come from storage.
  await vera.reload();
  await expect(pollOf(vera)).toContainText("завершён");
  await expect(eventOf(vera)).toContainText("Мероприятие отменено");
  await Promise.all(contexts.map((context) => context.close()));
  await network.close();
});
