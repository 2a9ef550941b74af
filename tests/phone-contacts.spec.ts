/*
 * Checks the page that shows the phone's own address book. The simulated entries are put into
 * `window.phone.book` before the page loads, and accounts for some of the numbers are written into
 * the server's database. The tests then look at which rows are marked as members, how many lookups
 * were sent, and what the status says as the access, the network or an entry changes. Both sides
 * build their numbers from the same counter, so fillBook and addMembers have to stay in step.
 */
import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { expect, test } from "./native-shell";
import { openApp, type TestService, untilInstalled } from "./service";

declare global {
  interface Window {
    /**
     * Frames in which the upper or the lower edge of the list showed no row.
     */
    blankFrames: number;
  }
}

/**
 * The expected texts and the numbers of lookups below are written out for this value and have to
 * change with it.
 */
const count = 5000;

/** Adds members, one for every hundredth entry of the phone's address book. */
function addMembers(service: TestService): void {
  service.change(({ db }) => {
    const account = db.prepare("insert into accounts (id, created, profile) values (?, 0, ?)");
    const login = db.prepare("insert into logins (contact, account, confirmed) values (?, ?, 0)");
    db.transaction(() => {
      // Makes 50 members, from `member-0` to `member-4900`.
      for (let n = 0; n < count; n += 100) {
        account.run(`member-${n}`, JSON.stringify({ name: `Участник ${n}`, allow_messages: 1, allow_calls: 1 }));
        // For n = 100 this is +79001000100, while the phone's book has `8 (900) 1000100`. The two
        // meet only if both spellings are brought to one form.
        login.run(`+7900${1_000_000 + n}`, `member-${n}`);
      }
    })();
  });
}

/** Fills the phone's address book before the page reads it. */
const fillBook = (page: Page, more: Partial<Phone["book"]> = {}) =>
  page.addInitScript(
    ([count, more]) => {
      // This runs inside the page, which is why `count` and `more` are handed over as arguments.
      const entries = Array.from({ length: count }, (_, n) => ({
        deviceId: String(n),
        name: `Знакомый ${n}`,
        phones: [`8 (900) ${1_000_000 + n}`],
      }));
      Object.assign(window.phone.book, { entries }, more);
    },
    [count, more] as const,
  );

/**
 * Without `exact` the name `Знакомый 1` would also match `Знакомый 10` and `Знакомый 100`.
 */
const row = (page: Page, name: string) =>
  page.locator(".phone-contact", { has: page.getByText(name, { exact: true }) });
const status = (page: Page) => page.locator("#list [role=status]");
const list = (page: Page) => page.getByRole("group", { name: "Все контакты телефона" });

/** Returns from another app, such as the dialler or the settings. */
const comeBack = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event("focus")));

test("5,000 entries of the phone: none is blank while they fly by, members are marked, a changed number is followed", async ({
  page,
  service,
  context,
}) => {
  addMembers(service);
  await service.signIn(context, "Анна");
  await fillBook(page);
  let lookups = 0;
  // Counts the answered lookups, and treats a name from the book in a request as an error: only
  // the numbers may be sent.
  page.on("response", (response) => {
    if (!response.url().endsWith("/phone-members")) return;
    lookups += 1;
    if (response.request().postData()?.includes("Знакомый")) throw new Error("a name has left the phone");
  });
  await openApp(page, service);
  await page.goto(`${service.address}/contacts.html`);
  await expect(row(page, "Знакомый 0")).toContainText("Есть в QUILBA");
  await expect(row(page, "Знакомый 1")).toContainText("Не найден в демоверсии");
  await expect(status(page)).toHaveText("Контактов: 5000 · найдено: 5000");
  // Ten lookups for 5,000 entries, so 500 entries in each on average.
  await expect.poll(() => lookups).toBe(10);

  await list(page).evaluate(() => {
    const area = document.querySelector(".phonebook") as HTMLElement;
    Object.assign(window, { blankFrames: 0 });
    // Each look schedules the next one, so the watch lasts until the page is left. `follow` is
    // declared further down, which works because nothing calls `look` before that.
    const look = () => {
      const { left, top, bottom } = area.getBoundingClientRect();
      // Probes a point 20 pixels from the left edge; it is used 5 pixels inside the upper and the
      // lower edge, and a miss at either makes the frame blank.
      const isRow = (y: number) => document.elementFromPoint(left + 20, y)?.closest(".phone-contact");
      if (!isRow(top + 5) || !isRow(bottom - 5)) Object.assign(window, { blankFrames: window.blankFrames + 1 });
      follow();
    };
    // runs after each frame was painted
    const follow = () => requestAnimationFrame(() => setTimeout(look));
    follow();
  });
  // The wheel acts on what is under the pointer.
  await list(page).hover();
  // 40 turns of 900 pixels give the 36,000 awaited next. The blank frames are read only after that
  // position is reached, so the whole way is covered.
  for (let turn = 0; turn < 40; turn++) await page.mouse.wheel(0, 900);
  await expect.poll(() => list(page).evaluate((area) => area.scrollTop)).toBe(36_000);
  expect(await page.evaluate(() => window.blankFrames)).toBe(0);

  // The book is read a second time but hasn't changed, so this must neither move the list nor
  // cause lookups. The total of 20 below is made of 10 from the start and 10 after the change.
  await comeBack(page);
  await expect.poll(() => page.evaluate(() => window.phone.book.reads)).toBe(2);
  await expect(row(page, "Знакомый 282")).toBeInViewport();
  // Entry 282 takes over the number of entry 100, which belongs to `member-100`. From now on the
  // book has this number twice, under two names.
  await page.evaluate(() =>
    window.phone.book.change(282, { deviceId: "282", name: "Вера", phones: ["+7 900 1000100"] }),
  );
  await expect(row(page, "Вера")).toContainText("Есть в QUILBA");
  await expect(row(page, "Вера")).toBeInViewport();
  // only the changed address book has caused new requests
  await expect.poll(() => lookups).toBe(20);

  await row(page, "Вера").getByRole("button", { name: "Написать" }).click();
  // the name comes from the phone's first entry with his number
  await expect(page.locator(".chat-title")).toContainText("Знакомый 100");
  await page.locator("#messageInput").fill("Привет");
  await page.getByRole("button", { name: "Отправить сообщение" }).click();
  await expect(page.locator("[data-chat]", { hasText: "Привет" })).toContainText("Знакомый 100");
  await page.goto(`${service.address}/app#calls`);
  // A change of the hash alone doesn't load a page anew. The reload makes sure that the name
  // survives a fresh start.
  await page.reload();
  await expect(page.locator("[data-call-contact-id=member-100]")).toContainText("Знакомый 100");
  await expect(page.locator("[data-call-contact-id=member-100]")).toContainText("Мой контакт");
});

test("what the app may not see of the book is said, and followed when the person allows it", async ({
  page,
  service,
  context,
}) => {
  await service.signIn(context, "Анна");
  await fillBook(page, { access: "prompt", answer: "denied" });
  await page.goto(`${service.address}/contacts.html`);
  await expect(status(page)).toHaveText("Нет доступа к контактам телефона");
  // Each change is merged into the same book, so the access granted in the second step still holds
  // in the third, where only `readable` grows. The `$` there proves that the remark about a
  // partial book is gone.
  for (const [change, text] of [
    [{ access: "limited" }, /^Контактов: 2500 · найдено: 2500 · Доступны только выбранные контакты/],
    [{ access: "granted", readable: 1000 }, /^Контактов: 1000 · найдено: 1000 · Телефон передал только часть/],
    [{ readable: count }, /^Контактов: 5000 · найдено: 5000$/],
    [{ access: "denied" }, /^Нет доступа к контактам телефона$/],
  ] as const) {
    await page.evaluate((change) => Object.assign(window.phone.book, change), change);
    await comeBack(page);
    await expect(status(page)).toHaveText(text);
  }
  // Rows from the earlier reads mustn't stay once the access is withdrawn.
  await expect(page.locator(".phone-contact")).toHaveCount(0);
});

test("without a network the phone's book is there; with it the check goes on; the page leaves with its account", async ({
  page,
  service,
  context,
}) => {
  addMembers(service);
  await service.signIn(context, "Анна");
  await fillBook(page);
  await openApp(page, service);
  // The contacts page is opened without a network next, so what it needs has to be on the device
  // by then.
  await untilInstalled(page);
  await context.setOffline(true);
  await page.goto(`${service.address}/contacts.html`);
  await expect(status(page)).toHaveText("Контактов: 5000 · найдено: 5000 · Проверка QUILBA недоступна");
  await page.getByPlaceholder("Имя или номер телефона").fill("знакомый 4900");
  await expect(row(page, "Знакомый 4900")).toContainText("Повторить проверку");
  // Only the digits of `8 (900) 1004900` go into the link. The search above was typed in lower
  // case and still has to find the name.
  await expect(row(page, "Знакомый 4900").getByText("Позвонить по SIM")).toHaveAttribute("href", "tel:89001004900");
  // Nobody presses the button for a repeated check; the return of the network has to be enough.
  await context.setOffline(false);
  await expect(row(page, "Знакомый 4900")).toContainText("Есть в QUILBA");

  const other = await context.newPage();
  await other.goto(`${service.address}/account`);
  await other.getByRole("button", { name: "Выйти здесь" }).click();
  await other.getByRole("dialog").getByRole("button", { name: "Выйти" }).click();
  await expect(page).not.toHaveURL(/contacts/);
});

test("on a slow line a press on a member is answered at once", async ({ page, service, context }) => {
  addMembers(service);
  await service.signIn(context, "Анна");
  await fillBook(page);
  const line = await openFaultyNetwork(service);
  await page.goto(`${line.address}/contacts.html`);
  // Slowed down only after the page has loaded, so the delay hits the press.
  line.delayMs = 1500;
  await row(page, "Знакомый 0").getByRole("button", { name: "Написать" }).click();
  // The limit of one second lies below the delay of 1.5 seconds, so the text can't have waited for
  // an answer.
  await expect(page.locator("#status")).toHaveText("Открываем…", { timeout: 1000 });
  line.delayMs = 0;
  await expect(page.locator("#messageInput")).toBeVisible();
  await line.close();
});
