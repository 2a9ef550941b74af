/*
 * Closes a page while one chosen request is still unanswered, and checks whether the browser asks
 * before it lets the page go. A table of cases gives the page to open, the steps that prepare it,
 * the press that sends the request and the outcome expected, and one loop makes a test of each
 * row. The network is told to withhold the answer just before the press, and the page is closed
 * once the call has been seen. A dialog or a plain close then settles the result.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, openApp, test, untilInstalled } from "./service";

/** Anna presses a button on a page beside the app, and leaves the page before there is an answer. */

test.use({ viewport: { width: 390, height: 844 } });

interface LeftPage {
  name: string;
  path: string;
  open: (page: Page) => Promise<void>;
  press: (page: Page) => Promise<void>;
  /** The request that has no answer when she leaves. */
  call: string;
  /** Whether something would be lost, so that the browser asks. */
  isAsked: boolean;
}

const button = (page: Page, name: string) => page.getByRole("button", { name }).click();
const section = (page: Page, name: string) => page.locator("nav").getByText(name, { exact: true }).click();

const pages: LeftPage[] = [
  {
    name: "an administrator loses his access",
    path: "beauty-business",
    async open(page) {
      await button(page, "Студия «Верба»");
      await button(page, "Отозвать доступ");
    },
    press: (page) => page.locator(".question .danger").click(),
    call: "POST /api/beauty-business/revoke",
    isAsked: true,
  },
  {
    name: "a master's card is read once more before it is saved",
    path: "beauty-public-profile",
    open: (page) => page.getByLabel("Телефон для клиентов").fill("+79270001122"),
    press: (page) => button(page, "Сохранить"),
    call: "GET /api/beauty/card",
    isAsked: true,
  },
  {
    name: "a review is on its way, and another section on the screen",
    path: "beauty",
    async open(page) {
      await section(page, "Мои записи");
      await button(page, "Оставить отзыв");
      await page.getByLabel("Текст").fill("Держится третью неделю");
    },
    async press(page) {
      await button(page, "Сохранить");
      await section(page, "Каталог");
    },
    call: "GET /api/beauty/visits",
    isAsked: true,
  },
  {
    name: "a conversation opens",
    path: "beauty",
    open: (page) => section(page, "Мои записи"),
    press: (page) => button(page, "Переписка по записи"),
    call: "POST /api/chats",
    isAsked: false,
  },
  {
    name: "a client of the salon, whom the device keeps, is on his way, and another section on the screen",
    path: "beauty-crm",
    async open(page) {
      await section(page, "Клиенты");
      await page.locator(".adding summary").click();
      await page.getByLabel("Имя").fill("Вера");
    },
    async press(page) {
      await page.locator("form[data-kind=client] [type=submit]").click();
      // Changing the hash moves to another section without loading the page anew, so the request
      // stays on its way.
      await page.evaluate(() => {
        location.hash = "sales";
      });
    },
    call: "POST /api/beauty-crm/save",
    isAsked: false,
  },
];

for (const { name, path, open, press, call, isAsked } of pages)
  test(`${name}: whoever leaves the page is ${isAsked ? "asked" : "not asked"}`, async ({ page, context, service }) => {
    const network = await openFaultyNetwork(service);
    const anna = await service.signIn(context, "Анна");
    service.change(({ run }) => {
      run("insert into accounts (id, profile, created) values ('boris', '{\"name\":\"Борис\"}', 0)");
      run("insert into beauty_orgs (id, title, owner, created) values ('salon', 'Студия «Верба»', ?, 1)", anna);
      run("insert into beauty_members (org, account, role, status) values ('salon', 'boris', 'manager', 'accepted')");
      // The visit takes its id, service and master from a slot that is already there. Without a
      // slot the select gives no row, and the insert adds nothing and raises no error.
      run(
        `insert into beauty_visits (id, slot, service, client, master, start, "end", price, status)
         select 'visit', id, service, ?, owner, 1000, 2000, 2200, 'completed' from beauty_slots limit 1`,
        anna,
      );
    });
    await openApp(page, network);
    await untilInstalled(page);
    await page.goto(`${network.address}/${path}.html`);
    await open(page);
    // The listener has to be there before the press, or the call could pass unseen and the wait
    // would not end. The query is cut off first, so "GET /api/beauty/card?id=1" would match "GET
    // /api/beauty/card".
    const isSent = new Promise<void>((done) => {
      network.onCall = ({ method, url }) => `${method} ${url?.split("?")[0]}` === call && done();
    });
    // Set only after the page has been prepared, so that the same call made during those steps
    // isn't the one left without an answer.
    network.next(call, "no answer");
    await press(page);
    await isSent;

    // Both listeners must be in place before the close begins. Dismissing the dialog keeps the
    // page open, so the close event can't settle the promise first.
    const asked = new Promise<boolean>((tell) => {
      page.on("close", () => tell(false));
      page.on("dialog", (dialog) => dialog.dismiss().then(() => tell(true)));
    });
    // Without this option Playwright closes the page without running its unload handlers, and no
    // case would be asked. The call doesn't wait for the page to close, which is why the result
    // comes from the events.
    await page.close({ runBeforeUnload: true });
    expect(await asked).toBe(isAsked);
    await network.close();
  });
