/*
 * Takes a forum through its life on phone-sized pages: topics are made, materials posted and
 * questioned, access given, ended and renewed. makeForum writes the group straight into the
 * service's data, open gives each person a separate browser context, and openTopics walks from the
 * chat list to the topics. Where an answer must get lost, Anna's page goes through the faulty
 * network, which is told beforehand which request to spoil. Terms are moved directly in the data,
 * so that they end within seconds.
 */
import type { Browser, Page } from "@playwright/test";
import { signIn } from "../service/testing";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, type TestService, test } from "./service";

/** A forum of Anna's, with Boris in it. */
const makeForum = (service: TestService) =>
  service.change((own) => {
    // The accounts come back in the order of the names, which the destructuring relies on.
    const [anna, boris] = ["Анна", "Борис"].map((name) => signIn(own, name).account);
    own.run(
      `insert into chats (id, scope, owner, title, topic, format, created)
       values ('forum', 'group', ?, 'Сад и огород', 'Садоводство', 'Форум', ?)`,
      anna,
      Date.now(),
    );
    // The owner needs a membership row too, not only the entry in the chat.
    for (const account of [anna, boris]) own.run("insert into members (chat, account) values ('forum', ?)", account);
    return { anna, boris };
  });

/**
 * The last parameter lets a page reach the service through another address, such as that of the
 * faulty network; without it the page goes there directly.
 */
async function open(browser: Browser, service: TestService, name: string, line = service.address): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true });
  await service.signIn(context, name);
  const page = await context.newPage();
  await openApp(page, { address: line });
  return page;
}

/**
 * Expects the chat list on the screen; from inside a conversation or a dialog the first click
 * would find no row.
 */
async function openTopics(page: Page): Promise<void> {
  await page.locator(".chat-row", { hasText: "Сад и огород" }).click();
  await page.getByRole("button", { name: "Переписка участников" }).click();
  await page.locator("#chatSettings").click();
  await page.getByRole("button", { name: "Темы и материалы" }).click();
}

/**
 * Without the exact match Playwright accepts part of a name in any case, and "Материалы" would
 * also fit "Темы и материалы".
 */
const press = (page: Page, name: string) => page.locator("#modal").getByRole("button", { name, exact: true }).click();
const topic = (page: Page, title: string) => page.locator(".topic", { hasText: title });
const entry = (page: Page, text: string) => page.locator(".entry", { hasText: text });

test("a forum's materials are asked about in their discussion", async ({ browser, service }) => {
  makeForum(service);
  const network = await openFaultyNetwork(service);
  const anna = await open(browser, service, "Анна", network.address);
  await openTopics(anna);
  await expect(anna.getByText("Тем пока нет")).toBeVisible();
  await anna.getByLabel("Название темы").fill("Вредители и болезни");
  await anna.getByLabel("Создать отдельное обсуждение").check();

  // the answer is lost: the topic is there, and is not made twice
  network.next("POST /api/group-topics/create", "broken answer");
  await press(anna, "Создать тему");
  // Enabled again means that the failed request is over and the form now offers to check instead
  // of to create.
  await expect(anna.getByRole("button", { name: "Проверить создание" })).toBeEnabled();
  await press(anna, "Проверить создание");
  await expect(topic(anna, "Вредители")).toHaveCount(1);

  await topic(anna, "Вредители").getByRole("button").click();
  const text = "Белокрылка: ловушки из жёлтого картона вешаем над рассадой";
  await anna.getByLabel("Сообщение", { exact: true }).fill(text);
  network.next("POST /api/group-topics/post", "broken answer");
  await press(anna, "Отправить");
  await expect(anna.getByRole("button", { name: "Проверить отправку" })).toBeVisible();
  await press(anna, "Проверить отправку");
  // Exactly one: none would mean that the message was lost, two that the check had sent it again.
  await expect(entry(anna, text)).toHaveCount(1);
  // whoever comes back and sees his message there has nothing to check
  await anna.getByLabel("Сообщение", { exact: true }).fill("Тля боится золы");
  network.next("POST /api/group-topics/post", "broken answer");
  await press(anna, "Отправить");
  await expect(anna.getByRole("button", { name: "Проверить отправку" })).toBeVisible();
  // This time nobody presses the check. Loading the materials again shows the message, and that
  // must be enough to empty the field.
  await press(anna, "Материалы");
  await expect(entry(anna, "Тля")).toHaveCount(1);
  await expect(anna.getByLabel("Сообщение", { exact: true })).toHaveValue("");

  const boris = await open(browser, service, "Борис");
  // Boris comes by the list of groups and not through the chat as Anna did, so both ways to the
  // topics are walked.
  await boris.evaluate(() => {
    location.hash = "groups";
  });
  await boris.locator("[data-group=forum]").click();
  await boris.getByRole("button", { name: "Темы и материалы" }).click();
  await topic(boris, "Вредители").getByRole("button").click();
  await entry(boris, text).getByRole("button", { name: "Задать вопрос" }).click();
  // The question carries the chosen material along as a quote, so that it can be understood in the
  // discussion.
  await expect(boris.locator("blockquote")).toHaveText(text);
  await boris.getByLabel("Вопрос к выбранному материалу").fill("Мыло не вредит базилику?");
  await press(boris, "Отправить");
  await expect(entry(boris, "базилику")).toHaveCount(1);
  await expect(boris.getByLabel("Вопрос к выбранному материалу")).toHaveValue("");
  await press(boris, "К исходному материалу");
  await expect(boris.getByLabel("Выбранный материал")).toContainText(text);

  await press(anna, "Обсуждение");
  // The discussion is sorted by material; the number after the text counts its questions, here the
  // single one from Boris.
  await press(anna, `${text} · 1`);
  await expect(entry(anna, "базилику")).toContainText("Борис");
  await press(anna, "Материалы");
  // Anna has posted two materials, and each has its button. The question from Boris must not
  // appear among them as a third.
  await expect(anna.getByRole("button", { name: "Задать вопрос" })).toHaveCount(2);
  await anna.getByText("Доступ и срок участия").click();
  await anna.getByLabel("Только по разрешению владельца").check();
  await press(anna, "Сохранить доступ к теме");
  await expect(anna.getByText("Сохранено")).toBeVisible();
  // Going back to the list is what shows Boris the new restriction; his open topic is not expected
  // to react by itself.
  await press(boris, "Все темы");
  await expect(topic(boris, "Вредители")).toContainText("Доступ закрыт");
  await topic(boris, "Вредители").getByRole("button").click();
  await expect(boris.getByText("Доступ к этой теме не предоставлен")).toBeVisible();
  await anna.getByLabel("Срок доступа к теме").selectOption({ label: "Двое суток" });
  await press(anna, "Предоставить доступ");
  await expect(anna.getByRole("button", { name: "Отозвать доступ" })).toBeVisible();
  await press(boris, "Все темы");
  // The two days chosen above are worded here as a term of three, so the expected text is not the
  // label of the option.
  await expect(topic(boris, "Вредители")).toContainText("в течение 3 дней");
  await topic(boris, "Вредители").getByRole("button").click();
  await expect(entry(boris, text)).toBeVisible();
  await network.close();
});

test("access runs out while somebody reads and writes, and comes back without a reload", async ({
  browser,
  service,
}) => {
  const people = makeForum(service);
  service.change(({ run }) => {
    // The topic is restricted, so Boris reads it only thanks to the grant below, which has no end
    // at first.
    run(`insert into topics (id, chat, title, kind, restricted, created)
         values ('t1', 'forum', 'Теплица', 'discussion', 1, 1)`);
    // No columns are named, so the values depend on the order of the columns in the table.
    run("insert into topic_messages values ('m1', 't1', ?, 'Чертёж каркаса', null, 1)", people.anna);
    run("insert into topic_grants (topic, account) values ('t1', ?)", people.boris);
  });
  // Table names can't be bound as parameters, hence the insertion into the text, limited by the
  // type to two names. The condition names only the account, which is enough because Boris has one
  // row in each table.
  const endIn = (ms: number, what: "topic_grants" | "members") =>
    service.change(({ run }) => run(`update ${what} set expires = ? where account = ?`, Date.now() + ms, people.boris));
  const boris = await open(browser, service, "Борис");
  const readTopic = async () => {
    await topic(boris, "Теплица").getByRole("button").click();
    await expect(entry(boris, "Чертёж каркаса")).toBeVisible();
  };
  await openTopics(boris);
  await expect(topic(boris, "Теплица")).toBeVisible();
  // The 8 seconds run from here: the topic must be opened and the draft written before they are
  // over.
  endIn(8000, "topic_grants");
  await readTopic();
  await boris.getByLabel("Сообщение", { exact: true }).fill("А из чего дуги?");
  await boris.context().setOffline(true);
  await expect(boris.getByRole("button", { name: "Повторить" })).toBeVisible();
  // Without a network no answer can take the text away, so the page has to hide it on its own.
  await expect(entry(boris, "Чертёж каркаса")).toBeHidden();
  await boris.context().setOffline(false);
  // The new term must be stored before the retry, or the retry would meet the ended one.
  endIn(600_000, "topic_grants");
  await press(boris, "Повторить");
  await readTopic();
  await expect(boris.getByLabel("Сообщение", { exact: true })).toHaveValue("А из чего дуги?");

  // Now the membership in the whole group ends, while the grant for the topic still has most of
  // its ten minutes. The ended membership must win.
  endIn(6000, "members");
  await press(boris, "Все темы");
  await expect(boris.getByText("Доступ к материалам до")).toBeVisible();
  await expect(boris.getByText("Срок доступа закончился или доступ отозван")).toBeVisible();
  endIn(600_000, "members");
  await boris.locator("#modal [data-close]").click();
  // The app's own way back leads to the chat list, where openTopics has to begin. The page itself
  // is not loaded again.
  await boris.evaluate(() => window.quilbaBack?.());
  await openTopics(boris);
  await readTopic();
});

test("whoever goes on to another topic while an access is being saved hears that it may not be", async ({
  browser,
  service,
}) => {
  makeForum(service);
  service.change(({ run }) =>
    run("insert into topics (id, chat, title, kind, created) values ('plants', 'forum', 'Рассада', 'materials', 0)"),
  );
  const network = await openFaultyNetwork(service);
  const anna = await open(browser, service, "Анна", network.address);
  await openTopics(anna);
  await topic(anna, "Рассада").getByRole("button").click();
  await anna.getByText("Доступ и срок участия").click();
  await anna.getByLabel("Только по разрешению владельца").check();
  // The answers are held from before the save until Anna has left the topic, so that the failure
  // meets her elsewhere.
  const release = network.hold();
  network.next("POST /api/group-topics/topic-access/configure", "broken answer");
  // the other page is still loading when the save fails
  network.next("GET /api/group-topics", "no answer");
  await press(anna, "Сохранить доступ к теме");
  await press(anna, "Все темы");
  // Leaving during a save raises a question first; this answer lets her go on.
  await anna.locator(".question").getByRole("button", { name: "Закрыть" }).click();
  release();
  // The form is no longer on the screen, so the notice has to say by name which topic it means.
  await expect(anna.locator("#notice")).toContainText("что доступ к теме «Рассада» сохранён.");
  await network.close();
});
