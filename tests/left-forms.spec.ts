/*
 * Runs one test for each form in a table: type, lose the page, open the form again and find the
 * text. An entry knows how to reach its form, which field to fill, and whether the field is folded
 * away or the text has to be asked for. The database is filled with what the forms need before the
 * first page opens. Both pages belong to one context, so what the first one stored is there for
 * the second.
 */
import type { Page } from "@playwright/test";
import { expect, openApp, type TestService, test } from "./service";

/** Anna types something on her phone, and a tenth of a second later the page is gone. */

test.use({ viewport: { width: 390, height: 844 } });

/**
 * One form and the way to it.
 */
interface LeftForm {
  name: string;
  /**
   * Called a second time on a page that is still empty, so it has to load its address itself and
   * can't rely on the app being open.
   */
  open: (page: Page, service: TestService) => Promise<unknown>;
  /**
   * A selector that must match one element, as it is filled and read directly.
   */
  field: string;
  /**
   * The field lies in a details element that has to be unfolded before typing.
   */
  isFolded?: boolean;
  /** The button that gives the text back, where that doesn't come by itself. */
  offer?: string;
}

/**
 * Shared by the new topic and the answer, which are both written on the forum's page.
 */
async function openForum(page: Page, service: TestService): Promise<void> {
  await openApp(page, service, "#groups");
  await page.locator('[data-community="forum"]').getByRole("button", { name: "Открыть" }).click();
}

const forms: LeftForm[] = [
  {
    name: "a note",
    async open(page, service) {
      await openApp(page, service, "#notebook");
      await page.locator("[data-note-action=new-note]").click();
    },
    field: "#noteForm textarea",
    offer: "Восстановить черновик",
  },
  {
    name: "a listing",
    async open(page, service) {
      await openApp(page, service, "#market");
      await page.locator(".section-bar [data-create-listing]").click();
    },
    field: "#listingForm [name=title]",
    offer: "Восстановить сохранённый черновик",
  },
  {
    name: "a client of the salon",
    // This form has a page of its own, outside the app's sections.
    open: (page, { address }) => page.goto(`${address}/beauty-crm.html?business=salon#clients`),
    field: "form[data-kind=client] [name=name]",
    isFolded: true,
  },
  {
    name: "a topic of a forum",
    open: openForum,
    field: "#discussionForm [name=title]",
  },
  {
    name: "an answer in a forum",
    async open(page, service) {
      await openForum(page, service);
      await page.getByRole("button", { name: "Ответить в теме" }).click();
    },
    field: "#replyForm textarea",
  },
  {
    name: "an application to a closed community",
    // Anna is no member of "yard", and it is closed, so what opens is the form for an application.
    async open(page, service) {
      await openApp(page, service, "#groups");
      await page.locator('[data-community="yard"]').getByRole("button", { name: "Посмотреть" }).click();
    },
    field: "#joinForm textarea",
  },
  {
    name: "an application to a community that was found in the chat list",
    async open(page, service) {
      await openApp(page, service);
      await page.getByRole("button", { name: "Поиск переписки" }).click();
      await page.locator("#chatSearch").fill("Двор");
      await page.locator('[data-inbox-catalog-group="yard"]').click();
    },
    field: "#joinForm textarea",
  },
  {
    name: "the own profile",
    async open(page, service) {
      await openApp(page, service);
      await page.getByLabel("Меню приложения").click();
      await page.locator("#profileButton").click();
    },
    field: "[name=bio]",
    isFolded: true,
  },
];

for (const { name, open, field, isFolded, offer } of forms)
  test(`${name} that was being written when the page went is still there`, async ({ context, service }) => {
    const boris = await service.signIn(context, "Борис");
    // Signed in after Boris, so that the pages are Anna's. The ids of both are needed as owners
    // below.
    const owner = await service.signIn(context, "Анна");
    service.change(({ run }) => {
      run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", owner);
      run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", owner);
      const group =
        "insert into chats (id, scope, title, owner, format, access, created) values (?, 'group', ?, ?, ?, ?, 1)";
      // Anna owns the forum and is a member. The topic in it is there so that the form for an
      // answer has something to answer.
      run(group, "forum", "Сад", owner, "Форум", "open");
      run("insert into members (chat, account) values ('forum', ?)", owner);
      run(
        "insert into discussions (id, chat, author, title, body, created) values ('t', 'forum', ?, 'Рассада', 'Когда?', 1)",
        owner,
      );
      run(group, "yard", "Двор", boris, "Чат", "closed");
    });
    const page = await context.newPage();
    await openApp(page, service);
    await open(page, service);
    const text = page.locator(field);
    // Unfolding is needed for typing alone. The value is read at the end without it, as that works
    // for a hidden field too.
    if (isFolded) await page.locator("details", { has: text }).locator("summary").click();
    await text.fill("Лыж");
    // by then the device has been opened for this form
    await page.waitForTimeout(1000);
    // The last letter has a tenth of a second to be stored. If just the earlier state were kept,
    // the field would show "Лыж" and the test would fail.
    await text.fill("Лыжи");
    await page.waitForTimeout(100);
    // Playwright closes a page without running its beforeunload handlers by default, so a form
    // can't count on them to save.
    await page.close();

    const next = await context.newPage();
    await open(next, service);
    // These forms open empty and offer the text with a button, while the others must show it by
    // themselves.
    if (offer) await next.getByRole("button", { name: offer }).click();
    await expect(next.locator(field)).toHaveValue("Лыжи");
  });
