/*
 * Drives closed communities from several phone-sized pages at once and checks that what one person
 * does there reaches the others. The people fixture signs three accounts in, opens the app for
 * each and founds both communities through the API, so a test starts with one founder and two
 * strangers. Tests press buttons where the screen itself matters and take shortcuts elsewhere:
 * requests sent from inside a signed-in page, or rows changed in the service's database. Steps
 * within a test build on each other, as applying comes before accepting and accepting before
 * writing.
 */
import type { Page } from "@playwright/test";
import { test as base, expect, openApp } from "./service";

const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/** Anna has founded a closed forum and a closed chat; Boris and Vera come to them. */
const test = base.extend<{ people: Record<"anna" | "boris" | "vera", Page> }>({
  people: async ({ browser, service }, use) => {
    const pages: Page[] = [];
    for (const name of ["Анна", "Борис", "Вера"]) {
      // A context of its own gives each person separate cookies and storage, so three accounts can
      // be signed in side by side in one browser.
      const context = await browser.newContext(phone);
      await service.signIn(context, name);
      pages.push(await context.newPage());
    }
    // The loop pushes pages in the order of the names above, and this destructuring relies on it:
    // reordering the names would hand a test the wrong person.
    const [anna, boris, vera] = pages as [Page, Page, Page];
    for (const page of pages) await openApp(page, service);
    const place = { country: "Россия", city: "Казань", district: "Советский", lat: null, lng: null, radius: "5" };
    const more = { topic: "Садоводство", access: "closed", description: "Рассада и полив", rules: "", ...place };
    // The request runs inside Anna's page, so it carries her session and makes her the founder.
    // The relative path needs the app to be open already. Only the ok flag comes back, because a
    // Response can't be passed out of evaluate.
    const found = (form: object) =>
      anna.evaluate(
        (body) => fetch("/api/groups", { method: "POST", body }).then(({ ok }) => ok),
        JSON.stringify(form),
      );
    expect(await found({ requestId: "forum", title: "Сад и огород", format: "Форум", ...more })).toBe(true);
    expect(await found({ requestId: "chat", title: "Двор на Лесной", format: "Чат", ...more })).toBe(true);
    await use({ anna, boris, vera });
    // The browser outlives a single test, so contexts made by hand would stay open behind the
    // following tests if they weren't closed here.
    for (const page of pages) await page.context().close();
  },
});

const openCatalogue = (page: Page) => page.locator('.bottom [data-route="groups"]').click();
const community = (page: Page, title: string) => page.locator(".community", { hasText: title });
const closeDialog = (page: Page) => page.locator("#modal [data-close]").click();

test("a closed forum is found, asked for, opened, and written in", async ({ people, service }) => {
  const { anna, boris } = people;
  await openCatalogue(boris);
  // The words stand in the opposite order to the title "Сад и огород", so the search has to match
  // them one by one and not as a phrase.
  await boris.getByLabel("Что ищем").fill("огород сад");
  await boris.getByRole("button", { name: "Найти", exact: true }).click();
  await expect(community(boris, "Двор на Лесной")).toHaveCount(0);
  await community(boris, "Сад и огород").getByRole("button", { name: "Посмотреть и постучаться" }).click();
  await expect(boris.locator("#modal")).toContainText("Условия уточняются у создателя");
  await boris.getByLabel("Расскажите о себе").fill("У меня теплица");
  await boris.getByRole("button", { name: "Подать заявку" }).click();
  await expect(boris.locator("#notice")).toHaveText("Заявка отправлена создателю");
  await expect(community(boris, "Сад и огород").getByRole("button", { name: "Заявка на рассмотрении" })).toBeVisible();

  await openCatalogue(anna);
  await community(anna, "Сад и огород").getByRole("button", { name: "Открыть" }).click();
  await expect(anna.getByText("Здесь пока нет сообщений")).toBeVisible();
  await anna.getByRole("button", { name: "Заявки на вступление" }).click();
  await expect(anna.locator(".request")).toContainText("У меня теплица");
  await anna.getByRole("button", { name: "Принять" }).click();
  // The list empties in the open dialog once the decision has gone through. Waiting for that keeps
  // Boris from looking for the forum before he is let in.
  await expect(anna.getByText("Новых заявок нет")).toBeVisible();
  await closeDialog(anna);

  await openCatalogue(boris);
  await community(boris, "Сад и огород").getByRole("button", { name: "Открыть" }).click();
  await boris.getByLabel("Название темы").fill("Томаты");
  await boris.getByLabel("Текст темы").fill("Сеем в феврале?");
  await boris.getByRole("button", { name: "Отправить" }).click();
  await expect(boris.getByRole("heading", { name: "Томаты" })).toBeVisible();
  // A topic that was sent leaves its form empty, unlike the unfinished one of Anna's below, which
  // has to survive.
  await expect(boris.getByLabel("Название темы")).toHaveValue("");
  // only the creator decides who comes
  await expect(boris.getByRole("button", { name: "Заявки на вступление" })).toHaveCount(0);

  // This draft is never sent. Refreshing the forum and answering in a topic both redraw what
  // surrounds it, and the last check of this block shows that the text is still there.
  await anna.getByLabel("Название темы").fill("Ещё не дописано");
  await anna.getByRole("button", { name: "Обновить" }).click();
  await anna.getByRole("button", { name: "Ответить в теме" }).click();
  await anna.getByLabel("Ответ", { exact: true }).fill("Лучше в марте");
  // The form for a new topic has a button of the same name, so the search is narrowed to the reply
  // form.
  await anna.locator("#replyForm").getByRole("button", { name: "Отправить" }).click();
  await expect(anna.locator(".entry")).toContainText("Лучше в марте");
  await expect(anna.getByLabel("Название темы")).toHaveValue("Ещё не дописано");

  // Back leads to all communities, Forward into the forum again
  await boris.goBack();
  await expect(community(boris, "Сад и огород")).toBeVisible();
  await boris.goForward();
  // Anna answered after Boris had last loaded the forum, and he hasn't pressed "Обновить" since,
  // so coming back through the history has to bring the newer state.
  await expect(boris.locator(".entry")).toContainText("Лучше в марте");
  // he stays in it when he loads the page anew
  await boris.reload();
  await expect(boris.locator(".entry")).toContainText("Лучше в марте");
  await boris.getByRole("button", { name: "Все сообщества" }).click();

  // Sets the end of access in milliseconds since 1970, with null for no end. The condition names
  // only the account, so every membership of Boris's gets the same end. It works on the database
  // directly and therefore also while his page is offline.
  const setEnd = (end: number | null) =>
    service.change(({ run }) =>
      run("update members set expires = ? where account = (select id from accounts where name = 'Борис')", end),
    );
  // One millisecond after the start of 1970 is in the past for any clock, so access has already
  // ended. He still gets into the forum's page, but finds the notice there instead of the topics.
  setEnd(1);
  await openCatalogue(boris);
  await community(boris, "Сад и огород").getByRole("button", { name: "Открыть" }).click();
  await expect(boris.locator(".forum-topics")).toContainText("Продлить его может создатель сообщества.");
  await expect(boris.getByRole("button", { name: "Написать создателю" })).toBeVisible();
  // Fifteen seconds have to cover the refresh, the check of the topic and the typing of the draft.
  // The wait for the notice below lasts up to twenty, so it reaches past the end.
  setEnd(Date.now() + 15_000);
  await boris.getByRole("button", { name: "Обновить" }).click();
  await expect(boris.getByRole("heading", { name: "Томаты" })).toBeVisible();
  await boris.getByLabel("Название темы").fill("Огурцы");

  // the time runs out while he reads, also without a network; what he was writing stays
  await boris.context().setOffline(true);
  // Nothing can be fetched now, so the page must notice the end by its own clock. The pattern is
  // anchored at the start: the notice has to come first, with no topic left above it.
  await expect(boris.locator(".forum-topics")).toHaveText(/^\s*Срок доступа закончился/, { timeout: 20_000 });
  await boris.context().setOffline(false);
  setEnd(null);
  await boris.getByRole("button", { name: "Обновить" }).click();
  await expect(boris.getByRole("heading", { name: "Томаты" })).toBeVisible();
  await expect(boris.getByLabel("Название темы")).toHaveValue("Огурцы");
});

test("a forum opens on its page from the chat list, too, and its row shows what is new there", async ({ people }) => {
  const { anna, boris } = people;
  // Applies without the screens, which the test above goes through. The function runs in the
  // browser and can't see variables of the test, hence the title written out inside it.
  const join = (page: Page) =>
    page.evaluate(async () => {
      const groups = await (await fetch("/api/groups")).json();
      const { id } = groups.find(({ title }: { title: string }) => title === "Сад и огород");
      await fetch("/api/groups/join", { method: "POST", body: JSON.stringify({ group: id }) });
    });
  await join(boris);
  // Anna's page has been open since the fixture and isn't reloaded, so the row must turn up by
  // itself. The 1 counts the single application waiting.
  await anna.getByRole("button", { name: "Заявки на вступление: Сад и огород · 1" }).click();
  await anna.getByRole("button", { name: "Принять" }).click();
  await expect(anna.getByText("Новых заявок нет")).toBeVisible();
  await closeDialog(anna);
  await expect(anna.locator(".invite-row")).toHaveCount(0);

  const row = (page: Page) => page.locator(".chat-row", { hasText: "Сад и огород" });
  await row(boris).click();
  await boris.getByLabel("Название темы").fill("Томаты");
  await boris.getByLabel("Текст темы").fill("Сеем в феврале?");
  await boris.getByRole("button", { name: "Отправить" }).click();
  await expect(boris.getByRole("heading", { name: "Томаты" })).toBeVisible();
  // The preview joins author, title and text: "Томаты" and "Сеем в феврале?" by Борис become
  // "Борис: Томаты. Сеем в феврале?". The new topic counts as one unread item.
  await expect(row(anna)).toContainText("Борис: Томаты. Сеем в феврале?");
  await expect(row(anna).locator(".unread")).toHaveText("1");
  await row(anna).click();
  await expect(anna.getByRole("heading", { name: "Томаты" })).toBeVisible();
  await anna.goBack();
  await expect(row(anna).locator(".unread")).toHaveCount(0);

  // what is written in its conversation isn't read on the page, which says where it is
  const conversation = (page: Page) => page.getByRole("button", { name: "Переписка участников" });
  await conversation(boris).click();
  await boris.locator("#messageInput").fill("Кому рассады?");
  await boris.locator("#sendForm [type=submit]").click();
  await expect(row(anna).locator(".unread")).toHaveText("1");
  await row(anna).click();
  // The row's 1 is now the message in the conversation. Opening the forum's page doesn't clear it
  // but shows it on the button, and it outlasts a reload; opening the conversation is what clears
  // it.
  await expect(conversation(anna).locator(".unread")).toHaveText("1");
  await anna.reload();
  await expect(conversation(anna).locator(".unread")).toHaveText("1");
  await conversation(anna).click();
  await expect(anna.locator("#messages")).toContainText("Кому рассады?");
  await anna.goBack();
  await expect(anna.getByRole("heading", { name: "Томаты" })).toBeVisible();
  await expect(conversation(anna).locator(".unread")).toHaveCount(0);
  // The optional call does nothing on a page that lacks the function, so the check of the row
  // after it has to show that she is back at the chats.
  await anna.evaluate(() => window.quilbaBack?.());
  await expect(row(anna)).toBeVisible();
});

test("the creator of a group invites somebody, who then finds everybody there", async ({ people }) => {
  const { anna, vera } = people;
  await openCatalogue(anna);
  await community(anna, "Двор на Лесной").getByRole("button", { name: "Открыть" }).click();
  await expect(anna.locator("#messageInput")).toBeVisible();
  await anna.locator("#chatSettings").click();
  await anna.getByRole("button", { name: "О группе" }).click();
  await expect(anna.getByRole("heading", { name: "Участники · 1" })).toBeVisible();
  // what she reads stays there when what she presses can't be had
  await anna.context().setOffline(true);
  await anna.getByRole("button", { name: "Заявки на вступление" }).click();
  await expect(anna.locator("#notice")).toContainText("Не удалось связаться с сервером.");
  await anna.context().setOffline(false);
  // Pressed without opening the group's details again, so this click would fail if the
  // unsuccessful request had closed or replaced them.
  await anna.getByRole("button", { name: "Добавить участника" }).click();
  await anna.locator("#modal").getByRole("button", { name: "Вера" }).click();
  await expect(anna.locator("#notice")).toHaveText("Приглашение отправлено");

  // Loads the app afresh for Vera. The origin is taken from her own page, which drops path and
  // hash, so the test needs no service fixture for the address.
  await openApp(vera, { address: new URL(vera.url()).origin });
  await vera.getByRole("button", { name: "Приглашение: Двор на Лесной" }).click();
  await vera.getByRole("button", { name: "Принять" }).click();
  await vera.locator(".chat-row", { hasText: "Двор на Лесной" }).click();
  await vera.locator("#chatSettings").click();
  await vera.getByRole("button", { name: "О группе" }).click();
  const members = vera.locator("[data-member]");
  await expect(members).toHaveCount(2);
  await expect(vera.getByRole("button", { name: "Заявки на вступление" })).toHaveCount(0);
  await members.filter({ hasText: "Анна" }).getByRole("button", { name: "Написать лично" }).click();
  await expect(vera.locator(".chat-title")).toContainText("Анна");
});

test("a forum and an invitation are there without a press too many, whatever the line does", async ({ people }) => {
  const { anna, boris, vera } = people;
  // Sends a request as whoever is signed in on the given page. Since evaluate passes on a single
  // argument, path and body travel as one array; "discussions" becomes "/api/discussions". The
  // reply has to be JSON, or the call rejects.
  const post = (page: Page, path: string, body: object) =>
    page.evaluate(
      ([path = "", body]) => fetch(path, { method: "POST", body }).then((reply) => reply.json()),
      [`/api/${path}`, JSON.stringify(body)],
    );
  const find = async (title: string): Promise<string> => {
    const groups = await anna.evaluate(() => fetch("/api/groups").then((reply) => reply.json()));
    return groups.find((group: { title: string }) => group.title === title).id;
  };
  // Each person's id is asked for from their own page, since the invitation and the acceptance
  // that Anna sends have to name the other account.
  const idOf = (page: Page): Promise<string> =>
    page.evaluate(async () => (await (await fetch("/api/me")).json()).id as string);
  const [forum, chat] = [await find("Сад и огород"), await find("Двор на Лесной")];
  await post(anna, "discussions", { id: "topic-1", group: forum, title: "Томаты", body: "Сеем в феврале?" });

  // both are looked at while somebody else decides
  await post(anna, "group-invite", { group: chat, peer: await idOf(vera) });
  await expect(vera.getByRole("button", { name: "Приглашение: Двор на Лесной" })).toBeVisible();
  await post(boris, "groups/join", { group: forum, note: "" });
  await openCatalogue(boris);
  // Found by attribute and not by its words, because the words are what changes. The same locator
  // first reads the pending state and then "Открыть", with no press in between.
  const card = community(boris, "Сад и огород").locator("[data-group]");
  await expect(card).toHaveText("Заявка на рассмотрении");
  await post(anna, "groups/requests", { group: forum, user: await idOf(boris), status: "accepted" });
  await expect(card).toHaveText("Открыть");

  // he has read its conversation once, so that is on the device
  await post(anna, "thread", { scope: "group", target: forum, id: "hello-1", body: "Кому рассады?", media: null });
  await card.click();
  const conversation = boris.getByRole("button", { name: "Переписка участников" });
  await conversation.click();
  await expect(boris.locator("#messages")).toContainText("Кому рассады?");
  await boris.evaluate(() => window.quilbaBack?.());
  await boris.context().setOffline(true);
  // The forum's page opens offline with its title but without topics. Trying again can't succeed
  // yet, and must not keep him from the conversation, whose message now can only come from the
  // device.
  await boris.locator(".chat-row", { hasText: "Сад и огород" }).click();
  await expect(boris.getByRole("heading", { name: "Сад и огород" })).toBeVisible();
  await boris.getByRole("button", { name: "Попробовать снова" }).click();
  await conversation.click();
  await expect(boris.locator("#messages")).toContainText("Кому рассады?");
  await boris.goBack();
  await expect(boris.getByRole("button", { name: "Попробовать снова" })).toBeVisible();
  await boris.context().setOffline(false);
  // Nobody presses anything after the network returns: the page has to try again by itself, and
  // gets up to thirty seconds for it.
  await expect(boris.getByRole("heading", { name: "Томаты" })).toBeVisible({ timeout: 30_000 });
});

test("whoever is let in while the app stands behind another window, open at the catalogue, sees it", async ({
  people: { boris },
  service,
}) => {
  // An init script runs before the page's own code on every load, so it takes effect with the
  // reload below. The property on the document itself covers the inherited one and is configurable
  // so that it can be deleted later.
  await boris.addInitScript(() => Object.defineProperty(document, "hidden", { configurable: true, value: true }));
  await boris.evaluate(() => {
    location.hash = "groups";
  });
  await boris.reload();
  const card = community(boris, "Двор на Лесной").locator("[data-group]");
  await expect(card).toHaveText("Посмотреть и постучаться");
  // Written only after the card has shown the state of a stranger, so "Открыть" can't come from
  // the first load. The select pairs the one chat with the one account.
  service.change(({ run }) =>
    run(`insert into members (chat, account) select chats.id, accounts.id from chats, accounts
         where title = 'Двор на Лесной' and profile ->> 'name' = 'Борис'`),
  );
  // Uncovers the browser's real value again. No event is fired along with it, so the page has to
  // find out on its own that it is visible.
  await boris.evaluate(() => Reflect.deleteProperty(document, "hidden"));
  await expect(card).toHaveText("Открыть");
});
